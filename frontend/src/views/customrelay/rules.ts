import type { AccountOverview } from "../../account/overview";
import { t } from "../../i18n";
import type { QuotaSnapshot, QuotaWindow } from "../../native/contract";

export const longestName = 8;

/** Returns the number of visible characters. */
export const nameLength = (name: string) => [...name.trim().replace(/\p{Cf}/gu, "")].length;

/** Returns why a service can't have this name, or null. */
export function nameProblem(name: string): string | null {
  const trimmed = name.trim();
  if (!/^[\p{L}\p{N}\p{Cf}\s._-]*$/u.test(trimmed)) return t("customRelay.nameRule");
  if (new TextEncoder().encode(trimmed).length > 64) return t("customRelay.nameTooLong");
  return nameLength(name) > longestName ? t("customRelay.nameTooManyChars", { max: longestName }) : null;
}

/** Returns the name to suggest for the next account: "ChatGPT", "ChatGPT2" … */
export function accountName(names: string[]): string {
  const taken = names.map((name) => name.toLowerCase());
  let name = "ChatGPT";
  for (let n = 2; taken.includes(name.toLowerCase()); n++) name = `ChatGPT${n}`;
  return name;
}

/** Returns whether the user can pay for Korvel's service, with a subscription or from the balance. */
export const mayUseKorvel = ({ account, subscription }: AccountOverview) =>
  Boolean(subscription?.active) || account.balance.amountFen > 0;

/**
 * Returns whether a service that lists the models `listed` probably accepts one of the `wanted` names. Many
 * services also accept a model's plain name if they list it as "openai/gpt-5.5" or "GPT-5.5-2026-03-01".
 */
export const hasAnyModel = (listed: string[], wanted: string[]) =>
  wanted.some((model) => listed.some((name) => name.toLowerCase().includes(model.toLowerCase())));

/** Formats a duration as "5 小时" or "7 天". */
export function duration(seconds: number): string {
  const day = 86_400;
  return seconds >= day
    ? t("duration.days", { count: Math.ceil(seconds / day) })
    : t("duration.hours", { count: Math.max(1, Math.ceil(seconds / 3_600)) });
}

/**
 * Returns how much of an account's usage limit is left, and in how many hours or days the limit starts anew.
 * `now` is in seconds since 1970.
 */
export function windowState({ remainingPercent, limited, resetAt }: QuotaWindow, now: number): string {
  const left = limited
    ? t("oauth.quota.limited")
    : remainingPercent !== null && t("oauth.quota.remaining", { percent: Math.round(remainingPercent) });
  const recovers =
    resetAt !== null && resetAt > now && t("oauth.quota.recovers", { duration: duration(resetAt - now) });
  return [left, recovers].filter(Boolean).join(" · ") || "—";
}

/** Returns what is left of an account's main usage limits: "5 小时剩余 72%，7 天剩余 40%". */
export function quotaLine({ windows }: QuotaSnapshot, now: number): string {
  return windows
    .filter(({ id }) => id.startsWith("main:"))
    .map((window) => {
      const length = window.seconds === null ? "" : duration(window.seconds);
      return length + windowState(window.limited ? window : { ...window, resetAt: null }, now);
    })
    .join("，");
}

/** Returns how many times the user can reset the account's usage limits now, or 0 if that isn't known. */
export const usableResets = ({ resets }: QuotaSnapshot) =>
  resets.error ? 0 : (resets.applicable ?? resets.available ?? 0);
