import { focusManager, MutationCache, QueryCache, QueryClient } from "@tanstack/react-query";
import { failureText } from "./account/reporter";
import { watchAttention } from "./watched";

/**
 * The cache of what the views have read. It reports unexpected failures to Korvel's service. The views show
 * the failures to the user.
 */
export const queries = new QueryClient({
  queryCache: new QueryCache({
    // Report only the key's first part. The others may hold a phone number, a folder or search words.
    onError: (error, query) => void failureText(error, String(query.queryKey[0])),
  }),
  mutationCache: new MutationCache({
    onError: (error, _input, _result, mutation) =>
      void failureText(error, mutation.options.mutationKey?.join(".")),
  }),
  // Run queries without a network too: they go to the native side, which reports what it can't reach.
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

// Queries with `refetchOnWindowFocus` also refetch when a visible window gets the focus, not only when a
// hidden one appears. On a desktop, a window is often visible long before the user comes back to it.
focusManager.setEventListener((look) => watchAttention(() => look()));

/** Reads everything again that a payment may have changed. */
export const refreshBilling = () =>
  Promise.all(
    [
      ...["account", "subscription-plans", "upgrade-preview", "boostPreview", "team"],
      ...["recharge-records", "redeem-records", "invoice-overview"],
    ].map((key) => queries.invalidateQueries({ queryKey: [key] })),
  );
