import { useQuery } from "@tanstack/react-query";
import {
  ChevronsUpDown,
  Info,
  MessageCircleQuestionMark,
  Settings,
  Ticket,
  UserRound,
  UsersRound,
} from "lucide-react";
import { useWorkspace, workspacesQuery } from "../account/overview";
import { maskedPhone } from "../format";
import { t } from "../i18n";
import { appDialog, openView } from "../navigation";
import { switchWorkspace } from "../service/workspace";
import { session, workspaceId } from "../session/session";
import { Menu, MenuItem, MenuLabel, MenuLine } from "../ui/Menu";
import { useWatched } from "../watched";

export function AccountMenu() {
  const { current } = useWatched(session);
  const selected = useWatched(workspaceId);
  const { team } = useWorkspace();
  const teams = useQuery(workspacesQuery).data?.workspaces ?? [];
  return (
    <Menu
      side="above"
      trigger={(props) => (
        <button
          type="button"
          {...props}
          title={t("menu.account")}
          className="mt-2 flex w-full items-center gap-2.5 rounded-lg px-1.5 py-1.5 text-left transition-colors hover:bg-sunken"
        >
          <span className="grid size-7 shrink-0 place-items-center rounded-full bg-accent-soft text-accent">
            <UserRound size={15} aria-hidden />
          </span>
          <span className="hidden min-w-0 flex-1 min-[900px]:block">
            <span className="block truncate font-medium tabular-nums">
              {maskedPhone(current?.user.phone ?? "")}
            </span>
            <span className="block truncate text-xs text-ink-faint">
              {team?.name ?? t("workspace.personal")}
            </span>
          </span>
          <ChevronsUpDown size={14} aria-hidden className="hidden text-ink-faint min-[900px]:block" />
        </button>
      )}
    >
      {teams.length > 0 && (
        <>
          <MenuLabel>{t("workspace.switch")}</MenuLabel>
          <MenuItem
            icon={<UserRound size={16} aria-hidden />}
            checked={selected === "personal"}
            onClick={() => switchWorkspace("personal")}
          >
            {t("workspace.personal")}
          </MenuItem>
          {teams.map(({ id, name }) => (
            <MenuItem
              key={id}
              icon={<UsersRound size={16} aria-hidden />}
              checked={selected === id}
              onClick={() => switchWorkspace(id)}
            >
              {name}
            </MenuItem>
          ))}
          <MenuLine />
        </>
      )}
      <MenuItem icon={<Settings size={16} aria-hidden />} onClick={() => openView("settings")}>
        {t("menu.settings")}
      </MenuItem>
      <MenuItem
        icon={<MessageCircleQuestionMark size={16} aria-hidden />}
        onClick={() => appDialog.set("support")}
      >
        {t("menu.support")}
      </MenuItem>
      <MenuItem icon={<Ticket size={16} aria-hidden />} onClick={() => appDialog.set("redeem")}>
        {t("menu.redeem")}
      </MenuItem>
      <MenuItem icon={<Info size={16} aria-hidden />} onClick={() => appDialog.set("about")}>
        {t("menu.about")}
      </MenuItem>
    </Menu>
  );
}
