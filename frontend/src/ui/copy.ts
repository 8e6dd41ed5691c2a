import { t } from "../i18n";
import { toast } from "./toasts";

/** Copies a text to the clipboard, and tells the user whether that worked. */
export const copyText = (text: string, done = t("common.copied"), failed = t("common.copyFailed")) =>
  navigator.clipboard.writeText(text).then(
    () => toast(done, "accent"),
    () => toast(failed, "warn"),
  );
