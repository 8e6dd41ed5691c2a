import { t } from "../i18n";
import { queryOptions } from "@tanstack/react-query";
import { call } from "../native";
import type { CustomRelayServiceSummary } from "../native/contract";
import { Problem } from "../problem";
import { session } from "../session/session";

/** Whose services the native side is asked for. */
export function owner(): string {
  const user = session.get().current?.user;
  if (!user) throw new Problem(t("provider.signInFirst"));
  return user.id;
}

/** The services that the user keeps beside Korvel's relay. */
export const servicesQuery = queryOptions({
  queryKey: ["customRelay", "read"],
  queryFn: () => call("read_custom_relay_config", { ownerUserId: owner() }),
});

type Named = Pick<CustomRelayServiceSummary, "name" | "baseUrl">;

export const hostOf = ({ baseUrl }: Pick<Named, "baseUrl">): string =>
  (URL.canParse(baseUrl) && new URL(baseUrl).host) || baseUrl;
export const nameOf = (service: Named): string => service.name.trim() || hostOf(service);

/** Its accounts can no longer sign in. */
export const isRetired = ({ oauth }: Pick<CustomRelayServiceSummary, "oauth">) =>
  oauth !== null && oauth.provider !== "chatgpt";
