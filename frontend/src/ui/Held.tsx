import { type ReactNode, useLayoutEffect, useRef } from "react";
import { t } from "../i18n";
import { membersOf, parseJson } from "../json";
import { classes } from "./classes";

interface Props {
  /** Under this name the height is remembered. */
  name: string;
  /** What stands there for want of an answer: its height says nothing about the next time. */
  makeshift?: boolean;
  /** There is something to show, which is not yet what will stand there. */
  reading?: boolean;
  /** Drawn in place of lines while there is nothing to show. */
  outline?: ReactNode;
  children: ReactNode | undefined;
}

/**
 * Keeps the place of what is still being read, as high as it was the last time: nothing below has to jump.
 * Where nobody knows the height yet, an outline fills the view, and what follows appears afterwards.
 */
export function Held({ name, makeshift, reading: goesOn, outline, children }: Props) {
  const place = useRef<HTMLDivElement>(null);
  const nothing = children === undefined;
  const reading = goesOn || nothing;
  const height = reading || makeshift ? heights()[name] : undefined;
  const unknown = nothing && height === undefined;
  useLayoutEffect(() => (unknown ? holdBack(place.current!) : undefined), [unknown]);
  useLayoutEffect(() => {
    if (reading || makeshift) return;
    const element = place.current!;
    const observer = new ResizeObserver(() => remember(name, element.offsetHeight));
    observer.observe(element);
    return () => observer.disconnect();
  }, [name, reading, makeshift]);
  return (
    <div
      ref={place}
      className="flex flex-1 flex-col"
      style={{ minHeight: height, ...(nothing && { maxHeight: height ?? 150, overflow: "clip" }) }}
    >
      {nothing ? (outline ?? <Lines count={Math.ceil((height ?? 600) / 50)} />) : children}
    </div>
  );
}

const widths = ["w-1/3", "w-4/5", "w-3/5", "w-2/3"];

const Lines = ({ count }: { count: number }) => (
  <div
    role="status"
    aria-label={t("common.loading")}
    className="flex flex-1 animate-late flex-col justify-around gap-4"
  >
    {Array.from({ length: count }, (_, line) => (
      <div
        key={line}
        className={classes("h-4 animate-pulse rounded-md bg-sunken", widths[line % widths.length])}
      />
    ))}
  </div>
);

const key = "korvel.heights";

/** As they were in a window of this width: in another one the texts break elsewhere. */
function heights() {
  const { width, ...known } = membersOf(parseJson(localStorage.getItem(key) ?? ""));
  return width === innerWidth ? (known as Record<string, number>) : {};
}

const remember = (name: string, height: number) =>
  localStorage.setItem(key, JSON.stringify({ ...heights(), [name]: height, width: innerWidth }));

const unknownPlaces = new Set<HTMLElement>();
const longestWaitMs = 5_000;

/** Leaves the view to the place, until the returned function is called or the user has waited long enough. */
function holdBack(place: HTMLElement) {
  unknownPlaces.add(place);
  markWaiting();
  const letGo = () => {
    clearTimeout(timer);
    if (unknownPlaces.delete(place)) markWaiting();
  };
  const timer = setTimeout(letGo, longestWaitMs);
  return letGo;
}

/** The style sheet makes what is marked high, and hides its later siblings. */
function markWaiting() {
  document.querySelectorAll("[data-waits]").forEach((element) => element.removeAttribute("data-waits"));
  for (const place of unknownPlaces)
    for (let it: Element | null = place; it && !it.matches("main, dialog"); it = it.parentElement)
      it.setAttribute("data-waits", "");
}
