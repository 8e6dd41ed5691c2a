/** Parses JSON. Returns null if the text is invalid. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

export type Members = Record<string, unknown>;

/** Returns a JSON object as it is, and an empty object for any other value. */
export const membersOf = (value: unknown): Members =>
  typeof value === "object" && value !== null && !Array.isArray(value) ? (value as Members) : {};

/**
 * Returns whether the value has every member that the example has, with the same type. Every entry of a list
 * must be like the first one in the example. A member whose name ends in "?" may be missing.
 */
export function isLike(value: unknown, example: unknown): boolean {
  if (Array.isArray(example))
    return Array.isArray(value) && (example.length === 0 || value.every((each) => isLike(each, example[0])));
  if (typeof value !== typeof example || value === null) return false;
  if (typeof value !== "object") return true;
  return Object.entries(example!).every(([name, each]) => {
    const member = (value as Members)[name.replace("?", "")];
    return (name.endsWith("?") && member == null) || isLike(member, each);
  });
}

/** Returns the first value that is a text and not blank. */
export const firstText = (...values: unknown[]) =>
  values.find((value): value is string => typeof value === "string" && value.trim() !== "");

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
