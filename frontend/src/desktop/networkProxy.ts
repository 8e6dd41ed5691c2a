import { queryOptions, useMutation, useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { report } from "../account/reporter";
import { routes } from "../account/routes/client";
import { t } from "../i18n";
import { call, on } from "../native";
import type { Mode } from "../native/contract";
import { queries } from "../queries";

const preference = queryOptions({
  queryKey: ["network-proxy"],
  queryFn: () => call("network_proxy_preference"),
  staleTime: Infinity,
});

/** Returns whether Korvel's requests go through the system's proxy, and the mutation that changes it. */
export function useNetworkProxy() {
  const query = useQuery(preference);
  useEffect(() => on("network-proxy-changed", (now) => queries.setQueryData(preference.queryKey, now)), []);
  const change = useMutation({
    mutationKey: ["network-proxy"],
    mutationFn: async (mode: Mode) => {
      await queries.cancelQueries(preference);
      return call("set_network_proxy_mode", { mode });
    },
    onSuccess: (now) => {
      queries.setQueryData(preference.queryKey, now);
      // Measure the network routes again: the fastest one may be different with or without the proxy.
      routes.measure().catch((error) => {
        report({ kind: "network", message: t("networkProxy.notMeasured"), detail: String(error) });
      });
    },
  });
  return { query, change, mode: query.data?.mode };
}
