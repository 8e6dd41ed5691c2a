import { overviewQuery } from "../../account/overview";
import { readDefaultModels } from "../../catalog/defaultModels";
import { injectedMenu, syncCatalog } from "../../catalog/sync";
import { codexRestart } from "../../codex/restart";
import { t } from "../../i18n";
import { call } from "../../native";
import type { CustomRelayServiceSummary, CustomRelaySummary } from "../../native/contract";
import { Problem, textOf } from "../../problem";
import { queries } from "../../queries";
import {
  chooseRelayService,
  chosenRelayService,
  injections,
  type RelayMode,
  relayMode,
  setInjections,
  setRelayMode,
} from "../../relays/choice";
import type { Injection } from "../../relays/injection";
import { isRetired, nameOf, relayServicesQuery, signedInUserId } from "../../relays/services";
import { korvelService } from "../../service/control";
import { applySettings, switchUpstream } from "../../service/switchUpstream";
import { Cancelled, serviceGate } from "../../session/gate";
import { workspaceId } from "../../session/session";
import type { Tone } from "../../ui/Notice";
import { toast } from "../../ui/toasts";
import { hasAnyModel, mayUseKorvel } from "./rules";

export const showServices = (summary: CustomRelaySummary) =>
  queries.setQueryData(relayServicesQuery.queryKey, summary);

/** Shows a message. It replaces the previous one, so that "done" takes the place of "in progress". */
const tell = (text: string, tone?: Tone) => toast(text, tone, "service");

/** Returns whether Korvel's service is off. Changed settings then take effect when it is switched on. */
const isOff = () => !korvelService.isActive() && !korvelService.isChanging();

/** Sends Codex's requests to `service`, or to Korvel's service if `service` is null. */
export async function use(service: CustomRelayServiceSummary | null) {
  const name = service ? nameOf(service) : t("customRelay.korvel");
  if (!isOff()) tell(t(service ? "customRelay.applying" : "customRelay.korvelApplying", { name }));
  const outcome = await switchUpstream(service && { id: service.id, label: name });
  if (outcome === "cancelled") return;
  const done =
    outcome === "stopped"
      ? t("customRelay.selectedWhileStopped", { name })
      : t(service ? "customRelay.applied" : "customRelay.korvelApplied", { name });
  tell(done, outcome === "applied" ? "accent" : "neutral");
  if (service) void checkModels(service, done);
}

/**
 * Warns the user if the chosen service has none of the models that Codex offers. The warning replaces the
 * message `done`, and repeats it. Don't wait for this function: some services take long to list their models.
 */
async function checkModels({ id }: CustomRelayServiceSummary, done: string) {
  const permit = serviceGate.capture();
  const listed = await call("list_custom_relay_models", { ownerUserId: signedInUserId(), id }).catch(
    () => null,
  );
  if (!listed?.ok) return;
  const menu = await readDefaultModels();
  // `defaultModel` stands in Codex's configuration, where the user can choose other models than the menu's.
  // Korvel's service keeps that choice while it is on, but replaces it when it starts.
  const wanted = isOff() ? menu : [...menu, listed.defaultModel];
  const isCurrent = permit.isValid() && chosenRelayService()?.id === id;
  if (isCurrent && !hasAnyModel(listed.models, wanted)) tell(t("customRelay.lacksModels", { done }), "warn");
}

/** Applies the new address, key or name of a service if Codex uses the service. */
export async function followEdit(service: CustomRelayServiceSummary) {
  const label = nameOf(service);
  const chosen = chosenRelayService()?.id === service.id;
  if (chosen) chooseRelayService({ id: service.id, label });
  const concerned = relayMode() === "inject" ? injections()[service.slugKey] : chosen;
  if (!concerned || isOff()) return;
  tell(t("customRelay.editApplying"));
  try {
    if ((await applySettings()) !== "applied") return;
    tell(t("customRelay.editApplied"), "accent");
    if (chosen) void checkModels(service, t("customRelay.applied", { name: label }));
  } catch (error) {
    throw new Problem(t("customRelay.editNotApplied", { reason: textOf(error) }));
  }
}

