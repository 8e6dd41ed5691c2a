import { t } from "../i18n";
import { queryOptions } from "@tanstack/react-query";
import { call } from "../native";
import type { CustomRelayServiceSummary } from "../native/contract";
import { Problem } from "../problem";
import { session } from "../session/session";

/** Returns the signed-in user's id, which the native side needs to find the relay services. */
export function signedInUserId(): string {
  const user = session.get().current?.user;
  if (!user) throw new Problem(t("relays.signInFirst"));
  return user.id;
}

/** The relay services that the user has added. */
export const relayServicesQuery = queryOptions({
  queryKey: ["customRelay", "read"],
  queryFn: () => call("read_custom_relay_config", { ownerUserId: signedInUserId() }),
});

type Named = Pick<CustomRelayServiceSummary, "name" | "baseUrl">;

export const hostOf = ({ baseUrl }: Pick<Named, "baseUrl">): string =>
  (URL.canParse(baseUrl) && new URL(baseUrl).host) || baseUrl;
export const nameOf = (service: Named): string => service.name.trim() || hostOf(service);

/** Returns whether the service uses accounts that can no longer sign in. Only ChatGPT accounts still can. */
export const isRetired = ({ oauth }: Pick<CustomRelayServiceSummary, "oauth">) =>
  oauth !== null && oauth.provider !== "chatgpt";
