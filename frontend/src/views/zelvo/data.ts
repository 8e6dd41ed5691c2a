import { queryOptions, useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { request } from "../../account/client";
import { call } from "../../native";
import { storedEnabled, korvelService } from "../../service/control";
import { session } from "../../session/session";
import { useWatched } from "../../watched";
import { activity } from "../../zelvo/log";
import { allowedProjects, loadProjects } from "../../zelvo/projects";
import { standby } from "../../zelvo/standby";
import type { Pairing, Situation } from "./rules";

const lookMs = 3_000;
export const bindingLookMs = 2_500;

export const userId = () => session.get().current!.user.id;

export const pairingsQuery = queryOptions({
  queryKey: ["zelvo-pairings"],
  queryFn: () => request<Pairing[]>("GET", "/api/remote/pairings"),
});

const linkQuery = queryOptions({ queryKey: ["zelvo-link"], queryFn: () => call("p2p_status") });

export const codexProjectsQuery = queryOptions({
  queryKey: ["codex-projects"],
  queryFn: () => call("list_codex_projects"),
});

/** Returns everything that decides whether phones can reach this computer, and keeps it up to date. */
export function useSituation(): Situation {
  const state = useWatched(standby.state);
  const { phase } = useWatched(korvelService.state);
  const projects = useWatched(allowedProjects);
  const newest = useWatched(activity).at(-1);
  const pairings = useQuery(pairingsQuery);
  const running = state.status === "running";
  const link = useQuery({ ...linkQuery, refetchInterval: running && lookMs });

  // Read the list of phones again when a phone was given access or has connected.
  const event = newest?.kind === "approve" || newest?.kind === "connect" ? newest.id : null;
  const { refetch } = pairings;
  useEffect(() => void refetch(), [refetch, running, event]);
  const { refetch: lookAtLink } = link;
  useEffect(() => void lookAtLink(), [lookAtLink, state.status]);
  useEffect(() => void standby.checkReadiness(), [phase]);
  // Ignore failures: `allowedProjects` then keeps the folders that were read before.
  useEffect(() => void loadProjects(userId()).catch(() => {}), []);

  const service = phase === "active" ? "on" : phase === "starting" && storedEnabled() ? "changing" : "off";
  return {
    ...state,
    service,
    projects,
    link: link.isError ? null : (link.data ?? null),
    phone: pairings.data && (pairings.data[0] ?? null),
  };
}
