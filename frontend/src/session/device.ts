import { settingsFile } from "../shell";

const file = settingsFile("device.json", { autoSave: false });
const olderKey = "korvel.deviceId";
let known: Promise<string> | undefined;

/** Returns the id by which the account service knows this computer. It is created once and kept. */
export const deviceId = () => (known ??= readOrCreate());

async function readOrCreate(): Promise<string> {
  const stored = await file.get("deviceId").catch(() => null);
  if (typeof stored === "string" && stored) return stored;
  const id = localStorage.getItem(olderKey) || newId();
  try {
    await file.set("deviceId", id);
    await file.save();
    localStorage.removeItem(olderKey);
  } catch {
    // Ignore failures: the id is then only used for this run.
  }
  return id;
}

function newId() {
  if (typeof crypto.randomUUID === "function") return crypto.randomUUID();
  const random = Array.from({ length: 8 }, () => Math.floor(Math.random() * 36).toString(36)).join("");
  return `dev-${Date.now().toString(36)}-${random}`;
}
