import { type ReactNode, useState } from "react";
import { t } from "../i18n";
import { textOf } from "../problem";
import { Button } from "./Button";
import { Dialog } from "./Dialog";
import { Notice } from "./Notice";

interface Props {
  title: string;
  /** The text of the action's button. It names what will happen: "删除" (delete), never just "确定" (OK). */
  action: string;
  /** The text of the button while the action runs. */
  running?: string;
  /** Runs the action. The dialog stays open meanwhile, and shows what the action throws. */
  onAction: () => unknown;
  /** The text of the button that closes the dialog. Null leaves it out, if there is nothing to decide. */
  cancel?: string | null;
  onCancel: () => void;
  /** The action can't be undone. */
  danger?: boolean;
  /**
   * The dialog opens without a click of the user. No button gets the focus then, because a user who is typing
   * in the page could press a focused button by accident.
   */
  opensByItself?: boolean;
  /** The action changes nothing, so the user may close the dialog while it runs. */
  harmless?: boolean;
  /** The action isn't possible yet, for example because a field is empty. */
  disabled?: boolean;
  failureText?: (error: unknown) => string;
  children?: ReactNode;
}

/**
 * A dialog with a button that runs `onAction`. The children are the text and the fields above the button.
 * After success, `onAction` itself has to close the dialog.
 */
export function ActionDialog({
  title,
  danger,
  opensByItself,
  failureText = textOf,
  children,
  ...props
}: Props) {
  const [busy, setBusy] = useState(false);
  const [stays, setStays] = useState(false);
  const [failure, setFailure] = useState<string>();
  const run = async () => {
    if (props.disabled) return;
    setBusy(true);
    setStays(!props.harmless);
    setFailure(undefined);
    try {
      await props.onAction();
    } catch (error) {
      setFailure(failureText(error));
    } finally {
      setBusy(false);
      setStays(false);
    }
  };
  return (
    <Dialog
      title={title}
      onClose={stays ? undefined : props.onCancel}
      onSubmit={run}
      actions={
        <>
          {props.cancel !== null && (
            <Button
              data-first={(danger && !opensByItself) || undefined}
              disabled={stays}
              onClick={props.onCancel}
            >
              {props.cancel ?? t("common.cancel")}
            </Button>
          )}
          <Button
            data-first={(!danger && !opensByItself) || undefined}
            type="submit"
            look={danger ? "danger" : "primary"}
            busy={busy}
            disabled={props.disabled}
          >
            {(busy && props.running) || props.action}
          </Button>
        </>
      }
    >
      {children}
      {failure && (
        <Notice tone="danger" className="mt-4">
          {failure}
        </Notice>
      )}
    </Dialog>
  );
}
