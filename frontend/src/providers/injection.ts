import type { ModelReasoning } from "../native/contract";

/** What one service adds to Codex's menu of models. */
export interface Injection {
  /** The models that Korvel offers by itself can be used through this service too. */
  enabled: boolean;
  customModels: string[];
  /** By model; a model without an entry thinks like Codex's own. */
  modelReasoning: Record<string, ModelReasoning>;
}

/** By the key that names the service in model names. */
export type Injections = Record<string, Injection>;

/** All that Codex knows, from the quickest on. */
export const reasoningEfforts = ["none", "minimal", "low", "medium", "high", "xhigh", "max"];

export const noInjection: Injection = { enabled: false, customModels: [], modelReasoning: {} };

/** Trimmed, without blanks and repeats. Anything but a list gives none. */
export const modelNames = (value: unknown): string[] => [
  ...new Set(
    (Array.isArray(value) ? value : []).flatMap((name) =>
      typeof name === "string" && name.trim() ? [name.trim()] : [],
    ),
  ),
];

/** Earlier versions kept lists of models only, the first one those of Korvel. */
export function readInjections(stored: unknown): Injections {
  const { version, providers } = Object(stored);
  const read = (value: unknown): Injection => {
    if (version === 3) {
      const { enabled, customModels, modelReasoning } = Object(value);
      return {
        enabled: enabled === true,
        customModels: modelNames(customModels),
        modelReasoning: readReasoning(modelReasoning),
      };
    }
    const models = modelNames(value);
    return version === 2
      ? { ...noInjection, enabled: true, customModels: models }
      : { ...noInjection, enabled: models.length > 0 };
  };
  const entries = Object.entries(Object(version === 2 || version === 3 ? providers : stored));
  return withoutEmpty(Object.fromEntries(entries.map(([key, value]) => [key, read(value)])));
}

function readReasoning(stored: unknown): Injection["modelReasoning"] {
  return Object.fromEntries(
    Object.entries(Object(stored)).flatMap(([model, value]) => {
      const { efforts, defaultEffort } = Object(value);
      const known = reasoningEfforts.filter((effort) => modelNames(efforts).includes(effort));
      if (known.length === 0) return [];
      return [
        [model, { efforts: known, defaultEffort: known.find((each) => each === defaultEffort) ?? null }],
      ];
    }),
  );
}

/** An empty text when there is nothing to store. */
export function writeInjections(injections: Injections): string {
  const providers = withoutEmpty(injections);
  return Object.keys(providers).length ? JSON.stringify({ version: 3, providers }) : "";
}

/** "korvel" is no service of the user's. */
const withoutEmpty = (injections: Injections): Injections =>
  Object.fromEntries(
    Object.entries(injections).filter(
      ([key, { enabled, customModels, modelReasoning }]) =>
        key !== "korvel" && (enabled || customModels.length > 0 || Object.keys(modelReasoning).length > 0),
    ),
  );

/** The models that the service offers in the menu. */
export const injectedModels = ({ enabled, customModels }: Injection, defaultModels: readonly string[]) =>
  modelNames([...(enabled ? defaultModels : []), ...customModels]);
