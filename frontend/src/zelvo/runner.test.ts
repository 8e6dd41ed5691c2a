import { onTestFinished, test, vi } from "vitest";
import { bridge, service } from "../../test/setup";
import { startRunner } from "./runner";

test("a Codex that can't find the folder is still alive", async () => {
  class Socket {
    static readonly OPEN = 1;
    readyState = 1;
    onmessage = (_message: { data: string }) => {};
    send(text: string) {
      const error = { code: -32603, message: "No such file or directory (os error 2)" };
      this.onmessage({ data: JSON.stringify({ id: JSON.parse(text).id, error }) });
    }
  }
  vi.stubGlobal("WebSocket", Socket);
  onTestFinished(() => void vi.unstubAllGlobals());
  service.answer("POST /api/zelvo/run-credentials", { token: "t", credentialId: "c" });
  bridge.answer("zelvo_start_runner", () => ({ port: 1, token: "t" }));
  const runner = await startRunner({ codexPath: null, billingScopeId: "personal" });
  await runner.ping("/renamed");
});
