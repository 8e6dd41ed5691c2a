import { focusManager, MutationCache, QueryCache, QueryClient } from "@tanstack/react-query";
import { failureText } from "./account/reporter";
import { watchAttention } from "./watched";

/** What the views have read, shared among them. Failures are reported here and shown by the views. */
export const queries = new QueryClient({
  queryCache: new QueryCache({
    // Not the whole key: it may hold a phone number, a folder or what somebody looked for.
    onError: (error, query) => void failureText(error, String(query.queryKey[0])),
  }),
  mutationCache: new MutationCache({
    onError: (error, _input, _result, mutation) =>
      void failureText(error, mutation.options.mutationKey?.join(".")),
  }),
  // The native side is there also without a network, and says itself what it can't reach.
  defaultOptions: {
    queries: {
      retry: false,
      refetchOnWindowFocus: false,
      networkMode: "always",
      refetchOnReconnect: true,
    },
    mutations: { retry: false, networkMode: "always" },
  },
});

// A window on a desktop is often visible for long before the user comes back to it.
focusManager.setEventListener((look) => watchAttention(() => look()));

/** After a payment everything may be different that has to do with money. */
export const refreshBilling = () =>
  Promise.all(
    [
      ...["account", "subscription-plans", "upgrade-preview", "boostPreview", "team"],
      ...["recharge-records", "redeem-records", "invoice-overview"],
    ].map((key) => queries.invalidateQueries({ queryKey: [key] })),
  );
