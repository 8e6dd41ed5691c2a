import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { overviewQuery, percentLeft, useWorkspace, workspacesQuery } from "../account/overview";
import { reportFrom } from "../account/reporter";
import { credits } from "../format";
import { t } from "../i18n";
import { call, on } from "../native";
import type { TrayAccount } from "../native/contract";
import { session, workspaceId } from "../session/session";
import { useWatched } from "../watched";
import { switchWorkspace } from "./workspace";

/** Options for queries whose data the tray's menu shows. They refresh even while the window is closed. */
const always = {
  refetchInterval: 60_000 + Math.random() * 30_000,
  refetchIntervalInBackground: true,
};

const show = (account: TrayAccount | null) =>
  call("set_tray_account", { account }).catch(reportFrom("tray.account"));

/**
 * Keeps the account's data in the tray's menu up to date. The page shows the same data, so this refreshes the
 * page too.
 */
export function useTrayAccount() {
  const { current } = useWatched(session);
  const selected = useWatched(workspaceId);
  const { team } = useWorkspace();
  const teams = useQuery({ ...workspacesQuery, ...always }).data?.workspaces ?? [];
  const { data } = useQuery({
    ...overviewQuery(selected),
    ...always,
    // Read the usage again when the user returns to the window, for example from Codex in a terminal.
    refetchOnWindowFocus: "always",
  });

  const { active, plan, fiveHours, week } = data?.subscription ?? {};
  const account: TrayAccount = {
    userLabel: current?.user.phone || t("tray.signedIn"),
    workspaceName: team?.name ?? t("workspace.personal"),
    workspaces: [{ id: "personal", name: t("workspace.personal") }, ...teams].map(({ id, name }) => ({
      id,
      name,
      selected: id === selected,
    })),
    planLabel: data ? (active && plan?.name) || t("sub.none.title") : null,
    window5hPercent: active ? percentLeft(fiveHours) : null,
    window1wPercent: active ? percentLeft(week) : null,
    walletLabel: data ? `${t("account.balance")} ${credits(data.account.balance.amountFen)}` : null,
  };
  // Compare the accounts as texts, so that the menu is only rebuilt after a change.
  const text = JSON.stringify(account);
  useEffect(() => void show(JSON.parse(text)), [text]);
  useEffect(() => () => void show(null), []);
  useEffect(() => on("tray-workspace-selected", (id) => void switchWorkspace(id)), []);
}
