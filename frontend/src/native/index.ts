import { invoke, listen } from "../shell";
import { argumentNames, type Commands as Built, type Events as BuiltEvents } from "./contract";
import type { PlannedCommands, PlannedEvents } from "./planned";

export type Commands = Built & Omit<PlannedCommands, keyof Built>;
export type Events = BuiltEvents & Omit<PlannedEvents, keyof BuiltEvents>;
export type Arguments<C extends keyof Commands> = Commands[C]["arguments"];
export type Result<C extends keyof Commands> = Commands[C]["result"];

/** Runs a native command. Rejects with the text that the user should read. */
export function call<C extends keyof Commands>(
  command: C,
  ...[args]: keyof Arguments<C> extends never ? [] : [Arguments<C>]
): Promise<Result<C>> {
  return invoke(command, args) as Promise<Result<C>>;
}

/** Calls `handler` for every such event until the returned function is called. */
export function on<E extends keyof Events>(event: E, handler: (payload: Events[E]) => void): () => void {
  return listen(event, (payload) => handler(payload as Events[E]));
}

/** Whether the native side can do this already. */
export const exists = (command: keyof Commands) => command in argumentNames;
