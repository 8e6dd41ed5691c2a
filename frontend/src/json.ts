/** What the text says, or null when it is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

export type Members = Record<string, unknown>;

/** The members of a value from outside; none when it is no object. */
export const membersOf = (value: unknown): Members =>
  typeof value === "object" && value !== null && !Array.isArray(value) ? (value as Members) : {};

/**
 * Whether the value has all that the example has, and of the same kind. Entries of a list are like its first one;
 * a member whose name ends in "?" may be missing.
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

/** The first of the values that is a text with something in it. */
export const firstText = (...values: unknown[]) =>
  values.find((value): value is string => typeof value === "string" && value.trim() !== "");

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
