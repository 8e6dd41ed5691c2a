import { type ReactNode, useRef, useState } from "react";
import { useWorkspace } from "../../account/overview";
import { count, size } from "../../format";
import { t } from "../../i18n";
import type { ProxyPhase } from "../../native/contract";
import { openView } from "../../navigation";
import { entries } from "../../navigation/entries";
import { classes } from "../../ui/classes";
import { Badge } from "../../ui/Notice";
import { Tip } from "../../ui/Tip";
import {
  cachedPercent,
  failureOf,
  hasFailed,
  kindOf,
  type Request,
  savedPercent,
  shortestStageMs,
  type Stage,
  stagesOf,
} from "./requests";

const phases: Record<ProxyPhase, string> = {
  preparing: t("proxy.phase.preparing"),
  processing_assets: t("proxy.phase.processing_assets"),
  waiting_response: t("proxy.phase.waiting_response"),
  waiting_network: t("proxy.phase.waiting_network"),
  receiving: t("proxy.phase.receiving"),
  reasoning: t("proxy.phase.reasoning"),
  writing: t("proxy.phase.writing"),
};

const timeOf = (atMs: number) => new Date(atMs).toLocaleTimeString("zh-CN", { hourCycle: "h23" });

export function RequestRow({ request }: { request: Request }) {
  const { startedAtMs, model, reasoningEffort, upstreamLabel } = request;
  return (
    <li className="flex gap-3 py-3 last:pb-0">
      <time className="text-sm leading-5.5 text-ink-faint tabular-nums">{timeOf(startedAtMs)}</time>
      <div className="min-w-0 flex-1">
        <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
          <State request={request} />
          <span>{t(`proxy.kind.${kindOf(request.path)}`)}</span>
          {model && <span className="text-ink-soft">{model}</span>}
          {reasoningEffort && (
            <span className="text-sm text-ink-faint">
              {t("proxy.row.effort", { effort: reasoningEffort })}
            </span>
          )}
          {upstreamLabel && (
            <Tip tabIndex={0} tip={t("proxy.row.relay", { name: upstreamLabel })}>
              <Badge>{upstreamLabel}</Badge>
            </Tip>
          )}
          {request.done && <Duration request={request} />}
        </div>
        {hasFailed(request) && <Reason request={request} />}
        <Details request={request} />
      </div>
    </li>
  );
}

function State({ request }: { request: Request }) {
  const dot = (colour: string) => <span aria-hidden className={classes("size-1.5 rounded-full", colour)} />;
  const look = "flex items-center gap-1.5 text-sm font-medium";
  if (!request.done) {
    return (
      <span className={classes(look, "text-warn")}>
        {dot("animate-pulse bg-warn")}
        {(request.phase && phases[request.phase]) ?? t("proxy.phase.other")}
      </span>
    );
  }
  if (!hasFailed(request)) {
    return (
      <span className={classes(look, "text-accent")}>
        {dot("bg-accent")}
        {t("proxy.row.ok")}
      </span>
    );
  }
  const code = t("proxy.fail.code", { code: failureOf(request).code, status: request.status ?? "?" });
  return (
    <Tip tabIndex={0} tip={code} className={classes(look, "text-danger")}>
      {dot("bg-danger")}
      {t("proxy.row.failed")}
    </Tip>
  );
}

const seconds = (ms: number) => (ms < 100 ? "<0.1" : (ms / 1000).toFixed(1));

function Duration({ request }: { request: Request }) {
  if (request.durMs === null) return null;
  const text = t("proxy.row.duration", { n: seconds(request.durMs) });
  const stages = stagesOf(request);
  const look = "ml-auto text-sm text-ink-soft tabular-nums";
  if (!stages) return <span className={look}>{text}</span>;
  return (
    <Tip
      tabIndex={0}
      tip={<Stages stages={stages} durMs={request.durMs} />}
      className={classes(look, "underline decoration-line-strong decoration-dotted underline-offset-4")}
    >
      {text}
    </Tip>
  );
}

function Stages({ stages, durMs }: { stages: Stage[]; durMs: number }) {
  const shown = stages.filter((stage) => stage.ms >= shortestStageMs);
  const longest = Math.max(...shown.map((stage) => stage.ms));
  return (
    <>
      <dl className="grid grid-cols-[auto_7rem_auto] items-center gap-x-3 gap-y-1 tabular-nums">
        {shown.map(({ name, ms }) => {
          const main = ms === longest && ms >= durMs / 2;
          return (
            <div key={name} className={classes("contents", main && "font-medium")}>
              <dt>{t(`proxy.stage.${name}`)}</dt>
              <div aria-hidden className="h-1.5 rounded-full bg-sunken">
                <div
                  className={classes("h-full rounded-full", main ? "bg-accent" : "bg-accent/50")}
                  style={{ width: `${(100 * ms) / durMs}%` }}
                />
              </div>
              <dd className="text-right">{t("proxy.stage.seconds", { n: seconds(ms) })}</dd>
            </div>
          );
        })}
      </dl>
      {shown.length < stages.length && (
        <p className="mt-1.5 text-xs text-ink-faint">{t("proxy.stage.short")}</p>
      )}
    </>
  );
}

