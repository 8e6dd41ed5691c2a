import { useEffect, useRef } from "react";
import { t } from "../i18n";
import { OfUser } from "../session/session";
import { closeDialogs } from "../ui/Dialog";
import { closeMenus } from "../ui/Menu";
import { ask, closeQuestion, tell } from "../ui/questions";
import { Watched } from "../watched";

/** Every view by its key, the name of its folder in `src/views`. Each adds its own. */
export interface Views {}

export type ViewKey = keyof Views;

export interface ViewProps {
  /** What to show inside the view: a tab, a section, a team's id. */
  target: string | null;
}

interface Place {
  view: ViewKey;
  /** What to show inside the view: a tab, a section, a team's id. */
  target: string | null;
  /** Grows when the view has to begin anew. */
  visit: number;
}

export const place = new Watched<Place>({ view: "overview", target: null, visit: 0 });

interface Page {
  /** Long native work runs that must not lose its view. */
  busy?: boolean;
  /** Leaving would throw typed text away. */
  unsaved?: boolean;
}

const openPages = new Set<{ current: Page }>();

/** Lets a view say that it can't be left just now. */
export function useLeaveGuard(page: Page) {
  const state = useRef(page);
  state.current = page;
  useEffect(() => {
    openPages.add(state);
    return () => void openPages.delete(state);
  }, []);
}

/** Whether the user gives up what he has changed and not saved. */
export const askToDiscard = () =>
  ask({
    title: t("feature.unsavedTitle"),
    text: t("feature.unsavedBody"),
    yes: t("feature.discard"),
    no: t("feature.keepEditing"),
    danger: true,
  });

/**
 * Shows a view, unless the open one is busy or the user stays with unsaved changes. `anew` leaves the
 * view for itself, and with it the dialogs that it has open.
 */
export async function openView(
  view: ViewKey,
  target: string | null = null,
  { anew = false } = {},
): Promise<"opened" | "busy" | "kept"> {
  const now = place.get();
  const leaves = anew || view !== now.view;
  if (leaves) {
    const pages = [...openPages].map((page) => page.current);
    if (pages.some((page) => page.busy)) {
      void tell({ title: t("feature.busyTitle"), text: t("feature.busyBody"), unasked: false });
      return "busy";
    }
    if (pages.some((page) => page.unsaved) && !(await askToDiscard())) return "kept";
  }
  place.set({ view, target, visit: leaves ? now.visit + 1 : now.visit });
  return "opened";
}

/** For calls from outside the page: whatever lies over the view goes away first. */
export async function openFromOutside(view: ViewKey, target: string | null = null) {
  closeMenus();
  closeQuestion();
  const outcome = await openView(view, target, { anew: true });
  if (outcome === "opened") closeDialogs();
  return outcome;
}

/** The dialogs that any view can ask for. */
export const appDialog = new OfUser<"about" | "support" | "redeem" | null>(null);

/** Views far from the frame ask for another one with these events of the window. */
const requests: Record<string, (detail: unknown) => void> = {
  "korvel:open-connection": (detail) =>
    openView("connection", detail === "upstream-status" ? "upstream-status" : null),
  "korvel:open-usage": () => openView("usage"),
  "korvel:open-billing": () => openView("billing"),
  "korvel:open-custom-relay": () => openView("customrelay"),
  "korvel:open-invoice-titles": () => openView("settings", "invoice"),
  "korvel:open-about": () => appDialog.set("about"),
};

export function listenForRequests() {
  const handle = (event: Event) => requests[event.type]!((event as CustomEvent).detail);
  for (const name in requests) window.addEventListener(name, handle);
  return () => {
    for (const name in requests) window.removeEventListener(name, handle);
  };
}
