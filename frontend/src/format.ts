import { t } from "./i18n";

/** In place of what the service should have told. */
const unknown = "—";

/** Amounts are fen, as the account service sends them: "¥128.50". */
export const yuan = (fen: number) =>
  Number.isFinite(fen) ? `${fen < 0 ? "-" : ""}¥${(Math.abs(fen) / 100).toFixed(2)}` : unknown;

/** The same in the unit that Korvel counts in: one fen is worth 100, "1,285,000 算力". */
export const credits = (fen: number) => `${count(fen * 100)} ${t("unit.credit")}`;

/** "1,285,000" */
export const count = (value: number) =>
  Number.isFinite(value) ? Math.round(value).toLocaleString("en-US") : unknown;

/** "2026年1月12日" */
export const day = (at: string | number) => written(new Date(at), { dateStyle: "long" });

/** "1月12日 10:00" with the year where it is another one than now. */
export function dayAndTime(at: string | number, now = new Date()) {
  const date = new Date(at);
  const year = date.getFullYear() === now.getFullYear() ? undefined : "numeric";
  const options = { year, month: "long", day: "numeric", hour: "2-digit", minute: "2-digit" } as const;
  return written(date, options);
}

const written = (date: Date, options: Intl.DateTimeFormatOptions) =>
  Number.isNaN(date.getTime()) ? unknown : date.toLocaleString("zh-CN", options);

/** "2026-01-12", by this computer's time zone. */
export const dateText = (date: Date) =>
  [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, "0"))
    .join("-");

/** "512 B", "1.5 KB", "12.0 MB" */
export function size(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  const kib = bytes / 1024;
  return kib < 1024 ? `${kib.toFixed(1)} KB` : `${(kib / 1024).toFixed(1)} MB`;
}

/** "138****8000": enough to know the account by, not enough to call. */
export const maskedPhone = (phone: string) =>
  phone.length === 11 ? `${phone.slice(0, 3)}****${phone.slice(7)}` : phone;