function Reason({ request }: { request: Request }) {
  const { code, remedy } = failureOf(request);
  const { mayManageBilling } = useWorkspace();
  const forOwner = remedy === "billing" && !mayManageBilling;
  return (
    <div className="mt-1.5 mb-0.5 flex items-center gap-3 rounded-lg bg-danger-soft px-3 py-1.5 text-sm">
      <p className="min-w-0 flex-1">
        <span className="text-danger">{t("proxy.fail.cause")}</span>{" "}
        <span className="mr-2 font-medium">{t(`proxy.fail.${code}.reason`)}</span>{" "}
        <span className="text-ink-soft">
          {t(forOwner ? "account.balanceEmptyTeam" : `proxy.fail.${code}.hint`)}
        </span>
      </p>
      {remedy && !forOwner && (remedy !== "billing" || entries.billing) && (
        <button
          type="button"
          onClick={() => openView(remedy)}
          className="shrink-0 font-medium text-accent hover:underline"
        >
          {t(remedy === "billing" ? "proxy.fail.toBilling" : "proxy.fail.toConnection")}
        </button>
      )}
    </div>
  );
}

/** Attachments, tokens and size of a request, as far as they are known. */
function Details({ request }: { request: Request }) {
  const { inputTokens, cachedTokens, tokensOut, bytesIn, bytesSent, bytesOut } = request;
  const fine = request.done && !hasFailed(request);
  const image = kindOf(request.path) === "image";
  const imageBytes = Math.round((bytesOut ?? 0) * 0.75);
  const saved = savedPercent(bytesIn, bytesSent);
  return (
    <div className="mt-1 flex flex-wrap gap-x-5 gap-y-0.5 text-sm text-ink-soft tabular-nums empty:hidden">
      {((request.images ?? 0) > 0 || (request.files ?? 0) > 0) && <Attachments request={request} />}
      {fine && image && imageBytes >= 1024 && <Fact name={t("proxy.row.image")}>{size(imageBytes)}</Fact>}
      {fine && !image && inputTokens !== null && inputTokens > 0 && (
        <>
          <Fact name={t("proxy.row.sent")}>{count(inputTokens)} tokens</Fact>
          {cachedTokens !== null && (
            <Fact name={t("proxy.row.cached")}>
              {count(cachedTokens)} tokens
              {t("proxy.row.cachedShare", { pct: cachedPercent(inputTokens, cachedTokens) })}
            </Fact>
          )}
          <Fact name={t("proxy.row.received")}>{count(tokensOut ?? 0)} tokens</Fact>
        </>
      )}
      {bytesIn >= 1024 && (
        <Fact name={t("proxy.row.volume")}>
          {saved === null ? (
            size(bytesIn)
          ) : (
            <>
              <s className="text-ink-faint">{size(bytesIn)}</s> → {size(bytesSent!)}{" "}
              <span className="text-accent">{t("proxy.row.saved", { pct: saved })}</span>
            </>
          )}
        </Fact>
      )}
    </div>
  );
}

const Fact = ({ name, children }: { name: string; children: ReactNode }) => (
  <span>
    <span className="text-ink-faint">{name}</span> {children}
  </span>
);

const clicksToReveal = 5;
const longestPauseMs = 900;

function Attachments({ request: { images, files, assetBytes, assetBytesAfter } }: { request: Request }) {
  const [revealed, setRevealed] = useState(false);
  const clicks = useRef({ count: 0, atMs: 0 });
  const click = () => {
    const now = Date.now();
    const { count, atMs } = clicks.current;
    clicks.current = { count: now - atMs <= longestPauseMs ? count + 1 : 1, atMs: now };
    if (clicks.current.count >= clicksToReveal) setRevealed(true);
  };
  const sizes =
    assetBytes && assetBytesAfter ? { before: size(assetBytes), after: size(assetBytesAfter) } : null;
  const parts = [
    images && t("proxy.row.images", { n: images }),
    files && t("proxy.row.files", { n: files }),
    assetBytes && size(assetBytes),
  ];
  return (
    <Tip tip={t("proxy.row.assetsTip")}>
      <Fact name={t("proxy.row.attachments")}>
        {parts.filter(Boolean).join(" · ")}{" "}
        <button type="button" onClick={click} className="text-accent">
          {t("proxy.row.compression")}
        </button>
        {revealed && sizes && ` ${t("proxy.row.compressed", sizes)}`}
      </Fact>
    </Tip>
  );
}
