import { failureText, report } from "../../account/reporter";
import { routes } from "../../account/routes/client";
import { readDefaultModels } from "../../catalog/defaultModels";
import { windowSettingQuery } from "../../catalog/windows";
import { codexRestart } from "../../codex/restart";
import { t } from "../../i18n";
import { call } from "../../native";
import type { Arguments } from "../../native";
import { openFromOutside, type ViewKey } from "../../navigation";
import { Problem } from "../../problem";
import { queries } from "../../queries";
import { chosenRelayService, hasConsent, relayMode } from "../../relays/choice";
import { nameOf, signedInUserId } from "../../relays/services";
import { korvelService } from "../../service/control";
import { applySettings, switchUpstream, type ApplyOutcome } from "../../service/switchUpstream";
import { askToStop, giveCodexBack, isAskingToStop, switchOn } from "../../service/switching";
import { Cancelled, type WritePermit } from "../../session/gate";
import { showMainWindow } from "../../shell";
import { closeQuestion } from "../../ui/questions";
import { views } from "../views";

/**
 * A request from the command line. It is also the permit to make changes for the caller. The permit becomes
 * invalid when the caller stops waiting for the answer.
 */
export interface Job extends WritePermit {
  id: string;
  params: Record<string, unknown>;
  /** Aborted when the caller has stopped waiting. */
  ended: AbortSignal;
  checkRequest(): void;
}

const korvel = "korvel";

function checkNotSwitching() {
  if (korvelService.isChanging()) throw new Problem(t("desktopCli.serviceChanging"));
}

const readServices = async () =>
  (await call("read_custom_relay_config", { ownerUserId: signedInUserId() })).services;

/**
 * The actions of the command line, by their method names. If a method throws, the caller gets the error's
 * message. The native side only sends methods that `page_methods` in src/commands/cli/automation/methods.cpp
 * lists.
 */
export const methods: Record<string, (job: Job) => Promise<unknown>> = {
  "desktop.open": async ({ params, ended, checkRequest }) => {
    const page = pages.find((page) => page === params.page);
    if (!page || !views[page]) throw new Problem(t("desktopCli.noPage"));
    await showMainWindow();
    checkRequest();
    const outcome = await askDuringRequest(ended, () => openFromOutside(page));
    if (outcome === "busy") throw new Problem(t("desktopCli.pageBusy"));
    if (outcome !== "opened") throw new Problem(t("desktopCli.pageRefused"));
    return { page };
  },

  "desktop.service.start": async ({ check, ended }) => {
    checkNotSwitching();
    if (korvelService.state.get().phase !== "active") {
      check();
      if ((await switchOn(() => !ended.aborted)) !== "done") throw new Problem(t("desktopCli.notStarted"));
    }
    return { active: true };
  },

  "desktop.service.stop": async (job) => {
    checkNotSwitching();
    if (isAskingToStop()) throw new Problem(t("desktopCli.serviceChanging"));
    await showMainWindow();
    job.check();
    const counts = () => call("desktop_cli_request_active", { id: job.id });
    if (!(await counts())) throw new Problem(t("desktopCli.requestEnded"));
    job.check();

    const sure = await askDuringRequest(job.ended, () => askToStop({ byCommandLine: true }));
    if (job.ended.aborted || (sure && !((await counts()) && job.isValid())))
      throw new Problem(t("desktopCli.stopEnded"));
    if (!sure) throw new Problem(t("desktopCli.stopCancelled"));
    if ((await giveCodexBack()) !== "done") throw new Problem(t("desktopCli.notStopped"));
    return { active: false };
  },

  "desktop.providers.list": async () => ({
    activeId: chosenRelayService()?.id ?? korvel,
    mode: relayMode(),
    providers: [
      { id: korvel, kind: "built_in", name: "Korvel" },
      ...(await readServices()).map(({ id, name, baseUrl, hasApiKey }) => ({
        id,
        kind: "custom",
        name,
        baseUrl,
        hasApiKey,
      })),
    ],
  }),

  "desktop.providers.use": async ({ params: { id }, check }) => {
    checkNotSwitching();
    if (typeof id !== "string") throw new Problem(t("desktopCli.noProvider"));
    check();
    if (id === korvel) {
      await use(null);
    } else {
      const service = (await readServices()).find((service) => service.id === id);
      check();
      if (!service) throw new Problem(t("desktopCli.providerGone"));
      if (!hasConsent(service)) throw new Problem(t("desktopCli.noConsent"));
      if (relayMode() === "inject") throw new Problem(t("desktopCli.byModel"));
      await use({ id, label: nameOf(service) });
    }
    return { selectedId: id };
  },

  "desktop.settings.get": async () => {
    const [networkProxy, contextWindow, { digest }] = await Promise.all([
      call("network_proxy_preference"),
      call("read_context_window_setting"),
      call("read_codex_config_snapshot"),
    ]);
    return { codex: digest, contextWindow, networkProxy };
  },

  "desktop.settings.set": async (job) => {
    checkNotSwitching();
    const { key, value } = job.params;
    if (key === "networkProxy") return setNetworkProxy(job, value);
    if (typeof value !== "object" || value === null) throw new Problem(t("desktopCli.noSettings"));
    if (key === "codexDefaults") return setCodexDefaults(job, value);
    if (key === "contextWindow") return setContextWindow(job, value);
    throw new Problem(t("desktopCli.unknownSetting"));
  },
};

