import { firstText, membersOf } from "../../json";

/** Returns the last part of a path of any operating system. */
export const fileName = (path: string) =>
  path.replaceAll("\\", "/").split("/").filter(Boolean).at(-1) ?? path;

/** Returns the path without its last part. */
export const folderOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf(fileName(path)) - 1));

export interface FileChange {
  path: string;
  does: "add" | "update" | "move" | "delete";
  /** The new path of a moved file. */
  to?: string;
}

/** Reads changes to files. Codex sends them as a list, or as an object with the paths as keys. */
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

/** Returns the text, or its first `length` characters followed by "…" if it is longer. */
export function cut(text: string, length: number): string {
  const characters = [...text];
  return characters.length > length ? `${characters.slice(0, length).join("")}…` : text;
}

/** Returns a command as a list of texts. Codex sends a list of words, or the whole line as one text. */
export const commandWords = (command: unknown): string[] =>
  (Array.isArray(command) ? command : [command]).filter((word) => typeof word === "string");

export const commandLine = (command: unknown) => commandWords(command).join(" ").trim();

/**
 * Replaces invisible characters, and those that reverse the text's direction, with names such as "<U+202E>".
 * Such characters could make a dangerous command look harmless.
 */
export const unveiled = (text: string) =>
  text.replace(
    /(?![\n\t])[\p{C}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}]/gu,
    (hidden) => `<U+${hidden.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0")}>`,
  );
