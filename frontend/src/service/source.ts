import { t } from "../i18n";
import { call } from "../native";
import type { ProxyUpstreamConfig, RelayConfig } from "../native/contract";
import { chosenRelayService, injections, relayMode } from "../relays/choice";
import { signedInUserId } from "../relays/services";

/** Returns the relay service that the user has chosen to answer Codex, or null if Korvel's service does. */
export async function chosenUpstream(): Promise<ProxyUpstreamConfig | null> {
  const chosen = chosenRelayService();
  if (!chosen || relayMode() === "inject") return null;
  const { id, label } = chosen;
  const { baseUrl, apiKey } = await call("read_custom_relay_secret", { ownerUserId: signedInUserId(), id });
  return { baseUrl, apiKey, modelOverride: null, relayId: id, label };
}

/** Returns whether the user's relay services answer Codex's requests, or some of them. */
export const usesRelayServices = () =>
  relayMode() === "inject" ? Object.keys(injections()).length > 0 : chosenRelayService() !== null;

/**
 * Returns the name of Korvel's provider in Codex's configuration. If the name is "OpenAI", Codex asks the
 * service to compact long threads, which relay services can't do. With any other name, Codex asks the model
 * for a summary instead.
 */
export const providerName = (serviceConfig: RelayConfig) =>
  chosenRelayService() || relayMode() === "inject"
    ? t("service.relayProviderName")
    : serviceConfig.providerName;
