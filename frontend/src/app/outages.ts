import { RelayOfflineError } from "../account/client";
import { outage } from "../account/outage";
import { routes } from "../account/routes/client";
import { queries } from "../queries";

const everyMs = 10_000;

export async function lookForService() {
  await routes.measure();
  // Without a list of routes, as after a start in the outage, there is only the one in use.
  if (outage.get()) await routes.probe();
}

/** Looks for the account service while it can't be reached. What failed meanwhile is read when it answers again. */
export function endOutages(): () => void {
  let timer: ReturnType<typeof setInterval> | undefined;
  const follow = () => {
    clearInterval(timer);
    // What fails now is tried again soon.
    if (outage.get()) timer = setInterval(() => void lookForService().catch(() => {}), everyMs);
    else
      void queries.refetchQueries({
        type: "active",
        predicate: ({ state }) => state.error instanceof RelayOfflineError,
      });
  };
  follow();
  const unwatch = outage.watch(follow);
  return () => {
    clearInterval(timer);
    unwatch();
  };
}
