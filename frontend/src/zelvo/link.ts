import { request } from "../account/client";
import { notify } from "../desktop/notifications";
import { knownText, t } from "../i18n";
import { on } from "../native";
import type { LinkEvent } from "../native/contract";
import { renewAfterRefusal } from "./grants";
import { log } from "./log";

const shortPeer = (peer: string) => `${peer.slice(0, 8)}…`;

/** Logs how phones connect and disconnect, until the returned function is called. */
export function followLink(onCount: (phones: number) => void): () => void {
  const listening = [
    on("p2p://connections", ({ count }) => onCount(count)),
    on("p2p://peer", ({ accepted, peer, reason }) => {
      const name = peer ? shortPeer(peer) : "";
      if (accepted) logConnected(name);
      else logRefused(name, reason);
    }),
    on("p2p://session", ({ peer, kind, detail }) => {
      const text = knownText(`zelvo.session.${kind}`);
      if (text) log("disconnect", `${text}（${shortPeer(peer)}）`, detail ?? undefined);
      else if (kind === "handshake")
        log("connect", t("zelvo.phone.ready", { peer: shortPeer(peer) }), detail ?? undefined);
    }),
    on("p2p://link", logLink),
  ];
  return () => listening.forEach((stop) => stop());
}

function logConnected(name: string) {
  log("connect", t("zelvo.phone.connectedAs", { name }));
  notify("phone_connected", t("zelvo.phone.connected"), t("zelvo.phone.connectedText"));
}

function logRefused(name: string, reason: string | null) {
  if (reason === "no_grants") {
    log("deny", t("zelvo.phone.refusedNoGrants", { name }));
    void renewAfterRefusal().catch(() => {});
  } else if (reason === "not_authorized") log("deny", t("zelvo.phone.refused", { name }));
  else log("error", t("zelvo.phone.failed"));
}

function logLink({ stage, rttMs, report }: LinkEvent) {
  const text = knownText(`zelvo.link.${stage}`);
  const latency = rttMs === null ? undefined : t("zelvo.phone.latency", { ms: rttMs });
  if (text) log(stage === "failed" ? "error" : "info", text, latency);
  if (!report) return;
  request("POST", "/api/remote/p2p/telemetry", { body: report }).catch(() => {
    // Ignore failures: the report only helps to improve connections.
  });
}