export async function remove({ id, slugKey }: CustomRelayServiceSummary) {
  showServices(await call("delete_custom_relay_config", { ownerUserId: signedInUserId(), id }));
  setModels(slugKey, null);
  void codexRestart.noteSettings();
  if (relayMode() !== "inject") return;
  try {
    if (await korvelService.settled()) await syncCatalog(serviceGate.capture());
  } catch (error) {
    // Don't throw: the service is already deleted, so an error would look as if deleting it had failed.
    if (error instanceof Cancelled) return;
    tell(t("customRelay.removedNotApplied", { reason: textOf(error) }), "warn");
  }
}

export async function sort(ids: string[]) {
  const { services } = queries.getQueryData(relayServicesQuery.queryKey)!;
  const byId = new Map(services.map((service) => [service.id, service]));
  showServices({ korvelPosition: 0, services: ids.map((id) => byId.get(id)!) });
  try {
    const order = { korvelPosition: 0, ids };
    showServices(await call("reorder_custom_relay_services", { ownerUserId: signedInUserId(), order }));
  } catch (error) {
    await queries.invalidateQueries(relayServicesQuery);
    throw error;
  }
}

/** Stores which models of a relay service appear in Codex's menu. If `injection` is null, none do. */
export function setModels(slugKey: string, injection: Injection | null) {
  const { [slugKey]: _, ...others } = injections();
  setInjections(injection ? { ...others, [slugKey]: injection } : others);
}

export async function changeMode(mode: RelayMode) {
  if (mode === "inject") {
    await checkAccess();
    if (chosenRelayService()) await switchBack();
    setRelayMode("inject");
    tell(t("catalogInject.switchedInject"));
    return;
  }
  setRelayMode("exclusive");
  try {
    if (!(await renewService())) return toast(t("catalogInject.switchedExclusiveWhileStopped"));
  } catch (error) {
    setRelayMode("inject");
    throw error;
  }
  void codexRestart.noteSettings();
  toast(t("catalogInject.switchedExclusive"), "accent");
}

/** Applies changed settings if Korvel's service is on. Returns false if it is off. */
async function renewService() {
  const outcome = await applySettings();
  if (outcome === "cancelled") throw new Cancelled();
  return outcome === "applied";
}

async function switchBack() {
  try {
    if ((await switchUpstream(null)) === "cancelled") throw new Cancelled();
  } catch (error) {
    if (error instanceof Cancelled) throw error;
    throw new Problem(t("catalogInject.switchBackFailed", { reason: textOf(error) }));
  }
}

/** Puts the chosen models into Codex's menu. */
export async function applyModels() {
  await checkAccess();
  const { services } = await queries.fetchQuery(relayServicesQuery);
  const chosen = injections();
  const isEmpty = !services.some((service) => chosen[service.slugKey] && !isRetired(service));
  // Choosing no models is fine if the menu still has old ones, which have to be removed.
  if (isEmpty && !injectedMenu.get().models) throw new Problem(t("catalogInject.emptyError"));
  // First update Codex's configuration. There, Korvel's provider gets a different name as soon as other
  // services answer Codex, too.
  if (!(await renewService())) return toast(t("catalogInject.savedWhileStopped"));
  const count = await syncCatalog(serviceGate.capture());
  void codexRestart.noteSettings();
  toast(t("catalogInject.applied", { count: count ?? 0 }), "accent");
}

async function checkAccess() {
  const read = queries.fetchQuery({ ...overviewQuery(workspaceId.get()), staleTime: 0 });
  const account = await read.catch(() => {
    throw new Problem(t("catalogInject.accessUnavailable"));
  });
  if (!mayUseKorvel(account)) throw new Problem(t("catalogInject.accessRequired"));
}
