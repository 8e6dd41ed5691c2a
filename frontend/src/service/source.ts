import { call } from "../native";
import type { ProxyUpstreamConfig } from "../native/contract";
import { chosenService, relayMode } from "../providers/choice";
import { owner } from "../providers/services";

/** The service of the user's own that Codex's requests go to, or null for Korvel's relay. */
export async function chosenUpstream(): Promise<ProxyUpstreamConfig | null> {
  const chosen = chosenService();
  if (!chosen || relayMode() === "inject") return null;
  const { id, label } = chosen;
  const { baseUrl, apiKey } = await call("read_custom_relay_secret", { ownerUserId: owner(), id });
  return { baseUrl, apiKey, modelOverride: null, relayId: id, label };
}
