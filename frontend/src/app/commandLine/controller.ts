import { failureText, reportFrom } from "../../account/reporter";
import { t } from "../../i18n";
import { call, on } from "../../native";
import type { CliRequest } from "../../native/contract";
import { Problem } from "../../problem";
import { Cancelled, serviceGate } from "../../session/gate";
import { type Job, methods } from "./methods";

const lostTrack = reportFrom("desktopCli.controller");

/**
 * Serves requests from the command line for the signed-in user, until the returned function is called.
 * Refuses requests while another one is running.
 */
export function serveCommandLine(): () => void {
  const open = new Map<string, AbortController>();
  let working = false;
  let left = false;

  const serve = async ({ id, method, params }: CliRequest) => {
    const ending = new AbortController();
    open.set(id, ending);
    try {
      if (left || !(await call("desktop_cli_claim", { id }))) return;
      const outcome = await outcomeOf(async () => {
        if (left) throw new Problem(t("desktopCli.ended"));
        if (working) throw new Problem(t("desktopCli.busy"));
        working = true;
        try {
          return await carryOut(method, params, id, ending.signal);
        } finally {
          working = false;
        }
      });
      await call("desktop_cli_complete", { id, method, ...outcome });
    } finally {
      open.delete(id);
    }
  };

  const undo = [
    // Stop working on a request once its caller was told that the request is cancelled, or that its result is
    // unknown.
    on("desktop-cli-log", ({ id, status }) => {
      if (status === "unknown" || status === "cancelled") open.get(id)?.abort();
    }),
    on("desktop-cli-request", (request) => void serve(request).catch(lostTrack)),
  ];
  const tellReady = (ready: boolean) => call("desktop_cli_controller_ready", { ready }).catch(lostTrack);
  // If this page has crashed and was loaded again, callers may still wait for answers from before the crash.
  // Reporting "not ready" first ends their requests.
  void tellReady(false);
  void tellReady(true);
  return () => {
    left = true;
    undo.forEach((stop) => stop());
    open.forEach((ending) => ending.abort());
    void tellReady(false);
  };
}

async function outcomeOf(work: () => Promise<unknown>) {
  try {
    return { result: await work(), error: null };
  } catch (error) {
    return { result: null, error: failureText(error, "desktopCli.request") };
  }
}

async function carryOut(method: string, params: unknown, id: string, ended: AbortSignal) {
  const permit = serviceGate.capture();
  const checkRequest = () => {
    if (ended.aborted) throw new Problem(t("desktopCli.interrupted"));
  };
  const job: Job = {
    id,
    params: Object(params ?? {}),
    ended,
    checkRequest,
    isValid: () => !ended.aborted && permit.isValid(),
    check: () => {
      checkRequest();
      permit.check();
    },
    write: (run) => permit.write(run),
  };
  checkRequest();
  try {
    const carry = methods[method];
    if (!carry) throw new Problem(t("desktopCli.unknownMethod"));
    return await carry(job);
  } catch (error) {
    if (!(error instanceof Cancelled)) throw error;
    throw new Problem(t("desktopCli.changed"));
  }
}
