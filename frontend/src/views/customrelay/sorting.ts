import { type KeyboardEvent, type PointerEvent, useRef, useState } from "react";

// While the user moves a row, only its CSS `order` changes. If its element were moved within the page, it
// would lose the pointer and the focus, and the user couldn't go on moving it.

const clickUntil = 6;

interface Moving {
  id: string;
  order: string[];
  by: "pointer" | "keyboard";
}

/**
 * Lets the user sort the rows of a flex column. A row can be dragged by its handle. With the keyboard, the
 * space key picks it up and puts it down, and the arrow keys move it. `onSorted` gets the new order.
 */
export function useSorting(ids: string[], onSorted: (ids: string[]) => void) {
  const [moving, setMoving] = useState<Moving | null>(null);
  const rows = useRef(new Map<string, HTMLElement>());
  const pressed = useRef<{ id: string; y: number } | null>(null);
  const order = moving?.order ?? ids;

  const moveTo = (current: Moving, index: number) => {
    const others = current.order.filter((id) => id !== current.id);
    setMoving({
      ...current,
      order: others.toSpliced(Math.max(0, Math.min(index, others.length)), 0, current.id),
    });
  };
  const drop = () => {
    if (moving && moving.order.join() !== ids.join()) onSorted(moving.order);
    setMoving(null);
  };

  const handle = (id: string) => ({
    onPointerDown: (event: PointerEvent<HTMLElement>) => {
      if (event.button !== 0 || moving) return;
      pressed.current = { id, y: event.clientY };
      event.currentTarget.setPointerCapture?.(event.pointerId);
    },
    onPointerMove: ({ clientY }: PointerEvent) => {
      if (!pressed.current) return;
      if (!moving && Math.abs(clientY - pressed.current.y) < clickUntil) return;
      const current = moving ?? { id, order: ids, by: "pointer" as const };
      // The dragged row goes below every other row whose middle is above the pointer.
      const above = current.order.filter((other) => {
        const box = rows.current.get(other)?.getBoundingClientRect();
        return other !== id && box && box.top + box.height / 2 < clientY;
      });
      moveTo(current, above.length);
    },
    onPointerUp: () => {
      pressed.current = null;
      if (moving?.by === "pointer") drop();
    },
    onPointerCancel: () => {
      pressed.current = null;
      setMoving(null);
    },
    onKeyDown: (event: KeyboardEvent<HTMLElement>) => {
      const held = moving?.by === "keyboard" ? moving : null;
      const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
      if (event.key === " ") {
        if (held) {
          drop();
          const { currentTarget } = event;
          requestAnimationFrame(() => currentTarget.focus());
        } else setMoving({ id, order: ids, by: "keyboard" });
      } else if (held && step) moveTo(held, held.order.indexOf(id) + step);
      else if (held && event.key === "Escape") setMoving(null);
      else return;
      event.preventDefault();
    },
    onBlur: () => {
      if (moving?.by === "keyboard") setMoving(null);
    },
  });
  const row = (id: string) => ({
    ref: (element: HTMLElement | null) => {
      if (element) rows.current.set(id, element);
      else rows.current.delete(id);
    },
    style: { order: order.indexOf(id) },
  });
  return { movingId: moving?.id ?? null, handle, row };
}
