import { useQuery } from "@tanstack/react-query";
import { ChevronRight, Plus, UsersRound } from "lucide-react";
import { useState } from "react";
import { request } from "../../account/client";
import { type Workspace, workspacesQuery } from "../../account/overview";
import { maskedPhone } from "../../format";
import { t } from "../../i18n";
import { openView } from "../../navigation";
import { queries } from "../../queries";
import { session } from "../../session/session";
import { ActionDialog } from "../../ui/ActionDialog";
import { Answer } from "../../ui/Answer";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { TextField } from "../../ui/fields";
import { Row } from "../../ui/Row";
import { useWatched } from "../../watched";
import { PhoneDialog } from "./PhoneDialog";
import { teamName } from "./rules";

export function AccountCard() {
  const [open, setOpen] = useState<"phone" | "team" | null>(null);
  const teams = useQuery(workspacesQuery);
  const phone = useWatched(session).current?.user.phone ?? "";
  return (
    <Card title={t("settings.section.accountTeam")}>
      <Row label={t("settings.phone.title")} hint={maskedPhone(phone)}>
        <Button onClick={() => setOpen("phone")}>{t("settings.phone.change")}</Button>
      </Row>
      <hr className="my-3 border-line" />
      <Row label={t("settings.team.title")} hint={t("settings.team.hint")}>
        <Button icon={<Plus size={16} aria-hidden />} onClick={() => setOpen("team")}>
          {t("settings.team.create")}
        </Button>
      </Row>
      <Answer query={teams} failed={t("team.failed")} heightKey="settings.teams">
        {({ workspaces }) => (
          <ul className="mt-1 flex flex-col gap-1 empty:hidden">
            {workspaces.map((team) => (
              <li key={team.id}>
                <button
                  type="button"
                  onClick={() => openView("team", team.id)}
                  className="flex h-10 w-full items-center gap-2.5 rounded-lg border border-line px-3 text-left hover:bg-sunken"
                >
                  <UsersRound size={16} aria-hidden className="shrink-0 text-ink-faint" />
                  <span className="min-w-0 flex-1 truncate">{team.name}</span>
                  <ChevronRight size={16} aria-hidden className="shrink-0 text-ink-faint" />
                </button>
              </li>
            ))}
          </ul>
        )}
      </Answer>
      {open === "phone" && <PhoneDialog phone={phone} onClose={() => setOpen(null)} />}
      {open === "team" && <TeamDialog onClose={() => setOpen(null)} />}
    </Card>
  );
}

function TeamDialog({ onClose }: { onClose: () => void }) {
  const [typed, setTyped] = useState("");
  const name = teamName(typed);
  const create = async () => {
    const { workspace } = await request<{ workspace: Workspace }>("POST", "/api/team/workspaces", {
      body: { name },
    });
    queries.setQueryData(workspacesQuery.queryKey, (now) =>
      now && !now.workspaces.some(({ id }) => id === workspace.id)
        ? { ...now, workspaces: [workspace, ...now.workspaces] }
        : now,
    );
    onClose();
    await queries.invalidateQueries(workspacesQuery);
  };
  return (
    <ActionDialog
      title={t("settings.team.create")}
      action={t("common.create")}
      disabled={!name}
      onCancel={onClose}
      onAction={create}
    >
      <TextField
        label={t("team.name")}
        placeholder={t("settings.team.namePlaceholder")}
        maxLength={40}
        value={typed}
        onChange={setTyped}
      />
    </ActionDialog>
  );
}
