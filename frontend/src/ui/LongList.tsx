import { type ReactNode, useEffect, useRef, useState } from "react";

interface Props {
  /** About how high an item is, in pixels, as long as none was drawn. */
  itemHeight: number;
  /** Arranges the items. */
  className?: string;
  /** Each a `<li>`. */
  children: ReactNode[];
}

/** Fills whole rows of two, three or four columns. */
const perPart = 36;
const nearby = "1000px";

/** However long the list is, only the items near the visible ones are there. */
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
      // The keyboard keeps its place.
      setNear(entry!.isIntersecting || element.contains(document.activeElement));
    };
    // The window itself doesn't scroll.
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
