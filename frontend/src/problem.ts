import { t } from "./i18n";

/** An error whose message is meant for the user. */
export class Problem extends Error {
  override name = "Problem";
  /** The page reports this error in one central place, so the views don't show it. */
  readonly shownCentrally: boolean = false;
}

/**
 * Returns the text that the user reads about an error: the message of a `Problem`, the native side's text, or
 * a general text for unexpected errors.
 */
export function textOf(error: unknown): string {
  if (error instanceof Problem) return error.message;
  return typeof error === "string" && error ? error : t("error.unexpected");
}
