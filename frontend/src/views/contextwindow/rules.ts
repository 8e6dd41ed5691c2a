import { count } from "../../format";
import { t } from "../../i18n";
import type { ModelWindow, ModelWindows, WindowConfig } from "../../native/contract";

/**
 * The context windows that the user has typed: one for all models, and one for each model. An empty text
 * stands for the model's default.
 */
export interface Form {
  mode: WindowConfig["mode"];
  global: string;
  perModel: Record<string, string>;
}

/** The smallest and the largest context window that the user can enter, in tokens. */
interface Range {
  min: number;
  max: number;
}

export const globalRange = ({ models, minWindow }: ModelWindows, billingThreshold: number): Range => ({
  min: minWindow || billingThreshold,
  max: Math.max(billingThreshold, ...models.map(({ maxWindow }) => maxWindow)),
});
export const rangeOf = ({ defaultWindow, maxWindow }: ModelWindow): Range => ({
  min: defaultWindow,
  max: maxWindow,
});
export const isAdjustable = ({ defaultWindow, maxWindow }: ModelWindow) => maxWindow > defaultWindow;

/** Returns the typed number, null for an empty text, or NaN for anything else. Ignores spaces and commas. */
function typedTokens(text: string): number | null {
  const plain = text.replace(/[\s,，]/g, "");
  if (!plain) return null;
  return /^\d+$/.test(plain) ? Number(plain) : NaN;
}

export function windowProblem(text: string, { min, max }: Range): string | null {
  const tokens = typedTokens(text);
  if (tokens === null) return null;
  if (!Number.isSafeInteger(tokens) || tokens > max) return t("feature.windowInvalid", { max: count(max) });
  return tokens < min ? t("ctxwin.belowFloor", { min: count(min) }) : null;
}

export const formOf = ({ mode, global, perModel }: WindowConfig): Form => ({
  mode,
  global: global === null ? "" : count(global),
  perModel: Object.fromEntries(Object.entries(perModel).map(([slug, tokens]) => [slug, count(tokens)])),
});

/**
 * Returns the setting to save. Depending on the mode, it contains one window for all models, or those of
 * single models. Models that no longer exist are left out.
 */
export function configOf({ mode, global, perModel }: Form, models: readonly ModelWindow[]): WindowConfig {
  if (mode === "global") return { mode, global: typedTokens(global) || null, perModel: {} };
  const set = models.filter(isAdjustable).flatMap(({ slug }) => {
    const tokens = typedTokens(perModel[slug] ?? "");
    return tokens ? [[slug, tokens] as const] : [];
  });
  return { mode, global: null, perModel: Object.fromEntries(set) };
}
