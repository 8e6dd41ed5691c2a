import { failureText } from "../account/reporter";
import { opener } from "../shell";
import { toast } from "../ui/toasts";

/** Selects a file in the desktop's file manager. A name without a folder means one of Korvel's own files. */
export const showFile = (path: string) =>
  void opener.revealFile(path).catch((error) => toast(failureText(error, "showFile"), "warn"));
