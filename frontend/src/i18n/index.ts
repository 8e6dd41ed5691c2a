/** All texts of the page, by their keys. The `texts.ts` of each folder adds its own texts to this type. */
export interface Texts {}

export type Text = keyof Texts;

/** The keys of texts without placeholders. */
export type PlainText = { [Key in Text]: Blanks<Texts[Key]> extends never ? Key : never }[Text];

export const texts: Texts = Object.assign(
  {},
  ...Object.values(import.meta.glob("../**/texts.ts", { eager: true, import: "default" })),
);

/**
 * Returns the text for a key that is only known at run time, such as "zelvo.git." followed by an error
 * code. Returns undefined if there is no such text.
 */
export const knownText = (key: string): string | undefined => texts[key as Text];

type Blanks<Value> = Value extends `${string}{${infer Name}}${infer Rest}` ? Name | Blanks<Rest> : never;
type Values<Key extends Text> = { [Name in Blanks<Texts[Key]>]: string | number };

/** Returns the text of `key`, with every "{name}" in it replaced by the value of that name. */
export function t<Key extends Text>(
  key: Key,
  ...[values]: Blanks<Texts[Key]> extends never ? [] : [Values<Key>]
): string {
  const text: string = texts[key] ?? key;
  if (!values) return text;
  return text.replace(/\{(\w+)\}/g, (blank, name) =>
    String((values as Record<string, unknown>)[name] ?? blank),
  );
}
