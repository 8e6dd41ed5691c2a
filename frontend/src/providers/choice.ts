import { parseJson } from "../json";
import { session } from "../session/session";
import { StoredText } from "../watched";
import { type Injections, readInjections, writeInjections } from "./injection";

// Who provides Codex's models is each user's own choice, kept in the page's storage. Views follow it
// with `storedTexts`.

/** "exclusive": one provider answers every request. "inject": the menu of models names the provider. */
export type RelayMode = "exclusive" | "inject";

/** A service of the user's own in place of Korvel's relay. */
export interface ChosenService {
  id: string;
  label: string;
}

/** Without a user there is nothing to read or write. */
const setting = (name: string) => {
  const user = session.get().current?.user;
  return user && new StoredText(`korvel.customRelay.${name}.${user.id}`, "");
};
const read = (name: string) => setting(name)?.get() ?? "";
const write = (name: string, value: string) => setting(name)?.set(value || null);

export const relayMode = (): RelayMode => (read("mode") === "inject" ? "inject" : "exclusive");
export const setRelayMode = (mode: RelayMode) => write("mode", mode === "inject" ? mode : "");

/** Null: Korvel's relay. */
export function chosenService(): ChosenService | null {
  const id = read("activeId");
  return read("source") === "custom" && id ? { id, label: read("activeLabel") || id } : null;
}

export function chooseService(service: ChosenService | null) {
  write("source", service ? "custom" : "");
  write("activeId", service?.id ?? "");
  write("activeLabel", service?.label ?? "");
}

const consents = () => Object(parseJson(read("consent"))) as Record<string, unknown>;

/** The user knows that his requests go to this address, past Korvel. Another address asks again. */
export const hasConsent = ({ id, baseUrl }: { id: string; baseUrl: string }) => consents()[id] === baseUrl;
export const giveConsent = ({ id, baseUrl }: { id: string; baseUrl: string }) =>
  write("consent", JSON.stringify({ ...consents(), [id]: baseUrl }));

export const injections = (): Injections => readInjections(parseJson(read("injection")));
export const setInjections = (changed: Injections) => write("injection", writeInjections(changed));
