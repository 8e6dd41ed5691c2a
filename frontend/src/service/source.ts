import { t } from "../i18n";
import { call } from "../native";
import type { ProxyUpstreamConfig, RelayConfig } from "../native/contract";
import { chosenService, relayMode } from "../providers/choice";
import { owner } from "../providers/services";

/** Returns the relay service that the user has chosen to answer Codex, or null if Korvel's service does. */
export async function chosenUpstream(): Promise<ProxyUpstreamConfig | null> {
  const chosen = chosenService();
  if (!chosen || relayMode() === "inject") return null;
  const { id, label } = chosen;
  const { baseUrl, apiKey } = await call("read_custom_relay_secret", { ownerUserId: owner(), id });
  return { baseUrl, apiKey, modelOverride: null, relayId: id, label };
}

/**
 * Returns the name of Korvel's provider in Codex's configuration. If it is "OpenAI", Codex requests a short
 * form of long threads, which the user's own services don't know. Otherwise, the model writes a summary.
 */
export const providerName = (relay: RelayConfig) =>
  chosenService() || relayMode() === "inject" ? t("provider.ownName") : relay.providerName;
