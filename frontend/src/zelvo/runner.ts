import { request } from "../account/client";
import { reportFrom } from "../account/reporter";
import { call } from "../native";
import { AppServerClient, AppServerError } from "./appServer/client";
import { connectTo } from "./appServer/transport";
import { within } from "../waiting";

/**
 * A running `codex app-server`. It is used for one operation, or to check whether another program has a
 * thread open.
 */
export interface Runner {
  client: AppServerClient;
  /** Throws if Codex doesn't answer in time. */
  ping(folder: string): Promise<unknown>;
  /** Throws if Codex may still be running. */
  stop(): Promise<void>;
}

interface Options {
  codexPath: string | null;
  /** The workspace that pays for Codex's requests. */
  billingScopeId: string;
  /** Set if Codex is started only to check whether another program has a thread open, not to run a turn. */
  probe?: boolean;
}

export type StartRunner = (options: Omit<Options, "codexPath">) => Promise<Runner>;

interface Credential {
  token: string;
  credentialId: string;
}

const pingLimitMs = 15_000;

export async function startRunner({ codexPath, billingScopeId, probe }: Options): Promise<Runner> {
  const runnerId = `${probe ? "ownership-probe" : "runner"}-${crypto.randomUUID()}`;
  const credential = await request<Credential>("POST", "/api/zelvo/run-credentials", {
    body: { billingScopeId },
  });
  let stopped: Promise<void> | null = null;
  const stop = async () => {
    try {
      await call("zelvo_stop_runner", { runnerId });
    } finally {
      await revoke(credential.credentialId);
    }
  };
  try {
    // Returns the running Codex, or starts a new one if it has ended.
    const start = () => call("zelvo_start_runner", { runnerId, codexPath, runScopeToken: credential.token });
    const transport = connectTo(await start(), start);
    const client = new AppServerClient(transport, probe ? "korvel-zelvo-probe" : undefined);
    return {
      client,
      ping: (folder) => {
        const answer = client.getMetadata(folder).catch((error) => {
          // An error is an answer too: the folder may have been renamed or deleted.
          if (!(error instanceof AppServerError)) throw error;
        });
        return within(pingLimitMs, answer, "app-server liveness probe");
      },
      stop: () => {
        client.close();
        return (stopped ??= stop());
      },
    };
  } catch (error) {
    await revoke(credential.credentialId);
    throw error;
  }
}

/** Makes a run's credential invalid. If that fails, for example without a network, it expires by itself. */
const revoke = (credentialId: string) =>
  request("DELETE", "/api/zelvo/run-credentials", { body: { credentialId } }).catch(
    reportFrom("zelvo.revokeRunCredential"),
  );
