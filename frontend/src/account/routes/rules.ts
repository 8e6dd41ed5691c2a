import { deployment } from "../../deployment";
import { t } from "../../i18n";
import type { RouteCatalog, RouteEntry, RoutePreferences, RouteState } from "../../native/contract";
import { Problem } from "../../problem";

export const customPrefix = "custom:";
const maxCustomRoutes = 20;

export const originOf = (route: Pick<RouteEntry, "baseUrl">) => new URL(route.baseUrl).origin;
export const routesOf = ({ catalog, custom }: Pick<RoutePreferences, "catalog" | "custom">) => [
  ...catalog.routes,
  ...custom,
];

/** Returns the built-in list of network routes, for when no published list can be read. */
export function builtInCatalog(development: boolean): RouteCatalog {
  const [primary, backup] = deployment.serviceOrigins;
  const entry = (id: string, name: string, origin: string) => ({
    id,
    name,
    baseUrl: `${origin}/v1`,
    primary: id === "primary",
  });
  const routes = development
    ? [entry("primary", t("route.first"), deployment.developmentOrigin)]
    : [entry("primary", t("route.first"), primary), entry("builtin-r2", t("route.second"), backup)];
  return { schemaVersion: 1, version: "builtin", routes };
}

/** Returns `value` as a list of network routes. Throws if any part of it is invalid or not allowed. */
export function checkedCatalog(value: unknown, development: boolean): RouteCatalog {
  const catalog = value as RouteCatalog;
  const { schemaVersion, version, routes } = Object(value) as Partial<RouteCatalog>;
  const valid = schemaVersion === 1 && typeof version === "string" && version !== "" && Array.isArray(routes);
  if (!valid || routes.length < 1 || routes.length > 100) throw new Error("Invalid route catalog");

  const ids = new Set<string>();
  const addresses = new Set<string>();
  for (const { id, name, baseUrl, primary } of routes) {
    if (!isText(id, 128) || !isText(name, 40) || typeof baseUrl !== "string" || typeof primary !== "boolean")
      throw new Error("Invalid route entry");
    checkAddress(baseUrl, development);
    ids.add(id);
    addresses.add(baseUrl.replace(/\/+$/, ""));
  }
  if (ids.size < routes.length || addresses.size < routes.length) throw new Error("Duplicate route");
  if (routes.filter((route) => route.primary).length !== 1) throw new Error("Invalid primary route");
  return catalog;
}

const isText = (value: unknown, longest: number) =>
  typeof value === "string" && value !== "" && [...value].length <= longest;

function checkAddress(baseUrl: string, development: boolean) {
  const url = parseUrl(baseUrl);
  if (!url || !isBare(url) || !/^\/v1\/?$/.test(url.pathname)) throw new Error("Invalid route address");
  if (development) {
    if (!isDevelopmentAddress(url))
      throw new Error("Development catalog must contain development routes only");
  } else if (url.protocol !== "https:" || !(isServiceHost(url.hostname) || isPublicIpv4(url.hostname)))
    throw new Error("Invalid route address");
}

const parseUrl = (text: string) => (URL.canParse(text) ? new URL(text) : null);

const isBare = (url: URL) => !url.username && !url.password && !url.search && !url.hash;

const isDevelopmentAddress = ({ protocol, hostname }: URL) =>
  /^https?:$/.test(protocol) && (deployment.developmentHosts as readonly string[]).includes(hostname);

const isServiceHost = (host: string) =>
  deployment.serviceDomains.some((domain) => host === domain || host.endsWith(`.${domain}`));

export function isPublicIpv4(host: string) {
  const parts = /^(\d+)\.(\d+)\.(\d+)\.\d+$/.exec(host)?.slice(1).map(Number);
  if (!parts) return false;
  const [a, b, c] = parts as [number, number, number];
  const reserved =
    [0, 10, 127].includes(a) ||
    a >= 224 ||
    (a === 100 && b >= 64 && b < 128) ||
    (a === 169 && b === 254) ||
    (a === 172 && b >= 16 && b < 32) ||
    (a === 192 && (b === 168 || (b === 0 && (c === 0 || c === 2)))) ||
    (a === 198 && (b === 18 || b === 19 || (b === 51 && c === 100))) ||
    (a === 203 && b === 0 && c === 113);
  return !reserved;
}

