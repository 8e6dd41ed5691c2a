import { parseJson } from "../json";
import { session } from "../session/session";
import { StoredText } from "../watched";
import { type Injections, readInjections, writeInjections } from "./injection";

// Each user chooses who answers Codex's requests: Korvel's service, or relay services that the user has
// added. The choices are in the page's local storage. Views watch `storedTexts` to notice changes.

/**
 * "exclusive": one service answers all of Codex's requests. "inject": Codex's menu has models of several
 * services, and each request goes to the service that offers the chosen model.
 */
export type RelayMode = "exclusive" | "inject";

/** The relay service that the user has chosen instead of Korvel's service. */
export interface ChosenRelayService {
  id: string;
  label: string;
}

/** Returns the storage for one of the signed-in user's choices, or undefined if nobody is signed in. */
const setting = (name: string) => {
  const user = session.get().current?.user;
  return user && new StoredText(`korvel.customRelay.${name}.${user.id}`, "");
};
const read = (name: string) => setting(name)?.get() ?? "";
const write = (name: string, value: string) => setting(name)?.set(value || null);

export const relayMode = (): RelayMode => (read("mode") === "inject" ? "inject" : "exclusive");
export const setRelayMode = (mode: RelayMode) => write("mode", mode === "inject" ? mode : "");

/** Returns the chosen relay service, or null for Korvel's service. */
export function chosenRelayService(): ChosenRelayService | null {
  const id = read("activeId");
  return read("source") === "custom" && id ? { id, label: read("activeLabel") || id } : null;
}

export function chooseRelayService(service: ChosenRelayService | null) {
  write("source", service ? "custom" : "");
  write("activeId", service?.id ?? "");
  write("activeLabel", service?.label ?? "");
}

const consents = () => Object(parseJson(read("consent"))) as Record<string, unknown>;

/**
 * Returns whether the user has agreed that Codex's requests go to this relay service instead of Korvel's. A
 * new address needs a new consent.
 */
export const hasConsent = ({ id, baseUrl }: { id: string; baseUrl: string }) => consents()[id] === baseUrl;
export const giveConsent = ({ id, baseUrl }: { id: string; baseUrl: string }) =>
  write("consent", JSON.stringify({ ...consents(), [id]: baseUrl }));

export const injections = (): Injections => readInjections(parseJson(read("injection")));
export const setInjections = (changed: Injections) => write("injection", writeInjections(changed));
