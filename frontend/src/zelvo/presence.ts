import { Watched } from "../watched";
import { allowedProjects } from "./projects";
import { standby } from "./standby";

/** What this computer offers to the user's phones. */
interface PresencePayload {
  remoteControlEnabled: boolean;
  zelvoRunning: boolean;
  capabilities: object | null;
}

function current(): PresencePayload {
  const { status, readiness } = standby.state.get();
  const running = status === "running";
  return {
    remoteControlEnabled: status !== "stopped",
    zelvoRunning: running,
    capabilities: running
      ? {
          agents: {
            codex: {
              installed: readiness?.codexPath != null,
              relayReady: readiness?.failureKind !== "relay_not_applied",
              bridgeReady: readiness?.ok ?? false,
              unavailableReason: readiness?.reason ?? null,
              path: readiness?.codexPath ?? null,
              remedy: readiness?.remedy ?? null,
            },
            claudeCode: { installed: false, relayReady: false, bridgeReady: false },
          },
          projects: allowedProjects.get().map(({ id, name }) => ({ id, name })),
        }
      : null,
  };
}

export const presence = new Watched(current());

function renew() {
  const next = current();
  if (JSON.stringify(next) !== JSON.stringify(presence.get())) presence.set(next);
}
standby.state.watch(renew);
allowedProjects.watch(renew);
