import { useQuery } from "@tanstack/react-query";
import { FolderPlus, RotateCw } from "lucide-react";
import { useState } from "react";
import { failureText } from "../../account/reporter";
import { t } from "../../i18n";
import { dialogs } from "../../shell";
import { Answer } from "../../ui/Answer";
import { Button, IconButton } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Switch } from "../../ui/fields";
import { Badge } from "../../ui/Notice";
import { Row } from "../../ui/Row";
import { toast } from "../../ui/toasts";
import {
  allowFolder,
  allowScratch,
  disallow,
  loadProjects,
  type Project,
  scratchId,
} from "../../zelvo/projects";
import { codexProjectsQuery, userId } from "./data";
import { otherFolders } from "./rules";

/** The folders in which phones may let Codex work. */
export function ProjectsCard({ allowed }: { allowed: readonly Project[] }) {
  const local = useQuery(codexProjectsQuery);
  const [changing, setChanging] = useState<string | null>(null);
  const change = async (what: string, action: () => Promise<unknown>) => {
    setChanging(what);
    try {
      await action();
    } catch (error) {
      toast(failureText(error, "zelvo.projects"), "danger");
    } finally {
      setChanging(null);
    }
  };
  const refresh = () => change("list", () => Promise.all([loadProjects(userId()), local.refetch()]));
  const choose = () =>
    change("folder", async () => {
      const folder = await dialogs.chooseFolder(t("remote.projects.chooseTitle"));
      if (folder) await allowFolder(userId(), folder);
    });

  const count = allowed.filter(({ id }) => id !== scratchId).length;
  const others = otherFolders(allowed, local.data ?? []);
  return (
    <Card
      title={
        <span className="flex items-center gap-2">
          {t("remote.projects")}
          {count > 0 && <Badge tone="accent">{t("remote.projects.count", { n: count })}</Badge>}
        </span>
      }
      action={
        <IconButton
          label={t("remote.projects.refresh")}
          icon={<RotateCw size={16} aria-hidden />}
          disabled={changing === "list"}
          onClick={() => void refresh()}
        />
      }
    >
      <Row label={t("remote.projects.scratch")} hint={t("remote.projects.scratchText")}>
        <Switch
          bare
          label={t("remote.projects.scratchSwitch")}
          on={allowed.some(({ id }) => id === scratchId)}
          disabled={changing === scratchId}
          onChange={(on) => void change(scratchId, () => allowScratch(userId(), on))}
        />
      </Row>
      <h3 className="mt-4 mb-1 text-sm text-ink-faint">{t("remote.projects.local")}</h3>
      <Answer query={local} failed={t("remote.projects.failed")} heightKey="projects" firstHeight={38}>
        {(projects) =>
          projects.length === 0 ? (
            <p className="py-2 text-ink-soft">{t("remote.projects.none")}</p>
          ) : (
            projects.map(({ name, path }) => {
              const known = allowed.find((project) => project.path === path);
              return (
                <Row key={path} label={name} hint={<span className="block truncate">{path}</span>}>
                  <Switch
                    bare
                    label={t("remote.projects.allow", { name })}
                    on={known !== undefined}
                    disabled={changing === path}
                    onChange={() =>
                      void change(path, () =>
                        known ? disallow(userId(), known.id) : allowFolder(userId(), path),
                      )
                    }
                  />
                </Row>
              );
            })
          )
        }
      </Answer>
      {others.length > 0 && (
        <>
          <h3 className="mt-4 mb-1 text-sm text-ink-faint">{t("remote.projects.others")}</h3>
          {others.map(({ id, name, path }) => (
            <Row key={id} label={name} hint={<span className="block truncate">{path}</span>}>
              <Button
                look="quiet"
                busy={changing === id}
                onClick={() => void change(id, () => disallow(userId(), id))}
              >
                {t("remote.projects.remove")}
              </Button>
            </Row>
          ))}
        </>
      )}
      <div className="mt-3 flex items-center justify-between gap-4 border-t border-line pt-4">
        <p className="text-sm text-ink-faint">{t("remote.projects.note")}</p>
        <Button
          icon={<FolderPlus size={15} aria-hidden />}
          busy={changing === "folder"}
          onClick={() => void choose()}
        >
          {t("remote.projects.choose")}
        </Button>
      </div>
    </Card>
  );
}
