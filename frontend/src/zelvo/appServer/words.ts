import { firstText, membersOf } from "../../json";

/** The last part of a path of any system. */
export const fileName = (path: string) =>
  path.replaceAll("\\", "/").split("/").filter(Boolean).at(-1) ?? path;

/** What stands before that. */
export const folderOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf(fileName(path)) - 1));

export interface FileChange {
  path: string;
  does: "add" | "update" | "move" | "delete";
  /** Where a moved file goes. */
  to?: string;
}

/** What happens to files, which are listed one by one or as the names of members. */
export function fileChanges(changes: unknown): FileChange[] {
  const listed = Array.isArray(changes)
    ? changes.map(membersOf).map(({ path, kind }) => [firstText(path), kind] as const)
    : Object.entries(membersOf(changes));
  return listed.flatMap(([path, kind]) => {
    if (!path) return [];
    const { type, move_path } = membersOf(kind);
    const to = firstText(move_path);
    if (to) return { path, does: "move", to };
    return { path, does: type === "add" || type === "delete" ? type : "update" };
  });
}

/** At most so many characters, with "…" behind them when something was left out. */
export function cut(text: string, length: number): string {
  const characters = [...text];
  return characters.length > length ? `${characters.slice(0, length).join("")}…` : text;
}

/** Codex gives a command as one text or as its words. */
export const commandWords = (command: unknown): string[] =>
  (Array.isArray(command) ? command : [command]).filter((word) => typeof word === "string");

export const commandLine = (command: unknown) => commandWords(command).join(" ").trim();

/** Characters that nobody sees, and those that change the direction of others, are named in place of what they do. */
export const unveiled = (text: string) =>
  text.replace(
    /(?![\n\t])[\p{C}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}]/gu,
    (hidden) => `<U+${hidden.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0")}>`,
  );
