import { deployment } from "../deployment";
import { call } from "../native";
import type { CodexConfigSnapshot } from "../native/contract";
import { StoredText } from "../watched";
import { localPort } from "./rules";

/**
 * In earlier versions, Codex sent its requests directly to Korvel's service. Now the requests go through this
 * application, which has to be running. Users of such a version get a notice about that. The stored text is
 * "pending" until they have read the notice, then "seen".
 */
export const olderSetupNotice = new StoredText("korvel.proxyRequiredNotice.v1", "");

/**
 * Checks whether an earlier version of Korvel has set up Codex. Call this before changing Codex's
 * configuration.
 */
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
