import { reportFrom } from "../account/reporter";
import { codexRestart } from "../codex/restart";
import { call } from "../native";
import type { CatalogInjectionSpec, CatalogRoute } from "../native/contract";
import { injections, relayMode } from "../relays/choice";
import { injectedModels, writeInjections } from "../relays/injection";
import { isRetired, nameOf, signedInUserId } from "../relays/services";
import type { WritePermit } from "../session/gate";
import { oneByOne } from "../waiting";
import { Watched } from "../watched";
import { readDefaultModels } from "./defaultModels";
import { menuChanges } from "./menuChanges";

const running = new Map<WritePermit, Promise<number | null>>();
const inTurn = oneByOne();
/** The models of Korvel's service that were last written to Codex's model menu, as JSON. */
let applied: string | null = null;
/**
 * How many models of the user's own model services are in Codex's model menu. `choice` is the user's
 * selection of these models when the menu was last written.
 */
export const injectedMenu = new Watched({ choice: "", models: 0 });

/**
 * Updates Codex's model menu, and tells the proxy which model service answers for each model. Returns how
 * many of the models come from the user's own services, or null if nothing had to be updated. Calls run one
 * after the other, but further calls with the same `permit` share the result of the first.
 */
export function syncCatalog(permit: WritePermit, { onlyWhenDue = false } = {}): Promise<number | null> {
  const same = running.get(permit);
  if (same) return same;
  const done = inTurn(() => sync(permit, onlyWhenDue)).finally(() => running.delete(permit));
  running.set(permit, done);
  return done;
}

async function sync({ check, write }: WritePermit, onlyWhenDue: boolean): Promise<number | null> {
  const menuModels = await readDefaultModels();
  const models = JSON.stringify(menuModels);
  check();
  if (onlyWhenDue) {
    const { managed, refreshNeeded } = await call("codex_model_catalog_refresh_status");
    if (!managed || (!refreshNeeded && models === applied)) return null;
  }

  const inject = relayMode() === "inject";
  const choice = inject ? writeInjections(injections()) : "";
  const services = inject ? await injectedServices(menuModels) : [];
  const specs = services.map(({ spec }) => spec);
  const writeRoutes = () =>
    write(() => call("set_codex_catalog_routes", { routes: services.map(({ route }) => route) }));
  const writeCatalog = async () => {
    if (specs.length || menuModels.length || (await hasModelWindows()))
      return write(() => call("apply_codex_model_catalog", { specs, menuModels }));
    await write(() => call("clear_codex_model_catalog"));
    return null;
  };

  // Codex's menu must not offer models that the proxy can't serve. So tell the proxy about the user's own
  // services before their models appear in the menu. When the user switches these services off, remove their
  // models from the menu before telling the proxy.
  if (inject) await writeRoutes();
  const catalog = await writeCatalog();
  if (!inject) await writeRoutes();

  applied = models;
  if (catalog?.addedModels.length && catalog.runningAppServers.length) {
    codexRestart.needed.set("settings");
    menuChanges.add(catalog.addedModels, catalog.runningAppServers);
  }
  injectedMenu.set({ choice, models: catalog?.injected ?? 0 });
  return injectedMenu.get().models;
}

/** Returns where the proxy sends requests for the models that the user's own services add to Codex's menu. */
export async function modelRoutes(): Promise<CatalogRoute[]> {
  return relayMode() === "inject" ? (await injectedServices([])).map(({ route }) => route) : [];
}

async function hasModelWindows() {
  const { mode, perModel } = await call("read_context_window_setting");
  return mode === "perModel" && Object.keys(perModel).length > 0;
}

/**
 * Returns the user's own model services whose models belong in Codex's menu. `spec` describes the models, and
 * `route` tells the proxy where to send requests for them.
 */
async function injectedServices(defaultModels: string[]) {
  const stored = injections();
  const { services } = await call("read_custom_relay_config", { ownerUserId: signedInUserId() });
  const found: { spec: CatalogInjectionSpec; route: CatalogRoute }[] = [];
  for (const service of services) {
    const { id, slugKey: relayKey } = service;
    const injection = stored[relayKey];
    if (!injection || isRetired(service)) continue;
    const label = nameOf(service);
    const secret = await readSecret(id);
    if (!secret) continue;
    const { baseUrl, apiKey } = secret;
    const offered = injectedModels(injection, defaultModels);
    const reasoning = Object.entries(injection.modelReasoning).filter(([model]) => offered.includes(model));
    found.push({
      spec: {
        relayKey,
        relayLabel: label,
        includeDefaultModels: injection.enabled,
        defaultModels,
        customModels: injection.customModels,
        modelReasoning: Object.fromEntries(reasoning),
      },
      route: { relayKey, upstream: { baseUrl, apiKey, modelOverride: null, relayId: id, label } },
    });
  }
  return found;
}

/**
 * Returns the address and the API key of a model service. Returns null if they can't be read, so that the
 * other services still work.
 */
async function readSecret(id: string) {
  try {
    return await call("read_custom_relay_secret", { ownerUserId: signedInUserId(), id });
  } catch (problem) {
    reportFrom("catalog.service")(problem);
    return null;
  }
}
