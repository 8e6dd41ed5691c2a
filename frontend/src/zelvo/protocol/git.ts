import { knownText, t } from "../../i18n";
import { textOf } from "../../problem";

/** What the phone says about a branch that could not be read or changed. */
export function gitProblem(error: unknown): [code: string, text: string] {
  const code = textOf(error);
  const text = knownText(`zelvo.git.${code}`);
  return text ? [code, text] : ["git_operation_failed", t("zelvo.git.git_operation_failed")];
}
