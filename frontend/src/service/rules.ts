import type { Text } from "../i18n";
import type { CodexProxyStatus, Drift, RelayStatus } from "../native/contract";

export const portKey = "korvel.codexProxy.port";

/** Returns the stored text as a port, or null if it isn't a valid one. */
export function storedPort(text: string | null): number | null {
  const port = Number(text);
  return Number.isInteger(port) && port >= 1 && port <= 65535 ? port : null;
}

/** Returns the port of an address on this computer, or null for any other address. */
export function localPort(address: string | null): number | null {
  if (!address || !URL.canParse(address)) return null;
  const { hostname, port } = new URL(address);
  return hostname === "127.0.0.1" || hostname === "localhost" ? Number(port || 80) : null;
}

/**
 * Returns whether Codex's configuration still leads to our proxy although the service is off. That happens if
 * Korvel ends before it has restored the configuration. A configuration with another port belongs to another
 * running Korvel.
 */
export const isLeftBehind = (status: RelayStatus | null, port: string | null) =>
  status?.configOwner === "desktop" && port !== null && localPort(status.baseUrl) === storedPort(port);

/** Returns which program other than Korvel has set up Codex's current provider, or null. */
export const outsideOwner = (status: RelayStatus | null) =>
  status?.configOwner && status.configOwner !== "desktop" ? status.configOwner : null;

/** Returns whether another program has replaced Korvel's provider in Codex's configuration with its own. */
export const isReplaced = (status: RelayStatus | null) =>
  Boolean(status?.linkDrift.length && status.activeProvider && !status.configOwner);

/**
 * Who controls Codex's configuration while the service is on:
 * - "otherKorvel": another running Korvel, whose proxy Codex uses.
 * - "linkDrift": another program, which has changed what Korvel had written.
 * - "otherProgram": another program, whose own provider Codex uses.
 * - "externalCleared": nobody, since Korvel's provider is no longer in use.
 */
export type Ownership = "ours" | "otherKorvel" | "linkDrift" | "otherProgram" | "externalCleared" | "unknown";

/** The cases in which Codex no longer uses our proxy. */
export type Displacement = Exclude<Ownership, "ours" | "unknown">;

export function ownershipOf(status: RelayStatus, proxy: CodexProxyStatus): Ownership {
  if (outsideOwner(status)) return "otherProgram";
  if (!status.configOwner) return status.configReadable ? "externalCleared" : "unknown";
  const port = localPort(status.baseUrl);
  if (proxy.running && port !== null && port !== proxy.port) return "otherKorvel";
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

/**
 * Returns the names of the parts of Codex's configuration that another program has changed, without
 * duplicates.
 */
export const driftParts = (drift: Drift[]) => [
  ...new Set(drift.map((code) => changedParts[code] ?? "service.drift.other")),
];
