import type { ProxyUpstreamConfig } from "../native/contract";

/** The service of the user's own that Codex's requests go to, or null for Korvel's relay. */
export async function chosenUpstream(): Promise<ProxyUpstreamConfig | null> {
  return null;
}
