import { X } from "lucide-react";
import { type FormEvent, type ReactNode, type KeyboardEvent, useId, useLayoutEffect, useRef } from "react";
import { t } from "../i18n";
import { IconButton } from "./Button";
import { Watched } from "../watched";
import { classes } from "./classes";

interface Props {
  title: string;
  /** The user wants out: by the cross or the Escape key. Leave it out where the dialog must be answered. */
  onClose?: () => void;
  /** Makes the dialog a form; its primary button then is of type "submit". */
  onSubmit?: () => void;
  /** The row of buttons, the main one last. */
  actions?: ReactNode;
  wide?: boolean;
  /** Holds what a notification has told of: the click on it leads here. */
  stays?: boolean;
  /** Read out when the dialog opens; of its lists only those with the role "none". */
  children?: ReactNode;
}

/** Those that lie over the page, the uppermost last. Nothing outside of it can be clicked. */
export const openDialogs = new Watched<readonly HTMLDialogElement[]>([]);

/** How each of them is closed, in the order in which they appeared. */
const closers = new Set<{ current: (() => void) | undefined }>();

/** For whoever shows the user something else now. */
export const closeDialogs = () => [...closers].reverse().forEach(({ current: close }) => close?.());

const fields = "input:not([type=checkbox]), select, textarea, [role=radio]";
const first = "[data-first]:enabled, input:enabled, select:enabled, textarea:enabled";

/**
 * Lies over the whole page for as long as it is rendered. The first field is ready for typing, or the
 * element marked `data-first`, also when it comes later.
 */
export function Dialog({ title, onClose, onSubmit, actions, wide, stays, children }: Props) {
  const dialog = useRef<HTMLDialogElement>(null);
  const text = useRef<HTMLDivElement>(null);
  const [titleId, textId] = [useId(), useId()];
  const begun = useRef(false);
  const closer = useRef(onClose);
  closer.current = stays ? undefined : onClose;
  // Closed before it leaves the page, the dialog gives the focus back to where it was.
  useLayoutEffect(() => {
    const element = dialog.current!;
    element.showModal();
    element.focus();
    begun.current = false;
    openDialogs.set([...openDialogs.get(), element]);
    closers.add(closer);
    return () => {
      closers.delete(closer);
      element.close();
      openDialogs.set(openDialogs.get().filter((other) => other !== element));
    };
  }, []);
  useLayoutEffect(() => {
    if (begun.current || document.activeElement !== dialog.current) return;
    const field = dialog.current!.querySelector<HTMLElement>(first);
    field?.focus();
    begun.current = field !== null;
  });

  // Read out at the start. Fields tell their names themselves: of a form only what stands before them.
  useLayoutEffect(() => {
    const all = text.current!;
    const begins = wide || all.querySelector(fields) !== null;
    all.id = begins ? "" : textId;
    if (begins && all.firstElementChild?.localName === "p") all.firstElementChild.id = textId;
  });

  const submit = (event: FormEvent) => {
    event.preventDefault();
    onSubmit?.();
  };
  // Without this a second Escape would close a dialog that has to stay.
  const holdEscape = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || event.nativeEvent.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    onClose?.();
  };
  const Body = onSubmit ? "form" : "div";
  return (
    <dialog
      ref={dialog}
      tabIndex={-1}
      aria-labelledby={titleId}
      aria-describedby={textId}
      onKeyDown={holdEscape}
      onCancel={(event) => {
        event.preventDefault();
        onClose?.();
      }}
      className={classes(
        "m-auto w-full animate-appear text-left outline-none max-w-[calc(100vw-2rem)] rounded-2xl border border-line bg-surface p-0 text-ink shadow-float",
        "backdrop:bg-black/35",
        wide ? "sm:w-160" : "sm:w-110",
      )}
    >
      {/* As a form of its own it would keep screen readers from reading out the dialog. */}
      <Body role="none" onSubmit={onSubmit && submit} className="flex max-h-[calc(100vh-4rem)] flex-col">
        <div className="flex items-start justify-between gap-4 px-6 pt-5">
          <h2 id={titleId} className="text-lg">
            {title}
          </h2>
          {onClose && (
            <IconButton
              label={t("common.close")}
              icon={<X size={16} aria-hidden />}
              className="-mt-1 -mr-2.5"
              onClick={onClose}
            />
          )}
        </div>
        <div ref={text} className="min-h-0 overflow-y-auto px-6 pt-2 pb-5 text-ink-soft">
          {children}
        </div>
        {actions && (
          <div className="flex flex-wrap justify-end gap-2 border-t border-line px-6 py-4">{actions}</div>
        )}
      </Body>
    </dialog>
  );
}