/** Returns the preferences with a new route that the user has entered. This route is also selected. */
export function withCustomRoute(
  preferences: RoutePreferences,
  { name, address, id }: { name: string; address: string; id: string },
  development: boolean,
): RoutePreferences {
  const trimmed = name.trim();
  if (!isText(trimmed, 40)) throw new Problem(t("route.nameRule"));
  if (preferences.custom.length >= maxCustomRoutes) throw new Problem(t("route.tooMany"));
  const url = parseUrl(address.trim());
  const allowed = url && isBare(url) && (development ? isDevelopmentAddress(url) : url.protocol === "https:");
  if (!allowed || !/^\/(v1\/?)?$/.test(url.pathname)) throw new Problem(t("route.addressRule"));
  if (routesOf(preferences).some((route) => originOf(route) === url.origin))
    throw new Problem(t("route.known"));
  const route = { id, name: trimmed, baseUrl: `${url.origin}/v1`, primary: false };
  return { ...preferences, custom: [...preferences.custom, route], manualId: id };
}

export function withoutCustomRoute(preferences: RoutePreferences, id: string): RoutePreferences {
  if (!preferences.custom.some((route) => route.id === id)) throw new Problem(t("route.customGone"));
  return {
    ...preferences,
    custom: preferences.custom.filter((route) => route.id !== id),
    manualId: preferences.manualId === id ? null : preferences.manualId,
  };
}

/**
 * Returns the origin of the route to use: the current one, else the first of `wanted`, else the primary one.
 * Skips routes that are no longer in the list.
 */
export function originToKeep(
  preferences: RoutePreferences,
  state: RouteState,
  ...wanted: (string | null)[]
): string {
  const routes = routesOf(preferences);
  const current = routes.find((route) => originOf(route) === state.origin);
  const chosen = wanted.map((id) => routes.find((route) => route.id === id)).find(Boolean);
  return originOf(current ?? chosen ?? routes.find((route) => route.primary)!);
}

/**
 * Returns the origin of the main route, for which all others are backups: the user's choice, or the primary
 * one.
 */
export function mainOrigin(preferences: RoutePreferences): string {
  const routes = routesOf(preferences);
  const chosen = routes.find((route) => route.id === preferences.manualId);
  return originOf(chosen ?? routes.find((route) => route.primary)!);
}

interface OlderChoices {
  custom: RouteEntry[];
  manualId: string | null;
  selectedId: string | null;
}

/** Reads the user's network routes as older versions of Korvel stored them in the page's local storage. */
export function olderChoices(storage: Pick<Storage, "getItem">, development: boolean): OlderChoices {
  const stored = storage.getItem(`korvel.networkRoutes.custom${development ? ".dev" : ""}`);
  return {
    custom: usableCustomRoutes(stored, development),
    manualId: storage.getItem("korvel.relayRouteManual"),
    selectedId: storage.getItem("korvel.selectedRelayRoute"),
  };
}

function usableCustomRoutes(stored: string | null, development: boolean): RouteEntry[] {
  try {
    const start: RoutePreferences = {
      catalog: { schemaVersion: 1, version: "", routes: [] },
      custom: [],
      manualId: null,
    };
    const entries: RouteEntry[] = JSON.parse(stored ?? "[]");
    return entries.slice(0, maxCustomRoutes).reduce((kept, { id, name, baseUrl }) => {
      if (typeof id !== "string" || !id.startsWith(customPrefix)) return kept;
      try {
        return withCustomRoute(kept, { id, name, address: baseUrl }, development);
      } catch {
        return kept;
      }
    }, start).custom;
  } catch {
    return [];
  }
}

/** Returns the median, or null without any values. Of two middle values, it takes the higher one. */
export function median(values: number[]): number | null {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? null;
}
