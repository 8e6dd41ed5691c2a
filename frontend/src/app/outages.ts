import { RelayOfflineError } from "../account/client";
import { outage } from "../account/outage";
import { routes } from "../account/routes/client";
import { queries } from "../queries";

const everyMs = 10_000;

export async function lookForService() {
  await routes.measure();
  // `measure` does nothing until the list of network routes is loaded. So test at least the route in use.
  if (outage.get()) await routes.probe();
}

/** Tests the account service regularly during an outage. Once it answers, repeats the queries that failed. */
export function endOutages(): () => void {
  let timer: ReturnType<typeof setInterval> | undefined;
  const follow = () => {
    clearInterval(timer);
    // Ignore failures: the next run tries again.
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
