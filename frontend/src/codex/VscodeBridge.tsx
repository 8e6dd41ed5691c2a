import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { t } from "../i18n";
import { call } from "../native";
import { Button } from "../ui/Button";
import { Notice } from "../ui/Notice";

const keyOf = (editor: string | null) => ["vscodeBridge", editor];

/** Reads whether the editor has the extension that opens Codex in it. Does nothing if `editor` is null. */
export const useVscodeBridge = (editor: string | null) =>
  useQuery({
    queryKey: keyOf(editor),
    queryFn: () => call("vscode_bridge_status", { editor: editor! }),
    enabled: editor !== null,
  });

/**
 * Offers to install or update the extension that opens Codex in the editor. Shows nothing if the extension is
 * ready.
 */
export function VscodeBridge({ editor }: { editor: string }) {
  const queries = useQueryClient();
  const status = useVscodeBridge(editor);
  const install = useMutation({
    mutationKey: ["vscodeBridge.install"],
    mutationFn: () => call("install_vscode_bridge", { editor }),
    onSuccess: (installed) => queries.setQueryData(keyOf(editor), installed),
  });
  if (status.error) {
    const retry = (
      <Button busy={status.isFetching} onClick={() => void status.refetch()}>
        {t("common.retry")}
      </Button>
    );
    return (
      <Notice tone="danger" action={retry}>
        {t("terminal.vscode.checkFailed")}
      </Notice>
    );
  }
  if (!status.data || status.data.ready) return null;
  const action = (
    <Button busy={install.isPending} onClick={() => install.mutate()}>
      {t(status.data.installedVersion ? "terminal.vscode.update" : "terminal.vscode.install")}
    </Button>
  );
  return (
    <Notice tone={install.error ? "danger" : "neutral"} action={action}>
      {t(install.error ? "terminal.vscode.installFailed" : "terminal.vscode.required")}
    </Notice>
  );
}
