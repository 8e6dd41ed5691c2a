import { useQuery } from "@tanstack/react-query";
import { ClipboardList } from "lucide-react";
import { useEffect } from "react";
import { appVersion } from "../../account/transport";
import { t } from "../../i18n";
import { call } from "../../native";
import { queries } from "../../queries";
import { korvelService } from "../../service/control";
import { Answer } from "../../ui/Answer";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { copyText } from "../../ui/copy";
import { Badge, Notice, type Tone } from "../../ui/Notice";
import { Page } from "../../ui/Page";
import { useWatched } from "../../watched";
import { DefaultModel } from "./DefaultModel";
import { FilesCard } from "./FilesCard";
import { ResetCard } from "./ResetCard";
import { brokenText, diagnosticsOf, type Link, linkOf, modelFacts, routeText, scopeParts } from "./rules";
import { type Snapshot, snapshotQuery } from "./snapshot";

/** Shows the configuration that Codex reads when it starts, and lets the user change it. */
export default function CodexConfig() {
  const snapshot = useQuery(snapshotQuery);
  const proxy = useQuery({
    queryKey: ["codexConfig", "proxy"],
    queryFn: () => call("codex_proxy_status"),
    refetchInterval: 3_000,
  }).data;
  const { phase } = useWatched(korvelService.state);
  // Korvel's service changes the configuration when it starts or stops, so read everything again afterwards.
  useEffect(() => {
    if (!korvelService.isChanging()) void queries.invalidateQueries({ queryKey: ["codexConfig"] });
  }, [phase]);
  const link = linkOf(snapshot.data?.baseUrl ?? null, proxy ?? null, phase === "active");
  const copyAll = () => void copyText(diagnosticsOf(snapshot.data!, link, appVersion));
  return (
    <Page
      title={t("codexConfig.title")}
      intro={t("codexConfig.intro")}
      actions={
        <Button icon={<ClipboardList size={15} aria-hidden />} disabled={!snapshot.data} onClick={copyAll}>
          {t("settings.codexConfig.copyAll")}
        </Button>
      }
    >
      <Answer query={snapshot} failed={t("codexConfig.failed")}>
        {(snapshot) => <Sections snapshot={snapshot} link={link} />}
      </Answer>
    </Page>
  );
}

const tones: Record<Link, Tone> = {
  "not-local": "neutral",
  unknown: "neutral",
  serving: "accent",
  "not-serving": "danger",
};

function Sections({ snapshot, link }: { snapshot: Snapshot; link: Link }) {
  const { parsed, route, model, scope, reset } = snapshot.digest;
  const shown = routeText(route, link);
  const parts = scopeParts(scope);
  return (
    <>
      {parsed ? (
        <>
          <Card
            title={t("settings.codexConfig.section.route")}
            action={
              shown.link && <Badge tone={tones[shown.link]}>{t(`codexConfig.link.${shown.link}`)}</Badge>
            }
          >
            <p className="font-medium">{shown.title}</p>
            <p className="text-ink-soft">{shown.text}</p>
          </Card>
          <Card title={t("settings.codexConfig.section.model")}>
            <DefaultModel model={model} provider={route.providerId} />
            <dl className="mt-5 grid gap-x-8 border-t border-line pt-3 sm:grid-cols-2">
              {modelFacts(model, route).map(([name, value]) => (
                <div key={name} className="flex justify-between gap-4 py-1.5">
                  <dt className="shrink-0 text-ink-soft">{name}</dt>
                  <dd className="truncate tabular-nums">{value}</dd>
                </div>
              ))}
            </dl>
          </Card>
          {parts.length > 0 && (
            <Card title={t("settings.codexConfig.section.scope")}>
              <div className="grid gap-4 sm:grid-cols-2">
                {parts.map(([title, entries]) => (
                  <section key={title}>
                    <h3 className="mb-1.5 text-sm font-normal text-ink-soft">{title}</h3>
                    <ul className="flex flex-wrap gap-1.5">
                      {entries.map(({ name, off, managed, hint }, index) => (
                        <li
                          key={index}
                          title={hint ?? undefined}
                          className="flex max-w-full items-center gap-1.5 rounded-md bg-sunken px-2 py-0.5 text-sm"
                        >
                          <span className={off ? "truncate text-ink-faint line-through" : "truncate"}>
                            {name}
                          </span>
                          {managed && (
                            <span className="text-accent" title={t("codexConfig.scope.managed")}>
                              Korvel
                            </span>
                          )}
                        </li>
                      ))}
                    </ul>
                  </section>
                ))}
              </div>
            </Card>
          )}
        </>
      ) : (
        <Notice tone={snapshot.config.exists ? "danger" : undefined}>
          {snapshot.config.exists ? brokenText(snapshot) : t("codexConfig.none")}
        </Notice>
      )}
      <FilesCard snapshot={snapshot} />
      <ResetCard plan={reset} />
    </>
  );
}

declare module "../../navigation" {
  interface Views {
    codexconfig: true;
  }
}
