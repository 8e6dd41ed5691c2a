import { MutationCache, QueryCache, QueryClient } from "@tanstack/react-query";
import { failureText } from "../account/reporter";

/** What the views have read, shared among them. Failures are reported here and shown by the views. */
export const queries = new QueryClient({
  queryCache: new QueryCache({
    onError: (error, query) => void failureText(error, query.queryKey.join(".")),
  }),
  mutationCache: new MutationCache({
    onError: (error, _input, _result, mutation) =>
      void failureText(error, mutation.options.mutationKey?.join(".")),
  }),
  defaultOptions: { queries: { retry: false, refetchOnWindowFocus: false }, mutations: { retry: false } },
});
