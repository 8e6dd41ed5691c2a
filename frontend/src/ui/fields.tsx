import { ChevronDown } from "lucide-react";
import {
  type InputHTMLAttributes,
  type ReactNode,
  type Ref,
  type TextareaHTMLAttributes,
  useId,
} from "react";
import { useInactive } from "./Button";
import { classes } from "./classes";

const box =
  "h-9 w-full rounded-lg border bg-surface px-3 text-ink transition-colors placeholder:text-ink-faint " +
  "focus:border-accent focus:outline-2 focus:outline-offset-0 focus:outline-accent/25 disabled:opacity-60";

// Moves an error text into the gap between two fields of a form (`gap-5`), so that nothing below jumps when
// the error appears.
const inGap = "-mb-5";

interface FieldProps {
  label: string;
  /** What is wrong with the value. Shown instead of the hint. */
  problem?: string | null;
  hint?: ReactNode;
  /** Only screen readers get the label. */
  bare?: boolean;
  className?: string;
}

/** The frame of every field: its label above, its problem or hint below. */
const Field = ({
  id,
  children,
  label,
  problem,
  hint,
  bare,
  className,
}: FieldProps & { id: string; children: ReactNode }) => (
  <div className={className}>
    <label htmlFor={id} className={bare ? "sr-only" : "mb-1.5 block text-sm font-medium"}>
      {label}
    </label>
    {children}
    {(problem || hint) && (
      <div
        id={`${id}-note`}
        role={problem ? "alert" : undefined}
        className={classes("text-sm", hint ? "mt-1.5" : inGap, problem ? "text-danger" : "text-ink-faint")}
      >
        {problem || hint}
      </div>
    )}
  </div>
);

interface TextFieldProps
  extends FieldProps, Omit<InputHTMLAttributes<HTMLInputElement>, "onChange" | "value"> {
  value: string;
  onChange: (value: string) => void;
  /** Shown to the right of the field, in the same line: a button or a unit. */
  trailing?: ReactNode;
  ref?: Ref<HTMLInputElement>;
}

export function TextField({
  label,
  problem,
  hint,
  value,
  onChange,
  trailing,
  bare,
  className,
  ...rest
}: TextFieldProps) {
  const id = useId();
  return (
    <Field id={id} label={label} problem={problem} hint={hint} bare={bare} className={className}>
      <div className="flex gap-2">
        <input
          {...rest}
          id={id}
          value={value}
          onChange={(event) => onChange(event.target.value)}
          aria-invalid={problem ? true : undefined}
          aria-describedby={problem || hint ? `${id}-note` : undefined}
          className={classes(box, problem ? "border-danger" : "border-control")}
        />
        {trailing}
      </div>
    </Field>
  );
}

/** A field for searching a list. */
export const SearchField = (props: Pick<TextFieldProps, "label" | "value" | "onChange" | "className">) => (
  <TextField bare type="search" placeholder={props.label} {...props} />
);

interface TextAreaProps
  extends FieldProps, Omit<TextareaHTMLAttributes<HTMLTextAreaElement>, "onChange" | "value"> {
  value: string;
  onChange: (value: string) => void;
}

/** A field for several lines of text. */
export function TextArea({ label, problem, hint, value, onChange, bare, className, ...rest }: TextAreaProps) {
  const id = useId();
  return (
    <Field id={id} label={label} problem={problem} hint={hint} bare={bare} className={className}>
      <textarea
        {...rest}
        id={id}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        aria-invalid={problem ? true : undefined}
        aria-describedby={problem || hint ? `${id}-note` : undefined}
        className={classes(box, "h-auto resize-none py-2", problem ? "border-danger" : "border-control")}
      />
    </Field>
  );
}

interface SelectProps<Value extends string> extends FieldProps {
  value: Value;
  options: { value: Value; label: string }[];
  onChange: (value: Value) => void;
  disabled?: boolean;
}

export function Select<Value extends string>(props: SelectProps<Value>) {
  const id = useId();
  return (
    <Field {...props} id={id}>
      <div className="relative">
        <select
          id={id}
          value={props.value}
          disabled={props.disabled}
          onChange={(event) => props.onChange(event.target.value as Value)}
          className={classes(box, "appearance-none pr-8", props.problem ? "border-danger" : "border-control")}
        >
          {props.options.map((option) => (
            <option key={option.value} value={option.value}>
              {option.label}
            </option>
          ))}
        </select>
        <ChevronDown
          size={16}
          aria-hidden
          className="pointer-events-none absolute top-2.5 right-2.5 text-ink-faint"
        />
      </div>
    </Field>
  );
}

/** A checkbox. Place it inside its `<label>`. */
export const Checkbox = (props: Omit<InputHTMLAttributes<HTMLInputElement>, "type" | "className">) => (
  <input {...props} type="checkbox" className="size-4 shrink-0 accent-accent" />
);

interface SwitchProps {
  label: string;
  /** A line of fainter text below the label. */
  hint?: ReactNode;
  on: boolean;
  onChange: (on: boolean) => void;
  disabled?: boolean;
  /** Only screen readers get the label. */
  bare?: boolean;
}

export function Switch({ label, hint, on, onChange, disabled, bare }: SwitchProps) {
  const id = useId();
  const inactive = useInactive(disabled, () => onChange(!on));
  const control = (
    <button
      type="button"
      role="switch"
      id={id}
      aria-checked={on}
      aria-label={bare ? label : undefined}
      {...inactive}
      className={classes(
        "relative h-5.5 w-9.5 shrink-0 rounded-full transition-colors disabled:opacity-50 aria-disabled:opacity-50",
        on ? "bg-accent" : "bg-control",
      )}
    >
      <span
        className={classes(
          "absolute top-0.5 left-0.5 size-4.5 rounded-full shadow-card transition-transform",
          on ? "translate-x-4 bg-on-accent" : "bg-surface",
        )}
      />
    </button>
  );
  if (bare) return control;
  return (
    <div className="flex items-center justify-between gap-4 py-2">
      <label htmlFor={id} className="min-w-0">
        {label}
        {hint && <span className="block text-sm text-ink-faint">{hint}</span>}
      </label>
      {control}
    </div>
  );
}
