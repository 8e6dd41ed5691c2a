import { deployment } from "../deployment";
import { call } from "../native";
import type { CodexConfigSnapshot } from "../native/contract";
import { StoredText } from "../watched";
import { localPort } from "./rules";

/**
 * Earlier versions let Codex speak with the relay itself. Whoever comes from there learns once that
 * Codex now needs this application to run: "pending" until that was read, then "seen".
 */
export const olderSetupNotice = new StoredText("korvel.proxyRequiredNotice.v1", "");

/** To be called before the configuration is written anew. */
export async function noticeOlderSetup() {
  if (["pending", "seen"].includes(olderSetupNotice.get())) return;
  // Whoever misses the notice can still use the service.
  const snapshot = await call("read_codex_config_snapshot").catch(() => null);
  if (snapshot && isOlderSetup(snapshot)) olderSetupNotice.set("pending");
}

export function isOlderSetup({
  baseUrl,
  managedStatus,
}: Pick<CodexConfigSnapshot, "baseUrl" | "managedStatus">): boolean {
  if (!baseUrl || !URL.canParse(baseUrl) || localPort(baseUrl) !== null) return false;
  const { hostname } = new URL(baseUrl);
  const ofKorvel = deployment.serviceDomains.some(
    (domain) => hostname === domain || hostname.endsWith(`.${domain}`),
  );
  return ofKorvel || managedStatus.source !== "none";
}
