import { Watched } from "../watched";

/** True while the account service can't be reached. Any answer from it ends the outage for all views. */
export const outage = new Watched(false);

let answers = 0;

/** Returns how many requests the account service has answered so far. */
export const answerCount = () => answers;

export function noteAnswer(answered: boolean) {
  if (answered) answers++;
  if (outage.get() === answered) outage.set(!answered);
}
