import { t } from "../i18n";
import { call } from "../native";
import type { ProxyUpstreamConfig, RelayConfig } from "../native/contract";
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

/**
 * What Codex is to call its provider. One named "OpenAI" it asks for a short form of long conversations
 * that no other service knows, nor can read; for any other name it has the model write a summary.
 */
export const providerName = (relay: RelayConfig) =>
  chosenService() || relayMode() === "inject" ? t("provider.ownName") : relay.providerName;
