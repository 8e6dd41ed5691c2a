import { ChevronRight } from "lucide-react";
import { t } from "../../i18n";
import { Card } from "../../ui/Card";
import { classes } from "../../ui/classes";
import { headline, sections, sessionTexts, type Situation, stateText } from "./rules";

/** Details about the connection to phones, folded away at first. */
export function Diagnostics({ now }: { now: Situation }) {
  const { link } = now;
  return (
    <Card>
      <details className="group">
        <summary className="flex cursor-pointer list-none items-center gap-2">
          <ChevronRight
            size={16}
            aria-hidden
            className="shrink-0 transition-transform group-open:rotate-90"
          />
          <h2 className="text-lg">{t("remote.diagnostics")}</h2>
          <span className="min-w-0 truncate text-ink-faint">{headline(link, now.service === "on")}</span>
        </summary>
        <div className="mt-4 select-text">
          {(link?.sessions ?? []).map((session) => {
            const { name, peer, path, latency, age, versions, traffic } = sessionTexts(session);
            return (
              <div key={session.peer} className="border-t border-line py-3">
                <div>
                  {name} <span className="text-ink-faint">{peer}</span>
                </div>
                <div className="text-sm text-ink-soft tabular-nums">
                  {path} · {latency} · {age}
                </div>
                <div className="text-sm text-ink-faint tabular-nums">
                  {t("remote.session.versions", { versions })} · {traffic}
                </div>
              </div>
            );
          })}
          <div className="grid gap-x-8 gap-y-4 border-t border-line pt-3 min-[900px]:grid-cols-3">
            {sections(now, t(stateText(now))).map(({ title, facts }) => (
              <section key={title}>
                <h3 className="mb-1 font-medium">{title}</h3>
                <dl className="text-sm">
                  {facts.map(({ label, value, tone }) => (
                    <div key={label} className="flex justify-between gap-3 py-0.5">
                      <dt className="shrink-0 text-ink-faint">{label}</dt>
                      <dd
                        className={classes(
                          "text-right break-words",
                          tone === "danger" ? "text-danger" : tone === "warn" && "text-warn",
                        )}
                      >
                        {value}
                      </dd>
                    </div>
                  ))}
                </dl>
              </section>
            ))}
          </div>
          <p className="mt-3 text-sm text-ink-faint">{t("remote.diagnostics.paths")}</p>
        </div>
      </details>
    </Card>
  );
}
