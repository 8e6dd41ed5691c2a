import type { Ref } from "react";
import { t } from "../i18n";
import { Button } from "../ui/Button";
import { TextField } from "../ui/fields";

interface Props {
  code: string;
  onChange: (typed: string) => void;
  problem: string | null;
  /** How long the user has to wait before another code can be sent. */
  secondsLeft: number;
  canSend: boolean;
  sending: boolean;
  onSend: () => void;
  /** Whether the Enter key requests a code, like a click on the button. */
  onEnter?: boolean;
  ref?: Ref<HTMLInputElement>;
}

/** The field for the code from the text message, with the button that requests the message. */
export const CodeField = ({ code, onChange, problem, ref, onEnter, ...now }: Props) => (
  <TextField
    ref={ref}
    label={t("login.code")}
    inputMode="numeric"
    autoComplete="one-time-code"
    placeholder={t("login.codePlaceholder")}
    value={code}
    onChange={onChange}
    problem={problem}
    trailing={
      <Button
        type={onEnter ? "submit" : "button"}
        className="h-9 min-w-30 tabular-nums"
        busy={now.sending}
        disabled={now.secondsLeft > 0 || !now.canSend}
        onClick={now.onSend}
      >
        {now.secondsLeft ? `${now.secondsLeft}s` : t("login.sendCode")}
      </Button>
    }
  />
);
