import { QueryClient } from "@tanstack/react-query";

/** What the views have read, shared among them. */
export const queries = new QueryClient({
  defaultOptions: { queries: { retry: false, refetchOnWindowFocus: false }, mutations: { retry: false } },
});
