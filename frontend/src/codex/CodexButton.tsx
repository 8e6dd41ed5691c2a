import { Download, SquareTerminal } from "lucide-react";
import { useState } from "react";
import { failureText } from "../account/reporter";
import { t } from "../i18n";
import { call } from "../native";
import { Button } from "../ui/Button";
import { toast } from "../ui/toasts";
import { InstallDialog } from "./InstallDialog";
import { LaunchDialog } from "./LaunchDialog";
import { codexRestart } from "./restart";
import { useCodex } from "./target";

/** Opens the user's Codex, or installs it. `main` highlights the button for installing. */
export function CodexButton({ main }: { main?: boolean }) {
  const { host, codex } = useCodex();
  const [dialog, setDialog] = useState<"launch" | "install" | null>(null);
  const close = () => setDialog(null);
  if (!codex) return null;

  const openApp = async () => {
    try {
      if (!(await codexRestart.offer("open"))) await call("open_codex_app");
    } catch (error) {
      toast(failureText(error, "codex.open"), "danger");
    }
  };
  return (
    <>
      {codex.installed ? (
        <Button
          icon={<SquareTerminal size={16} aria-hidden />}
          title={codex.version ? t("dash.codexVersion.short", { version: codex.version }) : undefined}
          onClick={() => (host === "cli" ? setDialog("launch") : void openApp())}
        >
          {t("dash.openCodex")}
        </Button>
      ) : (
        <Button
          look={main ? "primary" : "plain"}
          icon={<Download size={16} aria-hidden />}
          onClick={() => setDialog("install")}
        >
          {t("dash.installCodex")}
        </Button>
      )}
      {dialog === "launch" && <LaunchDialog onClose={close} />}
      {dialog === "install" && <InstallDialog onClose={close} />}
    </>
  );
}
