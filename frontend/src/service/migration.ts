import { deployment } from "../deployment";
import { call } from "../native";
import type { CodexConfigSnapshot } from "../native/contract";
import { StoredText } from "../watched";
import { localPort } from "./rules";

/**
 * In earlier versions, Codex used Korvel's service directly. Users who come from such a version are told once
 * that Codex now needs this application: "pending" until they have read it, then "seen".
 */
export const olderSetupNotice = new StoredText("korvel.proxyRequiredNotice.v1", "");

/** Checks whether an earlier version has set up Codex. Must run before the configuration is replaced. */
export async function noticeOlderSetup() {
  if (["pending", "seen"].includes(olderSetupNotice.get())) return;
  // Ignore failures: users can work without having read the notice.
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
