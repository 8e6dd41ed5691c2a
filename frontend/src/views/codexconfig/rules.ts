import { count } from "../../format";
import { t } from "../../i18n";
import type {
  CodexConfigFilePreview,
  CodexProxyStatus,
  ModelDigest,
  PlanItem,
  RouteDigest,
  ScopeDigest,
} from "../../native/contract";
import { localPort } from "../../service/rules";
import type { Snapshot } from "./snapshot";

/** Whether the proxy on this computer answers at the address in Codex's configuration. */
export type Link = "not-local" | "unknown" | "serving" | "not-serving";

/**
 * `isActive` tells whether the page has set up the proxy. It then serves Codex even if it doesn't know Korvel's
 * service yet, because the user's relay services can answer.
 */
export function linkOf(baseUrl: string | null, proxy: CodexProxyStatus | null, isActive = false): Link {
  const port = localPort(baseUrl);
  if (port === null) return "not-local";
  if (!proxy) return "unknown";
  const hasUpstream = proxy.upstreamConfigured || isActive;
  return proxy.running && hasUpstream && proxy.port === port ? "serving" : "not-serving";
}

/** Returns a title and a sentence that say where Codex's requests go. */
export function routeText({ owner, target, baseUrl, providerName, providerId }: RouteDigest, link: Link) {
  if (owner === "official")
    return { title: t("codexConfig.route.official"), text: t("codexConfig.route.officialText"), link: null };
  const name = providerName ?? providerId ?? "";
  if (target === "localProxy") {
    const state = link === "not-local" ? "unknown" : link;
    return { title: t("codexConfig.route.local"), text: t(`codexConfig.route.${state}`), link: state };
  }
  return {
    title: t("codexConfig.route.remote", { name }),
    text: baseUrl ?? t("codexConfig.route.noAddress"),
    link: null,
  };
}

const yesNo = (value: boolean) => t(value ? "common.yes" : "common.no");

/** Returns the names and values of settings for Codex's model and provider, such as the context window. */
export function modelFacts(model: ModelDigest, route: RouteDigest): [name: string, value: string][] {
  const facts: [string, string | null][] = [
    [t("codexConfig.model.window"), model.contextWindow && count(model.contextWindow)],
    [t("codexConfig.model.compact"), model.autoCompactLimit && count(model.autoCompactLimit)],
    [t("codexConfig.model.billing"), count(model.billingThreshold)],
    [t("codexConfig.model.tier"), model.serviceTier],
    [t("codexConfig.model.provider"), route.providerId],
    [t("codexConfig.model.wireApi"), route.wireApi],
    [t("codexConfig.model.token"), yesNo(route.hasBearerToken)],
    [t("codexConfig.model.authMode"), route.authMode],
    [
      t("codexConfig.model.storage"),
      model.disableResponseStorage === null ? null : yesNo(!model.disableResponseStorage),
    ],
  ].map(([name, value]) => [String(name), value ? String(value) : null]);
  return facts.filter((fact): fact is [string, string] => fact[1] !== null);
}

interface Part {
  name: string;
  /** Switched off, or not trusted. */
  off?: boolean;
  /** Written by Korvel. */
  managed?: boolean;
  hint?: string | null;
}

/**
 * Returns the parts of Codex's configuration that don't concern the model, such as MCP servers, grouped by
 * kind. Empty groups are left out.
 */
export function scopeParts(scope: ScopeDigest): [title: string, parts: Part[]][] {
  const toggles = (entries: ScopeDigest["features"]) =>
    entries.map(({ name, enabled, managed }) => ({ name, managed, off: !enabled }));
  const kinds: [string, Part[]][] = [
    [
      t("codexConfig.scope.mcp"),
      scope.mcpServers.map(({ name, command, enabled, managed }) => ({
        name,
        managed,
        off: !enabled,
        hint: command,
      })),
    ],
    [t("codexConfig.scope.plugins"), toggles(scope.plugins)],
    [t("codexConfig.scope.skills"), toggles(scope.skills)],
    [
      t("codexConfig.scope.projects"),
      scope.trustedProjects.map(({ path, trustLevel }) => ({
        name: path.split("/").findLast(Boolean) ?? path,
        off: trustLevel !== "trusted",
        hint: path,
      })),
    ],
    [t("codexConfig.scope.notify"), scope.notify ? [{ name: scope.notify }] : []],
    [t("codexConfig.scope.features"), toggles(scope.features)],
    [t("codexConfig.scope.sections"), scope.otherSections.map((name) => ({ name }))],
    [t("codexConfig.scope.keys"), scope.otherTopKeys.map((name) => ({ name }))],
  ];
  return kinds.filter(([, parts]) => parts.length > 0);
}

