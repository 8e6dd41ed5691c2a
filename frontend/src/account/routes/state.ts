import type { RouteState } from "../../native/contract";
import { Watched } from "../../watched";
import * as rules from "./rules";

export interface Measurement {
  /** Null when the route did not answer; `failure` then says why. */
  ms: number | null;
  failure?: string;
  from: "probe" | "heartbeat";
  atMs: number;
}

interface View {
  development: boolean;
  /** Null until the native side has sent it. */
  state: RouteState | null;
  /** The last measurement of each route, by the route's origin. */
  measurements: Record<string, Measurement>;
}

export const routeView = new Watched<View>({ development: false, state: null, measurements: {} });

/** Returns scheme, host and port of the network route in use. */
export function originInUse(): string {
  const { state, development } = routeView.get();
  return state?.origin ?? rules.originOf(rules.builtInCatalog(development).routes[0]!);
}
