/** Returns whether a value from a message is valid. */
export type Rule = (value: unknown) => boolean;

export const text =
  (longest = 512): Rule =>
  (value) =>
    typeof value === "string" && value.trim() !== "" && value.length <= longest;

/** Like `text`, but also accepts an empty text. */
export const anyText =
  (longest = Infinity): Rule =>
  (value) =>
    typeof value === "string" && value.length <= longest;

export const flag: Rule = (value) => typeof value === "boolean";
export const count: Rule = (value) => Number.isSafeInteger(value) && Number(value) >= 0;
export const positive: Rule = (value) => count(value) && value !== 0;
export const upTo =
  (most: number): Rule =>
  (value) =>
    positive(value) && Number(value) <= most;

export const oneOf =
  (...values: unknown[]): Rule =>
  (value) =>
    values.includes(value);

export const listOf =
  (rule: Rule, most = 128): Rule =>
  (value) =>
    Array.isArray(value) && value.length <= most && value.every(rule);

export const orNull =
  (rule: Rule): Rule =>
  (value) =>
    value === null || rule(value);

export const optional =
  (rule: Rule): Rule =>
  (value) =>
    value === undefined || rule(value);

export const anyObject: Rule = (value) =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/**
 * Accepts objects whose members follow these rules. Ignores additional members, because a newer phone app may
 * send some.
 */
export const object =
  (members: Record<string, Rule>, also: (value: never) => boolean = () => true): Rule =>
  (value) =>
    anyObject(value) &&
    Object.entries(members).every(([name, rule]) => rule((value as Record<string, unknown>)[name])) &&
    also(value as never);