const planNames = {
  provider: "codexConfig.plan.provider",
  topKeys: "codexConfig.plan.topKeys",
  modelCatalog: "codexConfig.plan.modelCatalog",
  authFields: "codexConfig.plan.authFields",
  hubMcp: "codexConfig.plan.hubMcp",
  service: "codexConfig.plan.service",
  trustedProjects: "codexConfig.scope.projects",
  mcpServers: "codexConfig.scope.mcp",
  plugins: "codexConfig.scope.plugins",
  skills: "codexConfig.scope.skills",
  otherProviders: "codexConfig.plan.otherProviders",
  notify: "codexConfig.scope.notify",
  otherSettings: "codexConfig.plan.otherSettings",
  sessions: "codexConfig.plan.sessions",
} as const;

/** Returns the text for something that a reset removes or keeps, such as "信任的项目（3）". */
export function planText({ code, count, detail }: PlanItem): string {
  const name = code in planNames ? t(planNames[code as keyof typeof planNames]) : code;
  const more = detail || count;
  return !more ? name : t("codexConfig.plan.more", { name, more });
}

/** Returns what to show for a file that has no readable text, or null if it has some. */
export function insteadOfText({ exists, readable, error, content }: CodexConfigFilePreview): string | null {
  if (!exists) return "<missing>";
  if (!readable) return error || "<unreadable>";
  return content ? null : "<empty>";
}

/** Says why Codex can't start with its configuration, and where the mistake is. */
export function brokenText({ config, fault }: Snapshot): string {
  if (fault) return t("codexConfig.unparsed", { fault });
  return t(config.readable ? "codexConfig.notText" : "codexConfig.unreadable");
}

/** Returns the line number in `fault`, a syntax error like "第 3 行第 5 个字符：…". */
export const faultyLine = (fault: string) => Number(/\d+/.exec(fault)?.[0]);

/**
 * Returns the snapshot of Codex's configuration as plain text, which the user can send to the support team.
 * The snapshot's secrets are masked already.
 */
export function diagnosticsOf(snapshot: Snapshot, link: Link, appVersion: string): string {
  const { codexHome, baseUrl, activeProvider, hasApiKey, managedStatus, env, config, auth } = snapshot;
  const { level, source, issues } = managedStatus;
  const no = t("codexConfig.report.none");
  const file = (name: string, preview: CodexConfigFilePreview) => [
    "",
    `== ${name}${preview.truncated ? t("codexConfig.report.truncated") : ""}`,
    insteadOfText(preview) ?? preview.content.trimEnd(),
  ];
  return [
    t("codexConfig.report", {
      version: appVersion,
      folder: codexHome,
      link,
      level,
      source,
      provider: activeProvider ?? no,
      address: baseUrl ?? no,
      key: hasApiKey ? t("codexConfig.report.hasKey") : no,
    }),
    ...issues.map(
      ({ code, expected, actual }) =>
        `  - ${code}` +
        (expected ? t("codexConfig.report.expected", { expected }) : "") +
        (actual ? t("codexConfig.report.actual", { actual }) : ""),
    ),
    ...(snapshot.fault ? [`  - ${snapshot.fault}`] : []),
    ...env
      .filter(({ set }) => set)
      .map(({ key, value }) => t("codexConfig.report.variable", { key, value: value ?? "" })),
    ...file("config.toml", config),
    ...file("auth.json", auth),
  ].join("\n");
}
