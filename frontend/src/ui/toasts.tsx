import { X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { t } from "../i18n";
import { IconButton } from "./Button";
import { useWatched, Watched } from "../watched";
import { classes } from "./classes";
import type { Tone } from "./Notice";

interface Toast {
  id: number;
  text: string;
  tone: Tone;
  topic?: string;
}

const shownForMs = 5000;
const most = 3;
/** What went wrong may be read late, or copied: it stays until somebody closes it. */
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
 * Shows one line for a few seconds, or a warning until it is closed. The same line is not shown twice at once, and a newer one on the
 * same topic takes the older one's place.
 */
export function toast(text: string, tone: Tone = "neutral", topic?: string) {
  const id = ++lastId;
  const others = toasts
    .get()
    .filter((toast) => toast.text !== text && (topic === undefined || toast.topic !== topic));
  const surplus = others.length < most ? undefined : (others.find((toast) => !stays(toast)) ?? others[0]);
  toasts.set([...others.filter((toast) => toast !== surplus), { id, text, tone, topic }]);
}

/** For whoever begins something new: what was said on the topic, or at all, is over. */
export const forgetToasts = (topic?: string) =>
  toasts.set(toasts.get().filter((toast) => topic !== undefined && toast.topic !== topic));

/** Where the toasts appear. Stands once in the page. */
export function Toasts() {
  const shown = useWatched(toasts);
  // Opened anew for each toast, the region comes to lie over a dialog that was opened since.
  const region = useRef<HTMLDivElement>(null);
  useEffect(() => {
    region.current?.hidePopover?.();
    if (shown.length) region.current?.showPopover?.();
  }, [shown]);
  return (
    <div
      ref={region}
      popover="manual"
      role="status"
      className="inset-x-0 top-auto bottom-6 m-auto w-fit overflow-visible bg-transparent p-2 text-ink"
    >
      {shown.map((toast) => (
        <Line key={toast.id} {...toast} />
      ))}
    </div>
  );
}

function Line({ id, text, tone }: Toast) {
  const [pointedAt, setPointedAt] = useState(false);
  const waits = pointedAt || stays({ tone });
  useEffect(() => {
    if (waits) return;
    const timer = setTimeout(() => remove(id), shownForMs);
    return () => clearTimeout(timer);
  }, [id, waits]);
  return (
    <div
      onPointerEnter={() => setPointedAt(true)}
      onPointerLeave={() => setPointedAt(false)}
      className="mt-2 flex max-w-md animate-appear items-center gap-2.5 rounded-xl border border-line bg-surface py-2 pr-2 pl-4 shadow-float"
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
