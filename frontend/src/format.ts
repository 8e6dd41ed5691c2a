import { t } from "./i18n";

/** Shown instead of a value that is missing or invalid. */
const unknown = "—";

/** Formats an amount as "¥128.50". Amounts are in fen, as the account service sends them. */
export const yuan = (fen: number) =>
  Number.isFinite(fen) ? `${fen < 0 ? "-" : ""}¥${(Math.abs(fen) / 100).toFixed(2)}` : unknown;

/** Formats an amount in Korvel's own unit: "1,285,000 算力". One fen is worth 100 of these units. */
export const credits = (fen: number) => `${count(fen * 100)} ${t("unit.credit")}`;

/** Formats a number as "1,285,000". */
export const count = (value: number) =>
  Number.isFinite(value) ? Math.round(value).toLocaleString("en-US") : unknown;

/** Formats a date as "2026年1月12日". */
export const day = (at: string | number) => written(new Date(at), { dateStyle: "long" });

/** Formats a time as "1月12日 10:00", with the year unless it is the current one. */
export function dayAndTime(at: string | number, now = new Date()) {
  const date = new Date(at);
  const year = date.getFullYear() === now.getFullYear() ? undefined : "numeric";
  const options = { year, month: "long", day: "numeric", hour: "2-digit", minute: "2-digit" } as const;
  return written(date, options);
}

const written = (date: Date, options: Intl.DateTimeFormatOptions) =>
  Number.isNaN(date.getTime()) ? unknown : date.toLocaleString("zh-CN", options);

/** Formats a date in this computer's time zone as "2026-01-12". */
export const dateText = (date: Date) =>
  [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, "0"))
    .join("-");

/** Formats a size as "512 B", "1.5 KB" or "12.0 MB". */
export function size(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  const kib = bytes / 1024;
  return kib < 1024 ? `${kib.toFixed(1)} KB` : `${(kib / 1024).toFixed(1)} MB`;
}

/** Formats a phone number as "138****8000": enough to recognise the account, not enough to call. */
export const maskedPhone = (phone: string) =>
  phone.length === 11 ? `${phone.slice(0, 3)}****${phone.slice(7)}` : phone;
