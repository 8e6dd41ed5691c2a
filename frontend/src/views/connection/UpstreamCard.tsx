import { useQuery } from "@tanstack/react-query";
import { request } from "../../account/client";
import { t } from "../../i18n";
import { Answer } from "../../ui/Answer";
import { Card } from "../../ui/Card";
import { Badge, type Tone } from "../../ui/Notice";
import { Row } from "../../ui/Row";

const states = ["operational", "degraded", "partial", "major", "maintenance"] as const;
type State = (typeof states)[number] | "unknown";

interface UpstreamStatus {
  /** The overall state, which is the worst state among the `components`. */
  indicator: string;
  components: { name: string; state: string }[];
  updatedAt: string | null;
  stale?: boolean;
}

const everyMs = 60_000;
const freshForMs = 2 * 60_000;

const known = (state: string): State => states.find((each) => each === state) ?? "unknown";

const tones: Record<State, Tone> = {
  operational: "accent",
  degraded: "warn",
  partial: "warn",
  major: "danger",
  maintenance: "neutral",
  unknown: "neutral",
};

const isStale = ({ stale, updatedAt }: UpstreamStatus) =>
  stale || !updatedAt || Date.now() - Date.parse(updatedAt) > freshForMs;

/** The state of the service that runs Korvel's models, as that service itself reports it. */
export function UpstreamCard() {
  const status = useQuery({
    queryKey: ["upstream-status"],
    queryFn: () => request<UpstreamStatus>("GET", "/api/status", { as: "nobody" }),
    refetchInterval: everyMs,
    refetchOnWindowFocus: "always",
  });
  const { data } = status;
  const state = data && known(data.indicator);
  return (
    <Card
      title={t("relay.pop.title")}
      action={state && <Badge tone={tones[state]}>{t(`status.ind.${state}`)}</Badge>}
    >
      <Answer query={status} failed={t("relay.pop.failed")}>
        {(data) => (
          <>
            <p className="-mt-3 mb-2 text-sm text-ink-faint">
              {t("relay.pop.official")}
              {isStale(data) && ` · ${t("relay.pop.stale")}`}
            </p>
            <div className="divide-y divide-line">
              {data.components.map(({ name, state }) => (
                <Row key={name} label={name}>
                  <span className="text-sm text-ink-soft">{t(`status.comp.${known(state)}`)}</span>
                </Row>
              ))}
            </div>
          </>
        )}
      </Answer>
    </Card>
  );
}
