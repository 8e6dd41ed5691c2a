import { invoke, listen } from "../shell";
import type { Commands, Events } from "./contract";

export type { Commands, Events };

export type Arguments<C extends keyof Commands> = Commands[C]["arguments"];
export type Result<C extends keyof Commands> = Commands[C]["result"];

/** Runs a native command. Rejects with the text that the user should read. */
export function call<C extends keyof Commands>(
  command: C,
  ...[args]: keyof Arguments<C> extends never ? [] : [Arguments<C>]
): Promise<Result<C>> {
  return invoke(command, args) as Promise<Result<C>>;
}

/** Calls `handler` for every event of this name until the returned function is called. */
export function on<E extends keyof Events>(event: E, handler: (payload: Events[E]) => void): () => void {
  return listen(event, (payload) => handler(payload as Events[E]));
}
