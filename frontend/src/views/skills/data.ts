import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { call } from "../../native";
import type { SkillHubCatalogItem as Skill } from "../../native/contract";
import { queries } from "../../queries";
import { type Filters, queryOf, type Shown } from "./rules";

const statusKey = ["skill-hub-status"];
const installedKey = ["skill-hub-installed"];
const backupsKey = ["skill-hub-backups"];

const refresh = (...keys: string[][]) =>
  Promise.all(keys.map((queryKey) => queries.invalidateQueries({ queryKey })));

/** Reads all data again that changes when a skill is installed, removed or restored. */
export const refreshSkills = () => refresh(statusKey, installedKey, backupsKey);
export const refreshBackups = () => refresh(backupsKey);
export const refreshMarket = () => refresh(["skill-hub-categories"], ["skill-hub-catalog"]);

/** Reads a page of the marketplace, and whether its skills are installed on this computer. */
export function useMarket(filters: Filters, keyword: string, enabled: boolean) {
  const query = queryOf(filters, keyword);
  const categories = useQuery({
    queryKey: ["skill-hub-categories"],
    queryFn: () => call("skill_hub_categories"),
    enabled,
  });
  const catalog = useQuery({
    queryKey: ["skill-hub-catalog", keyword, ...Object.values(filters)],
    queryFn: () => call("skill_hub_catalog", { query }),
    placeholderData: keepPreviousData,
    staleTime: 60_000,
    enabled,
  });
  const installable = catalog.data?.skills.filter((skill) => skill.installable) ?? [];
  const status = useQuery({
    queryKey: [...statusKey, installable.map(({ id, version }) => `${id}:${version}`).join("|")],
    queryFn: () =>
      call("skill_hub_status", {
        catalog: installable.map(({ id, skillName, version }) => ({
          id,
          skillName,
          version,
          checksum: null,
        })),
      }),
    enabled: enabled && installable.length > 0,
  });
  return { categories, catalog, status };
}

/** Reads the skills on this computer, and the backups of removed ones. */
export function useInstalled() {
  const installed = useQuery({
    queryKey: installedKey,
    queryFn: () => call("skill_hub_installed"),
    // Read the skills again on focus, because Codex and the user can change them without Korvel.
    refetchOnWindowFocus: true,
  });
  const backups = useQuery({ queryKey: backupsKey, queryFn: () => call("skill_hub_backups") });
  return { installed, backups };
}

/** Returns a function that looks up whether a skill is installed on this computer and up to date. */
export function useShown(
  { status }: ReturnType<typeof useMarket>,
  { installed }: ReturnType<typeof useInstalled>,
): (skill: Skill) => Shown {
  return (skill) => {
    const install = installed.data?.find((each) => each.skill.id === skill.id);
    // Use `status` only while the marketplace is shown. Otherwise it isn't refreshed, and may be out of date.
    const fresh = status.isEnabled ? status.data : undefined;
    const state = fresh?.find(({ id }) => id === skill.id)?.state ?? install?.status.state;
    return { skill, state, install };
  };
}

/**
 * Returns `value` once it has stayed the same for `ms` milliseconds. Until then, returns the previous value.
 */
export function useSettled<Value>(value: Value, ms: number): Value {
  const [settled, setSettled] = useState(value);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(value), ms);
    return () => clearTimeout(timer);
  }, [value, ms]);
  return settled;
}
