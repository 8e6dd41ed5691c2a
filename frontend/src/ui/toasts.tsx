import { X } from "lucide-react";
import { useEffect, useState } from "react";
import { createPortal } from "react-dom";
import { t } from "../i18n";
import { IconButton } from "./Button";
import { useWatched, Watched } from "../watched";
import { classes } from "./classes";
import { openDialogs } from "./Dialog";
import type { Tone } from "./Notice";

interface Toast {
  id: number;
  text: string;
  tone: Tone;
  topic?: string;
}

const shownForMs = 5000;
const most = 3;
/** Warnings and errors stay until the user closes them, so that there is time to read and copy them. */
const stays = ({ tone }: Pick<Toast, "tone">) => tone === "warn" || tone === "danger";
const dots: Record<Tone, string> = {
  neutral: "bg-ink-faint",
  accent: "bg-accent",
  warn: "bg-warn",
  danger: "bg-danger",
};

const toasts = new Watched<readonly Toast[]>([]);
let lastId = 0;
const remove = (id: number) => toasts.set(toasts.get().filter((toast) => toast.id !== id));

/**
 * Shows a line of text for a few seconds. Warnings and errors stay until the user closes them. Replaces an
 * older toast with the same text or on the same topic.
 */
export function toast(text: string, tone: Tone = "neutral", topic?: string) {
  const id = ++lastId;
  const others = toasts
    .get()
    .filter((toast) => toast.text !== text && (topic === undefined || toast.topic !== topic));
  const surplus = others.length < most ? undefined : others.find((toast) => !stays(toast));
  toasts.set([...others.filter((toast) => toast !== surplus), { id, text, tone, topic }]);
}

/** Removes the toasts on `topic`, or all toasts if it is undefined. Call this when they are out of date. */
export const forgetToasts = (topic?: string) =>
  toasts.set(toasts.get().filter((toast) => topic !== undefined && toast.topic !== topic));

/**
 * Opens the popover with the toasts. Does nothing if it is inside a dialog that has just been removed: React
 * then creates a new popover and calls this again.
 */
const open = (region: HTMLElement | null) => {
  if (region?.isConnected) region.showPopover();
};

/**
 * Shows the toasts over everything else. While a dialog is open, nothing outside of it can be clicked, so the
 * toasts are drawn inside the uppermost dialog. Rendered once in the page.
 */
export function Toasts() {
  const shown = useWatched(toasts);
  const dialog = useWatched(openDialogs).at(-1);
  return createPortal(
    <div role="status">
      {shown.length > 0 && (
        <div
          ref={open}
          popover="manual"
          className="pointer-events-none inset-x-0 top-auto bottom-0 m-auto max-h-dvh w-fit overflow-y-auto bg-transparent p-8 pb-14 text-ink"
        >
          {shown.map((toast) => (
            <Line key={toast.id} {...toast} />
          ))}
        </div>
      )}
    </div>,
    dialog ?? document.body,
  );
}

function Line({ id, text, tone }: Toast) {
  const [attended, setAttended] = useState(false);
  const waits = attended || stays({ tone });
  useEffect(() => {
    if (waits) return;
    const timer = setTimeout(() => remove(id), shownForMs);
    return () => clearTimeout(timer);
  }, [id, waits]);
  return (
    <div
      onPointerEnter={() => setAttended(true)}
      onPointerLeave={() => setAttended(false)}
      onFocus={() => setAttended(true)}
      onBlur={() => setAttended(false)}
      className="pointer-events-auto mt-2 flex max-w-md animate-appear items-center gap-2.5 rounded-xl border border-line bg-surface py-2 pr-2 pl-4 shadow-float"
    >
      <span aria-hidden className={classes("size-2 shrink-0 rounded-full", dots[tone])} />
      <div className="min-w-0 flex-1 break-words select-text">{text}</div>
      <IconButton
        label={t("common.close")}
        icon={<X size={14} aria-hidden />}
        className="size-6"
        onClick={() => remove(id)}
      />
    </div>
  );
}
