import { useState } from "react";
import { failureText } from "../../account/reporter";
import { codexRestart } from "../../codex/restart";
import { t } from "../../i18n";
import { call } from "../../native";
import type { SkillHubBackup } from "../../native/contract";
import { forgetToasts, toast } from "../../ui/toasts";
import { refreshBackups, refreshSkills } from "./data";
import type { Shown } from "./rules";

type Action = "install" | "remove" | "toggle" | "restore" | "deleteBackup";

const topic = "skills";

/**
 * The actions on skills, of which only one runs at a time. `remove` and `deleteBackup` throw their failures,
 * which a dialog shows. `failureOf` returns the failures of all other actions.
 */
export function useSkillActions() {
  const [running, setRunning] = useState<{ action: Action; id: string } | null>(null);
  const [failure, setFailure] = useState<{ id: string; text: string } | null>(null);

  const run = async (action: Action, id: string, work: () => Promise<unknown>, done: string) => {
    setRunning({ action, id });
    setFailure(null);
    forgetToasts(topic);
    try {
      await work();
      if (action === "deleteBackup") await refreshBackups();
      else {
        await refreshSkills();
        void codexRestart.noteSettings();
      }
      toast(done, "accent", topic);
    } finally {
      setRunning(null);
    }
  };
  const runInPage = (action: Action, id: string, work: () => Promise<unknown>, done: string) =>
    run(action, id, work, done).catch((error) =>
      setFailure({ id, text: failureText(error, `skillHub.${action}`) }),
    );

  return {
    running,
    /** Returns why the last action failed, or null if it succeeded or concerned another skill or backup. */
    failureOf: (id: string) => (failure?.id === id ? failure.text : null),
    forgetFailure: () => setFailure(null),

    install({ skill, state }: Shown) {
      const { id, version, displayName, iconUrl } = skill;
      const request = { slug: id, version, displayName, iconUrl };
      const done = state === "update_available" ? "skills.done.update" : "skills.done.install";
      return runInPage(
        "install",
        id,
        () => call("install_skill_hub_skill", { request }),
        t(done, { name: displayName }),
      );
    },
    toggle({ skill: { id } }: Shown, enabled: boolean) {
      const done = enabled ? "skills.done.enable" : "skills.done.disable";
      return runInPage("toggle", id, () => call("set_skill_hub_skill_enabled", { id, enabled }), t(done));
    },
    restore({ id, displayName }: SkillHubBackup) {
      const work = () => call("restore_skill_hub_backup", { backupId: id });
      return runInPage("restore", id, work, t("skills.done.restore", { name: displayName }));
    },

    remove({ skill: { id, displayName } }: Shown) {
      const work = () => call("remove_skill_hub_skill", { id });
      return run("remove", id, work, t("skills.done.remove", { name: displayName }));
    },
    deleteBackup({ id }: SkillHubBackup) {
      const work = () => call("delete_skill_hub_backup", { backupId: id });
      return run("deleteBackup", id, work, t("skills.done.deleteBackup"));
    },
  };
}

export type SkillActions = ReturnType<typeof useSkillActions>;
