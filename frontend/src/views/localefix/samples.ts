import type { FakeBridge } from "../../../test/fakeBridge";
import type { LocaleFixOutcome } from "../../native/contract";

export const done: LocaleFixOutcome = {
  ok: true,
  reason: null,
  detected: [],
  systemProxyReason: null,
  canOverride: false,
  awaitingConfirmation: true,
};

export default function fill(bridge: FakeBridge) {
  bridge.answer("fix_codex_locale", () => done).answer("finish_codex_locale_fix", () => null);
}
