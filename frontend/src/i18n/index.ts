import { zh } from "./zh";

export type Text = keyof typeof zh;

type Blanks<Value extends string> = Value extends `${string}{${infer Name}}${infer Rest}`
  ? Name | Blanks<Rest>
  : never;
type Values<Key extends Text> = { [Name in Blanks<(typeof zh)[Key]>]: string | number };

/** The text of `key`, with every "{name}" in it replaced by the value of that name. */
export function t<Key extends Text>(
  key: Key,
  ...[values]: Blanks<(typeof zh)[Key]> extends never ? [] : [Values<Key>]
): string {
  const text: string = zh[key] ?? key;
  if (!values) return text;
  return text.replace(/\{(\w+)\}/g, (blank, name) =>
    String((values as Record<string, unknown>)[name] ?? blank),
  );
}
