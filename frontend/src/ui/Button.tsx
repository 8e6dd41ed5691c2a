import { type ButtonHTMLAttributes, type MouseEvent, type ReactNode, useRef } from "react";
import { classes } from "./classes";
import { Spinner } from "./Spinner";

const looks = {
  primary: "bg-accent text-on-accent hover:bg-accent-strong",
  plain: "border border-line-strong bg-surface text-ink hover:bg-sunken",
  quiet: "text-ink-soft hover:bg-sunken hover:text-ink",
  danger: "bg-danger text-surface hover:bg-danger-strong",
};

/**
 * Returns the properties of a button that may be inactive. A disabled button would lose the focus, and the
 * next Tab key would start at the top of the page. So a focused button only ignores clicks.
 */
export function useInactive(
  inactive: boolean | undefined,
  onClick?: (event: MouseEvent<HTMLButtonElement>) => void,
) {
  const ref = useRef<HTMLButtonElement>(null);
  const keeps = Boolean(inactive) && ref.current === document.activeElement;
  return {
    ref,
    disabled: inactive && !keeps,
    "aria-disabled": keeps || undefined,
    onClick: inactive ? (event: MouseEvent) => event.preventDefault() : onClick,
  };
}

const inactiveLook =
  "disabled:pointer-events-none disabled:opacity-50 aria-disabled:pointer-events-none aria-disabled:opacity-50";

interface Props extends ButtonHTMLAttributes<HTMLButtonElement> {
  look?: keyof typeof looks;
  icon?: ReactNode;
  /** The button's action is running. Shows a spinner and ignores clicks. */
  busy?: boolean;
}

export function Button({ look = "plain", icon, busy, className, children, ...rest }: Props) {
  const inactive = useInactive(rest.disabled || busy, rest.onClick);
  return (
    <button
      type="button"
      aria-busy={busy || undefined}
      className={classes(
        "inline-flex h-8 shrink-0 items-center justify-center gap-1.5 rounded-lg px-3 font-medium whitespace-nowrap transition-colors",
        inactiveLook,
        looks[look],
        className,
      )}
      {...rest}
      {...inactive}
    >
      {busy ? <Spinner /> : icon}
      {children}
    </button>
  );
}

interface IconProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  /** What the button does. Screen readers read it, and it is shown as a tooltip. */
  label: string;
  icon: ReactNode;
}

export function IconButton({ label, icon, className, ...rest }: IconProps) {
  const inactive = useInactive(rest.disabled, rest.onClick);
  return (
    <button
      type="button"
      title={label}
      className={classes(
        "grid size-8 shrink-0 place-items-center rounded-lg text-ink-faint transition-colors hover:bg-sunken hover:text-ink",
        inactiveLook,
        className,
      )}
      {...rest}
      {...inactive}
    >
      {icon}
    </button>
  );
}

/** A button that looks like a link, for use within a text. */
export const TextButton = ({ className, ...rest }: ButtonHTMLAttributes<HTMLButtonElement>) => (
  <button
    type="button"
    className={classes("rounded text-accent underline-offset-2 hover:underline", className)}
    {...rest}
  />
);
