import { t } from "../i18n";
import { report } from "./reporter";

/** A failure whose message is meant for the user. */
export class Problem extends Error {
  override name = "Problem";
}

/**
 * What the user reads about a failure. Failures of the native side are texts and are shown as they are;
 * what nobody foresaw is reported and gets a general sentence. `path` says where it happened.
 */
export function failureText(error: unknown, path?: string): string {
  if (error instanceof Problem) return error.message;
  if (typeof error === "string" && error) {
    report({ kind: "runtime", message: error, path });
    return error;
  }
  const known = error instanceof Error ? error : new Error(String(error));
  report({ kind: "runtime", message: known.message, detail: known.stack, path });
  return t("error.unexpected");
}
