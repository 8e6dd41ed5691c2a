import { t } from "../i18n";
import { listOf, membersOf } from "../json";
import { call } from "../native";
import { OfUser } from "../session/session";
import { type Json, settingsFile } from "../shell";
import { oneByOne } from "../waiting";

/** A folder that phones may work in. */
export interface Project {
  id: string;
  name: string;
  path: string;
}

/** The id of the special `Project` that stands for all threads without a project. */
export const scratchId = "zelvo.scratch";

const file = settingsFile("settings.json", { autoSave: true });
const inTurn = oneByOne();

/**
 * Reads one of the user's settings. Older versions of Korvel stored a single value for all users. The first
 * user who signs in gets that value.
 */
async function read(userId: string, name: string): Promise<Json> {
  const key = `remoteControl.${name}`;
  const usersValue = await file.get(`${key}.${userId}`);
  if (usersValue !== null) return usersValue;
  const shared = await file.get(key);
  if (shared !== null) {
    await file.set(`${key}.${userId}`, shared);
    await file.delete(key);
  }
  return shared;
}

export const readEnabled = (userId: string) =>
  inTurn(async () => ((await read(userId, "enabled")) ?? (await read(userId, "autoStart"))) === true);

export const storeEnabled = (userId: string, enabled: boolean) =>
  inTurn(() => file.set(`remoteControl.enabled.${userId}`, enabled));

/** The projects in which the signed-in user's phones may work. */
export const allowedProjects = new OfUser<readonly Project[]>([]);

export const loadProjects = (userId: string) =>
  inTurn(async () => {
    const stored = await read(userId, "allowedProjects");
    const older = await read(userId, "allowedCwds");
    const paths = () => listOf(older).map((path) => ({ path }));
    const projects = arranged(listOf(stored ?? paths()), await call("zelvo_scratch_root"));
    if (stored === null && projects.length) await write(userId, projects);
    allowedProjects.set(projects);
    return projects;
  });

/** Replaces the list of projects with the result of `change`, stores it and returns it. */
const changeProjects = (userId: string, change: (projects: readonly Project[]) => object[]) =>
  inTurn(async () => {
    const projects = arranged(change(allowedProjects.get()), await call("zelvo_scratch_root"));
    await write(userId, projects);
    allowedProjects.set(projects);
    return projects;
  });

export async function allowFolder(userId: string, folder: string) {
  const path = await call("canonicalize_existing_dir", { path: folder });
  if (path === (await call("zelvo_scratch_root"))) return allowScratch(userId, true);
  return changeProjects(userId, (projects) =>
    projects.some((project) => project.path === path) ? [...projects] : [...projects, { path }],
  );
}

export const disallow = (userId: string, id: string) =>
  changeProjects(userId, (projects) => projects.filter((project) => project.id !== id));

export const allowScratch = (userId: string, on: boolean) =>
  changeProjects(userId, (projects) => {
    const others = projects.filter(({ id }) => id !== scratchId);
    return on ? [...others, { id: scratchId }] : others;
  });

async function write(userId: string, projects: Project[]) {
  await file.set(
    `remoteControl.allowedProjects.${userId}`,
    projects.map((project) => ({ ...project })),
  );
  await file.set(
    `remoteControl.allowedCwds.${userId}`,
    projects.map(({ path }) => path),
  );
}

/**
 * Gives each stored project a valid id and a name, and removes duplicates. The special project that stands
 * for all threads without a project comes last.
 */
export function arranged(stored: unknown[], scratchRoot: string): Project[] {
  const projects = new Map<string, Project>();
  let scratch = false;
  for (const { id, name, path } of stored.map(membersOf)) {
    if (id === scratchId || path === scratchRoot) scratch = true;
    else if (typeof path === "string" && path) {
      const known = typeof id === "string" && /^[\w.:-]{1,128}$/.test(id) ? id : `p_${hash(path)}`;
      const shown =
        (typeof name === "string" && name.trim()) || path.split("/").filter(Boolean).at(-1) || path;
      if (!projects.has(known))
        projects.set(known, { id: known, name: [...shown].slice(0, 80).join(""), path });
    }
  }
  const last = { id: scratchId, name: t("zelvo.scratch"), path: scratchRoot };
  return [...projects.values(), ...(scratch ? [last] : [])];
}

/** Returns a short hash of the text (FNV-1a over its UTF-16 units). */
function hash(text: string): string {
  let value = 0x811c9dc5;
  for (let i = 0; i < text.length; i++) value = Math.imul(value ^ text.charCodeAt(i), 0x01000193) >>> 0;
  return value.toString(36);
}
