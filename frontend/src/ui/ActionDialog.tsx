import { type ReactNode, useState } from "react";
import { t } from "../i18n";
import { textOf } from "../problem";
import { Button } from "./Button";
import { Dialog } from "./Dialog";
import { Notice } from "./Notice";

interface Props {
  title: string;
  /** Names what will happen: "删除", never "确定". */
  action: string;
  /** Stands on the button while it runs. */
  running?: string;
  /** While it runs the dialog stays; what it throws is shown in the dialog. */
  onAction: () => unknown;
  /** Null where there is nothing to decide. */
  cancel?: string | null;
  onCancel: () => void;
  /** For what can't be undone. */
  danger?: boolean;
  /** It comes by itself: a key that was meant for the page must not answer it. */
  unasked?: boolean;
  /** The action changes nothing, so the dialog can be left while it runs. */
  harmless?: boolean;
  /** The fields don't allow the action yet. */
  disabled?: boolean;
  failureText?: (error: unknown) => string;
  children?: ReactNode;
}

/** One action with what has to be known or filled in before it. Closing it afterwards is the action's work. */
export function ActionDialog({ title, danger, unasked, failureText = textOf, children, ...props }: Props) {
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
            <Button data-first={(danger && !unasked) || undefined} disabled={stays} onClick={props.onCancel}>
              {props.cancel ?? t("common.cancel")}
            </Button>
          )}
          <Button
            data-first={(!danger && !unasked) || undefined}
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
