import { parseJson } from "../json";

/** The Codex that the user works with: inside the ChatGPT application, or the tool in a terminal. */
type Host = "app" | "cli";

interface Target {
  host: Host;
  /** What the user prefers is not there, the other one is. */
  steppedAside: boolean;
  /** There is something to choose. */
  switchable: boolean;
}

/** What is installed; null while that is unknown. */
interface Installed {
  app: boolean | null;
  cli: boolean | null;
}

/** `preference` is the stored one; anything but "app" and "cli" leaves the choice to what is installed. */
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

/** The folders in which Codex was opened before, as they are stored. */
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
