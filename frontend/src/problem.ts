import { t } from "./i18n";

/** A failure whose message is meant for the user. */
export class Problem extends Error {
  override name = "Problem";
  /** The page tells of it in one place: the views stay quiet. */
  readonly toldOnce: boolean = false;
}

/** What the user reads about a failure: texts of the native side as they are, a general sentence for surprises. */
export function textOf(error: unknown): string {
  if (error instanceof Problem) return error.message;
  return typeof error === "string" && error ? error : t("error.unexpected");
}
