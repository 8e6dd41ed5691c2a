import { firstText, listOf, membersOf } from "../../json";

/** The last part of a path of any system. */
export const fileName = (path: string) =>
  path.replaceAll("\\", "/").split("/").filter(Boolean).at(-1) ?? path;

/** What stands before that. */
export const folderOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf(fileName(path)) - 1));

/** The changed files' paths, listed one by one or as the names of members. */
export function changedPaths(changes: unknown): string[] {
  if (!Array.isArray(changes)) return Object.keys(membersOf(changes));
  return listOf(changes).flatMap((change) => firstText(membersOf(change).path) ?? []);
}

/** At most so many characters, with "…" behind them when something was left out. */
export function cut(text: string, length: number): string {
  const characters = [...text];
  return characters.length > length ? `${characters.slice(0, length).join("")}…` : text;
}

/** A command's words as one line. */
export function commandLine(command: unknown): string {
  const words = (Array.isArray(command) ? command : [command]).filter((word) => typeof word === "string");
  return words.join(" ").trim();
}
