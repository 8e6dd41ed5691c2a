import { type ReactNode, useEffect, useRef, useState } from "react";

interface Props {
  /** The approximate height of an item in pixels. Used for items that haven't been drawn and measured yet. */
  itemHeight: number;
  /** Arranges the items, for example in columns. */
  className?: string;
  /** The items. Each must be an `<li>`. */
  children: ReactNode[];
}

/** The number of items that are drawn together. 36 items fill whole rows of two, three or four columns. */
const perPart = 36;
const nearby = "1000px";

/** A list of any length. Only the items near the visible part of the page are drawn. */
export function LongList({ itemHeight, className, children }: Props) {
  const parts = Array.from({ length: Math.ceil(children.length / perPart) }, (_, part) =>
    children.slice(part * perPart, (part + 1) * perPart),
  );
  return (
    <div>
      {parts.map((items, part) => (
        <Part
          key={part}
          first={part === 0}
          whole={parts.length === 1}
          itemHeight={itemHeight}
          className={className}
        >
          {items}
        </Part>
      ))}
    </div>
  );
}

function Part({ first, whole, className, children, ...props }: Props & { first: boolean; whole: boolean }) {
  const list = useRef<HTMLUListElement>(null);
  const [near, setNear] = useState(first);
  const [itemHeight, setItemHeight] = useState(props.itemHeight);
  const drawn = near || whole;
  const latest = useRef({ drawn, count: 0 });
  latest.current = { drawn, count: children.length };

  useEffect(() => {
    if (whole) return;
    const element = list.current!;
    const look = ([entry]: IntersectionObserverEntry[]) => {
      const { drawn, count } = latest.current;
      if (drawn) setItemHeight(element.offsetHeight / count);
      // Don't remove the items if one of them has the focus, which would be lost.
      setNear(entry!.isIntersecting || element.contains(document.activeElement));
    };
    // The page scrolls inside `main`, so the observer must watch that element instead of the window.
    const observer = new IntersectionObserver(look, { root: element.closest("main"), rootMargin: nearby });
    observer.observe(element);
    return () => observer.disconnect();
  }, [whole]);

  return (
    <ul ref={list} className={className} style={drawn ? undefined : { height: itemHeight * children.length }}>
      {drawn && children}
    </ul>
  );
}
