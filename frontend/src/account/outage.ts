import { Watched } from "../watched";

/** Whether the account service can't be reached. Any answer, whoever asked, ends the outage for all. */
export const outage = new Watched(false);

let answers = 0;

/** How many answers have come so far. */
export const answerCount = () => answers;

export function noteAnswer(answered: boolean) {
  if (answered) answers++;
  if (outage.get() === answered) outage.set(!answered);
}
