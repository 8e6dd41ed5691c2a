import { invoke, listen } from "../shell";
import { argumentNames, type Commands as Built, type Events as BuiltEvents } from "./contract";

/**
 * What the page uses and the native side still lacks, declared beside the code that uses it:
 *
 *     declare module "../native" {
 *       interface PlannedCommands {
 *         list_pets: { arguments: { owner: string }; result: Pet[] };
 *       }
 *     }
 *
 * `exists("list_pets")` tells whether it has come. What the build lists then holds, and the declaration goes.
 */
export interface PlannedCommands {}
export interface PlannedEvents {}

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

export const knownCommands = new Set(Object.keys(argumentNames));

/** Whether the native side can do this. What it can't do is not offered. */
export const exists = (command: keyof Commands) => knownCommands.has(command);
