// Written by the build from the commands' registration in C++: change it there.

export interface TrayAccount {
  userLabel: string;
  workspaceName: string | null;
  workspaces: TrayWorkspace[];
  planLabel: string | null;
  window5hPercent: number | null;
  window1wPercent: number | null;
  walletLabel: string | null;
}

export interface TrayWorkspace {
  id: string;
  name: string;
  selected: boolean;
}

export interface Commands {
  set_tray_account: { arguments: { account?: TrayAccount | null }; result: null };
  set_tray_active: { arguments: { active: boolean }; result: null };
  set_tray_update: { arguments: { version?: string | null }; result: null };
}

export interface Events {
  "tray-service-toggle": null;
  "tray-workspace-selected": string;
}

export const argumentNames: { [C in keyof Commands]: readonly string[] } = {
  set_tray_account: ["account"],
  set_tray_active: ["active"],
  set_tray_update: ["version"],
};
