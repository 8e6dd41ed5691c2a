import { Boxes, Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import { t } from "../../i18n";
import type { SkillHubBackup, SkillHubCatalogItem as Skill } from "../../native/contract";
import { textOf } from "../../problem";
import { Button, IconButton } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Notice } from "../../ui/Notice";
import { Row } from "../../ui/Row";
import { Empty, Failed } from "../../ui/states";
import type { SkillActions } from "./actions";
import type { useInstalled } from "./data";
import { matches } from "./rules";
import { SkillList, SkillPlaceholders } from "./SkillCard";

interface Props {
  lists: ReturnType<typeof useInstalled>;
  search: string;
  actions: SkillActions;
  onMarket: () => void;
  onRetry: () => void;
  onDeleteBackup: (backup: SkillHubBackup) => void;
  card: (skill: Skill) => ReactNode;
}

/** The skills on this computer, and below them the removed ones that can be restored. */
export function Installed({ lists: { installed, backups }, search, ...props }: Props) {
  const error = installed.error ?? backups.error;
  if (error)
    return <Failed title={t("skills.statusFailed")} reason={textOf(error)} onRetry={props.onRetry} />;
  if (!installed.data || !backups.data) return <SkillPlaceholders />;

  const skills = installed.data.map(({ skill }) => skill);
  const found = skills.filter((skill) => matches(skill, search));
  const removed = backups.data.filter(({ reason }) => reason === "removed");
  return (
    <>
      {found.length > 0 && <SkillList>{found.map(props.card)}</SkillList>}
      {found.length === 0 && (
        <Empty
          icon={<Boxes size={20} aria-hidden />}
          title={t(skills.length ? "skills.noMatch" : "skills.noneInstalled")}
          action={!skills.length && <Button onClick={props.onMarket}>{t("skills.toMarket")}</Button>}
        >
          {!skills.length && t("skills.noneInstalledText")}
        </Empty>
      )}
      {removed.length > 0 && <Backups {...props} backups={removed} />}
    </>
  );
}

interface BackupsProps extends Pick<Props, "actions" | "onDeleteBackup"> {
  backups: SkillHubBackup[];
}

function Backups({ backups, actions, onDeleteBackup }: BackupsProps) {
  const { running } = actions;
  return (
    <Card title={t("skills.backups")}>
      {backups.map((backup) => (
        <Row
          key={backup.id}
          label={backup.displayName}
          hint={
            <>
              {t("skills.version", { version: backup.version })}
              {actions.failureOf(backup.id) && <Notice tone="danger">{actions.failureOf(backup.id)}</Notice>}
            </>
          }
        >
          <Button
            busy={running?.action === "restore" && running.id === backup.id}
            disabled={running !== null}
            onClick={() => void actions.restore(backup)}
          >
            {t("skills.restore")}
          </Button>
          <IconButton
            label={t("skills.deleteBackup", { name: backup.displayName })}
            icon={<Trash2 size={16} aria-hidden />}
            disabled={running !== null}
            onClick={() => onDeleteBackup(backup)}
          />
        </Row>
      ))}
    </Card>
  );
}
