import { knownText, t } from "../../i18n";
import { textOf } from "../../problem";

/** Returns the code and the text that a phone gets if a branch couldn't be read or changed. */
export function gitProblem(error: unknown): [code: string, text: string] {
  const code = textOf(error);
  const text = knownText(`zelvo.git.${code}`);
  return text ? [code, text] : ["git_operation_failed", t("zelvo.git.git_operation_failed")];
}
