import { useQuery } from "@tanstack/react-query";
import { call } from "../native";

/** The requests and tokens of each day, as the proxy on this computer has counted them. */
export const useRollups = () =>
  useQuery({
    queryKey: ["proxy-usage-rollups"],
    queryFn: () => call("read_proxy_usage_rollups"),
    staleTime: 30_000,
    refetchInterval: 60_000,
    refetchOnWindowFocus: true,
  });
