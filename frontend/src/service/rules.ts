import type { Text } from "../i18n";
import type { CodexProxyStatus, Drift, RelayStatus } from "../native/contract";

export const portKey = "korvel.codexProxy.port";

/** The port that was in use last, or null when what is stored can't be one. */
export function storedPort(text: string | null): number | null {
  const port = Number(text);
  return Number.isInteger(port) && port >= 1 && port <= 65535 ? port : null;
}

/** The port of an address on this computer; null for any other address. */
export function localPort(address: string | null): number | null {
  if (!address || !URL.canParse(address)) return null;
  const { hostname, port } = new URL(address);
  return hostname === "127.0.0.1" || hostname === "localhost" ? Number(port || 80) : null;
}

/**
 * With the service off: Codex still asks for this Korvel's proxy, since the program ended in the middle
 * of switching off. On another port it would be another Korvel's.
 */
export const isLeftBehind = (status: RelayStatus | null, port: string | null) =>
  status?.configOwner === "desktop" && port !== null && localPort(status.baseUrl) === storedPort(port);

/** Another program than Korvel's window that looks after Codex's configuration. */
export const outsideOwner = (status: RelayStatus | null) =>
  status?.configOwner && status.configOwner !== "desktop" ? status.configOwner : null;

/** Codex asks somebody else since another program has taken Korvel out of its configuration. */
export const isReplaced = (status: RelayStatus | null) =>
  Boolean(status?.linkDrift.length && status.activeProvider && !status.configOwner);

/**
 * Whom Codex's configuration belongs to, seen from a running service. It is taken over by the proxy of
 * another Korvel; with a drift somebody changed what Korvel had written.
 */
export type Ownership =
  "ours" | "takenOver" | "linkDrift" | "externalTookOver" | "externalCleared" | "unknown";

/** Others have Codex now. */
export type Displacement = Exclude<Ownership, "ours" | "unknown">;

export function ownershipOf(status: RelayStatus, proxy: CodexProxyStatus): Ownership {
  if (outsideOwner(status)) return "externalTookOver";
  if (!status.configOwner) return status.configReadable ? "externalCleared" : "unknown";
  const port = localPort(status.baseUrl);
  if (proxy.running && port !== null && port !== proxy.port) return "takenOver";
  return status.linkDrift.length > 0 ? "linkDrift" : "ours";
}

export const isHealthy = (proxy: CodexProxyStatus, generation: string | null) =>
  proxy.running && proxy.upstreamConfigured && proxy.generation === generation;

const changedParts = {
  baseUrlMismatch: "service.drift.address",
  bearerTokenMismatch: "service.drift.key",
  modelProviderMismatch: "service.drift.provider",
  providerMissing: "service.drift.provider",
} as const satisfies Record<Drift, Text>;

/** What was changed, each part once. */
export const driftParts = (drift: Drift[]) => [
  ...new Set(drift.map((code) => changedParts[code] ?? "service.drift.other")),
];
