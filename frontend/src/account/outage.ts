import { Watched } from "../watched";

/** Whether the account service can't be reached. Any answer, whoever asked, ends the outage for all. */
export const outage = new Watched(false);

export function noteAnswer(answered: boolean) {
  if (outage.get() === answered) outage.set(!answered);
}
