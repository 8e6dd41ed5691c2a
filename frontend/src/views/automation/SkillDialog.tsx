import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { t } from "../../i18n";
import { call } from "../../native";
import { useLeaveGuard } from "../../navigation";
import { textOf } from "../../problem";
import { Button } from "../../ui/Button";
import { copyText } from "../../ui/copy";
import { Dialog } from "../../ui/Dialog";
import { TextArea } from "../../ui/fields";
import { Notice } from "../../ui/Notice";
import { skillRequest } from "./rules";

/**
 * Asks the user for an idea for a skill, which is a set of instructions for AI applications. Then copies a
 * prompt that asks such an application to write the skill.
 */
export function SkillDialog({ onClose }: { onClose: () => void }) {
  const [wish, setWish] = useState("");
  const material = useQuery({
    queryKey: ["desktopCli", "material"],
    queryFn: () => call("desktop_cli_skill_material"),
  });
  useLeaveGuard({ unsaved: wish.trim() !== "" });
  const copy = async () => {
    await copyText(skillRequest(material.data!, wish), t("cli.skillMaterialCopied"));
    onClose();
  };
  return (
    <Dialog
      title={t("cli.skillCreate")}
      onClose={onClose}
      onSubmit={() => void copy()}
      actions={
        <>
          <Button onClick={onClose}>{t("common.cancel")}</Button>
          <Button look="primary" type="submit" disabled={!material.data}>
            {t("cli.skillCopyMaterial")}
          </Button>
        </>
      }
    >
      <p className="mb-4">{t("cli.skillCreateText")}</p>
      <TextArea
        label={t("cli.skillCreateWish")}
        placeholder={t("cli.skillCreateExample")}
        rows={4}
        value={wish}
        onChange={setWish}
      />
      {material.error && (
        <Notice tone="danger" className="mt-4">
          {textOf(material.error)}
        </Notice>
      )}
    </Dialog>
  );
}