/**
 * The pages that the command line can open. Its status command lists all of them except "workbuddy": see
 * `public_status` in src/commands/cli/automation/status.cpp.
 */
const pages: readonly ViewKey[] = [
  ...(["overview", "usage", "connection", "settings", "zelvo", "customrelay", "workbuddy"] as const),
  ...(["contextwindow", "codexconfig", "skills", "automation", "lab"] as const),
];

/** Asks the user a question, and closes it if the request ends first. */
async function askDuringRequest<Outcome>(ended: AbortSignal, question: () => Promise<Outcome>) {
  const close = () => closeQuestion();
  ended.addEventListener("abort", close);
  try {
    return await question();
  } finally {
    ended.removeEventListener("abort", close);
  }
}

async function use(service: Parameters<typeof switchUpstream>[0]) {
  const outcome = await switchUpstream(service).catch(
    (error) => void failureText(error, "desktopCli.providers"),
  );
  if (!outcome || outcome === "cancelled") throw new Problem(t("desktopCli.notSwitched"));
}

async function setNetworkProxy({ id, write }: Job, mode: unknown) {
  if (mode !== "direct" && mode !== "system") throw new Problem(t("desktopCli.proxyModes"));
  const preference = await write(() => call("set_network_proxy_mode", { mode, cliRequestId: id }));
  // Measure the network routes again: the fastest one may be different with or without the proxy.
  routes
    .measure()
    .catch((error) => report({ kind: "network", message: String(error), path: "desktopCli.routes" }));
  return preference;
}

async function setCodexDefaults({ id, write }: Job, value: object) {
  // Take only these members. The caller must not set `cliRequestId`, by which the native side checks whether
  // the request is still valid.
  const { selection, expected, expectedProvider } = value as Arguments<"set_codex_model_defaults">;
  const defaults = { selection, expected, expectedProvider, cliRequestId: id };
  if (await write(() => call("set_codex_model_defaults", defaults))) void codexRestart.noteSettings();
  await queries.invalidateQueries({ queryKey: ["codexConfig"] });
  return { saved: true };
}

async function setContextWindow({ id, check, isValid, write }: Job, value: object) {
  const menuModels = await readDefaultModels();
  check();
  const config = value as Arguments<"save_context_window_setting">["config"];
  let saved = false;
  let applied: ApplyOutcome = "cancelled";
  try {
    await write(async () => {
      await call("save_context_window_setting", { config, menuModels, cliRequestId: id });
      saved = true;
    });
    void codexRestart.noteSettings();
    if (isValid()) applied = await applySettings();
  } catch (error) {
    if (!saved) throw error;
    if (!(error instanceof Cancelled)) {
      failureText(error, "desktopCli.contextWindow");
      throw new Problem(t("desktopCli.notApplied"));
    }
  }
  await queries.invalidateQueries(windowSettingQuery);
  return { applied, saved: true };
}
