import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { Watched } from "../watched";
import { classes } from "./classes";
import { useDismissal } from "./dismissal";

interface MenuProps {
  /** Draws the button that opens the menu. The button must get these `props`. */
  trigger: (props: { onClick: () => void; "aria-expanded": boolean; "aria-haspopup": "menu" }) => ReactNode;
  /** Whether the menu opens above or below its button. */
  side: "above" | "below";
  children: ReactNode;
}

const closings = new Watched(0);
export const closeMenus = () => closings.set(closings.get() + 1);

const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };

/** A list of actions that opens at a button and closes with the next click or the Escape key. */
export function Menu({ trigger, side, children }: MenuProps) {
  const [open, setOpen] = useState(false);
  const root = useRef<HTMLDivElement>(null);
  useDismissal(root, open, () => {
    // The focused item disappears with the menu, so the button gets the focus.
    if (root.current!.contains(document.activeElement))
      root.current!.querySelector<HTMLElement>("[aria-haspopup]")!.focus();
    setOpen(false);
  });
  useEffect(() => closings.watch(() => setOpen(false)), []);
  /** Moves the focus with the arrow keys: from the button to the items, and from the last to the first. */
  const walk = (event: KeyboardEvent) => {
    const step = steps[event.key];
    if (!open || !step) return;
    event.preventDefault();
    const items = [...root.current!.querySelectorAll<HTMLElement>("[role^=menuitem]")];
    const now = items.indexOf(document.activeElement as HTMLElement);
    items.at(now < 0 && step < 0 ? -1 : (now + step) % items.length)!.focus();
  };
  return (
    <div ref={root} onKeyDown={walk} className="relative">
      {trigger({ onClick: () => setOpen(!open), "aria-expanded": open, "aria-haspopup": "menu" })}
      {open && (
        <div
          role="menu"
          onClick={() => setOpen(false)}
          className={classes(
            "absolute left-0 z-20 animate-appear min-w-56 max-w-80 rounded-xl border border-line bg-surface p-1.5 shadow-float",
            side === "above" ? "bottom-full mb-1.5" : "top-full mt-1.5",
          )}
        >
          {children}
        </div>
      )}
    </div>
  );
}

interface ItemProps {
  icon?: ReactNode;
  /** Whether this option is selected. Undefined if the item is an action, not an option. */
  checked?: boolean;
  onClick: () => void;
  children: ReactNode;
}

export function MenuItem({ icon, checked, onClick, children }: ItemProps) {
  return (
    <button
      type="button"
      role={checked === undefined ? "menuitem" : "menuitemradio"}
      aria-checked={checked}
      onClick={onClick}
      className="flex h-8.5 w-full items-center gap-2.5 rounded-lg px-2.5 text-left hover:bg-sunken"
    >
      <span className="text-ink-faint">{icon}</span>
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {checked && <span aria-hidden className="size-1.5 rounded-full bg-accent" />}
    </button>
  );
}

export function MenuLabel({ children }: { children: ReactNode }) {
  return <div className="truncate px-2.5 pt-1.5 pb-1 text-xs text-ink-faint">{children}</div>;
}

export const MenuLine = () => <hr className="mx-2.5 my-1.5 border-line" />;
