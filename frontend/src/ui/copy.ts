import { t } from "../i18n";
import { toast } from "./toasts";

/** Puts a text onto the clipboard, and says whether it is there. */
export const copyText = (text: string, done = t("common.copied"), failed = t("common.copyFailed")) =>
  navigator.clipboard.writeText(text).then(
    () => toast(done, "accent"),
    () => toast(failed, "warn"),
  );
