import { parseJson } from "../json";

/** The Codex that the user works with: the one inside the ChatGPT application, or the command-line tool. */
type Host = "app" | "cli";

interface Target {
  host: Host;
  /** The Codex that the user prefers isn't installed, so the other one is used. */
  steppedAside: boolean;
  /** Whether the settings let the user choose which Codex to use. */
  switchable: boolean;
}

/** Which kinds of Codex are installed. Null means that it isn't known yet. */
interface Installed {
  app: boolean | null;
  cli: boolean | null;
}

/** Decides which Codex to use: the only one that is installed, else the stored `preference`, else "app". */
export function targetOf(preference: string | null, { app, cli }: Installed): Target {
  const onlyCli = app === false && cli === true;
  const onlyApp = cli === false && app === true;
  const chosen = preference === "app" || preference === "cli" ? preference : null;
  const host = onlyCli ? "cli" : onlyApp ? "app" : (chosen ?? "app");
  return {
    host,
    steppedAside: chosen !== null && host !== chosen,
    switchable: cli === true || chosen !== null,
  };
}

interface Folders {
  directories: string[];
  lastDirectory: string | null;
}

/** Reads the stored list of folders in which Codex was opened before. */
export function foldersOf(stored: string): Folders {
  const value = parseJson(stored) as Partial<Folders> | null;
  const list: unknown[] = Array.isArray(value?.directories) ? value.directories : [];
  const directories = [
    ...new Set(list.filter((each): each is string => typeof each === "string" && each !== "")),
  ];
  const last = value?.lastDirectory;
  return { directories, lastDirectory: last && directories.includes(last) ? last : null };
}

export const withFolder = ({ directories }: Folders, folder: string): Folders => ({
  directories: [...new Set([...directories, folder])],
  lastDirectory: folder,
});
