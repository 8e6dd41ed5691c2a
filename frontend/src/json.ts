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

/** The first of the values that is a text with something in it. */
export const firstText = (...values: unknown[]) =>
  values.find((value): value is string => typeof value === "string" && value.trim() !== "");

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
