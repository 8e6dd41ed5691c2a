import { failureText } from "../account/reporter";
import { opener } from "../shell";
import { toast } from "../ui/toasts";

/** Opens the folder of a file, with the file marked. A name without a folder is a file of Korvel's own. */
export const showFile = (path: string) =>
  void opener.revealFile(path).catch((error) => toast(failureText(error, "showFile"), "warn"));
