import { X } from "lucide-react";
import { type FormEvent, type ReactNode, type KeyboardEvent, useId, useLayoutEffect, useRef } from "react";
import { t } from "../i18n";
import { IconButton } from "./Button";
import { Watched } from "../watched";
import { classes } from "./classes";

interface Props {
  title: string;
  /** Called by the cross and the Escape key. Leave it out if the dialog must be answered. */
  onClose?: () => void;
  /** Called on submit. Makes the dialog a form, whose primary button must be of type "submit". */
  onSubmit?: () => void;
  /** The row of buttons, the main one last. */
  actions?: ReactNode;
  wide?: boolean;
  /**
   * A click on a system notification closes all open dialogs except those with `stays`. Set it if such a
   * notification announces this dialog.
   */
  stays?: boolean;
  /**
   * When the dialog opens, screen readers read this text out. They skip lists, unless a list has the role
   * "none". In wide dialogs and dialogs with input fields, they only read the first paragraph.
   */
  children?: ReactNode;
}

/** The open dialogs, the uppermost last. Nothing outside of the uppermost one can be clicked. */
export const openDialogs = new Watched<readonly HTMLDialogElement[]>([]);

/** The functions that close the open dialogs, in the order in which the dialogs appeared. */
const closers = new Set<{ current: (() => void) | undefined }>();

/** Closes the dialogs that can be closed, to show the user something else. */
export const closeDialogs = () => [...closers].reverse().forEach(({ current: close }) => close?.());

const fields = "input:not([type=checkbox]), select, textarea, [role=radio]";
const first = "[data-first]:enabled, input:enabled, select:enabled, textarea:enabled";

/**
 * A dialog that covers the page while it is rendered. Its first field, or the element marked `data-first`,
 * gets the focus, even if it is added later.
 */
export function Dialog({ title, onClose, onSubmit, actions, wide, stays, children }: Props) {
  const dialog = useRef<HTMLDialogElement>(null);
  const text = useRef<HTMLDivElement>(null);
  const [titleId, textId] = [useId(), useId()];
  const begun = useRef(false);
  const closer = useRef(onClose);
  closer.current = stays ? undefined : onClose;
  // Close the dialog before React removes it: only then does the browser give the focus back to where it was.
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

  // Choose what screen readers read out at first. In forms, that is the first paragraph: fields announce
  // themselves.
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
  // Without this, the browser would close a dialog at the second Escape, even one that must be answered.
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
      {/* Without the role "none", a form would keep screen readers from reading out the dialog. */}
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
