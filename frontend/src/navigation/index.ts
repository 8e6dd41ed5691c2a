import { useEffect, useRef } from "react";
import { t } from "../i18n";
import { OfUser } from "../session/session";
import { closeDialogs } from "../ui/Dialog";
import { closeMenus } from "../ui/Menu";
import { ask, closeQuestion, tell } from "../ui/questions";
import { Watched } from "../watched";

/** The keys of all views, named after their folders in `src/views`. Each view adds its key to this type. */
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
  /** Increases whenever the view has to be created anew. */
  visit: number;
}

export const place = new Watched<Place>({ view: "overview", target: null, visit: 0 });

interface Page {
  /** The view is waiting for a long native task, so the user can't leave it yet. */
  busy?: boolean;
  /** Leaving the view would discard what the user has typed. */
  unsaved?: boolean;
}

const openPages = new Set<{ current: Page }>();

/** Tells `openView` whether the calling view can be left. */
export function useLeaveGuard(page: Page) {
  const state = useRef(page);
  state.current = page;
  useEffect(() => {
    openPages.add(state);
    return () => void openPages.delete(state);
  }, []);
}

/** Asks whether to discard unsaved changes. Returns true if the user agrees. */
export const askToDiscard = () =>
  ask({
    title: t("feature.unsavedTitle"),
    text: t("feature.unsavedBody"),
    yes: t("feature.discard"),
    no: t("feature.keepEditing"),
    danger: true,
  });

/**
 * Shows `view`. Stays in the open view if that is busy, or if the user wants to keep its unsaved changes. If
 * `anew` is true and `view` is already open, it is created again, which closes its dialogs.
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
      void tell({ title: t("feature.busyTitle"), text: t("feature.busyBody"), opensByItself: false });
      return "busy";
    }
    if (pages.some((page) => page.unsaved) && !(await askToDiscard())) return "kept";
  }
  place.set({ view, target, visit: leaves ? now.visit + 1 : now.visit });
  return "opened";
}

/**
 * Opens a view for a clicked notification or for the command line. Closes everything that covers the view.
 */
export async function openFromOutside(view: ViewKey, target: string | null = null) {
  closeMenus();
  closeQuestion();
  const outcome = await openView(view, target, { anew: true });
  if (outcome === "opened") closeDialogs();
  return outcome;
}

/** Which dialog of the main window is open, or null if none is. Any view can open these dialogs. */
export const appDialog = new OfUser<"about" | "support" | "redeem" | null>(null);

/** What to open for each of these window events, which any part of the page can send. */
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
