import type { ModelReasoning } from "../native/contract";

/** What a relay service adds to Codex's menu of models. */
export interface Injection {
  /** Whether this relay service also offers the models of Korvel's service. */
  enabled: boolean;
  customModels: string[];
  /**
   * The reasoning efforts that the user has set, by model. Other models have the same efforts as Codex's own
   * models.
   */
  modelReasoning: Record<string, ModelReasoning>;
}

/** What each relay service adds to Codex's menu, by the service's short name (`slugKey`). */
export type Injections = Record<string, Injection>;

/** All reasoning efforts that Codex knows, from the quickest to the most thorough. */
export const reasoningEfforts = ["none", "minimal", "low", "medium", "high", "xhigh", "max"];

export const noInjection: Injection = { enabled: false, customModels: [], modelReasoning: {} };

/**
 * Returns the trimmed names in a list, without blank names and duplicates. Returns none if `value` isn't a
 * list.
 */
export const modelNames = (value: unknown): string[] => [
  ...new Set(
    (Array.isArray(value) ? value : []).flatMap((name) =>
      typeof name === "string" && name.trim() ? [name.trim()] : [],
    ),
  ),
];

/**
 * Reads what each relay service adds to Codex's menu of models. Also reads two older formats. Version 2
 * stored only the names of each relay service's own models. The first format stored which models of Korvel's
 * service each relay service offered.
 */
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

/** Returns the text to store, or an empty text if there is nothing to store. */
export function writeInjections(injections: Injections): string {
  const providers = withoutEmpty(injections);
  return Object.keys(providers).length ? JSON.stringify({ version: 3, providers }) : "";
}

/** Leaves out relay services that add nothing to Codex's menu, and "korvel", which isn't a relay service. */
const withoutEmpty = (injections: Injections): Injections =>
  Object.fromEntries(
    Object.entries(injections).filter(
      ([key, { enabled, customModels, modelReasoning }]) =>
        key !== "korvel" && (enabled || customModels.length > 0 || Object.keys(modelReasoning).length > 0),
    ),
  );

/** Returns the models that the service adds to Codex's menu. */
export const injectedModels = ({ enabled, customModels }: Injection, defaultModels: readonly string[]) =>
  modelNames([...(enabled ? defaultModels : []), ...customModels]);
