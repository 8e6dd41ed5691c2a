import type { Arguments, Commands, Events, Result } from "../src/native";
import { argumentNames } from "../src/native/contract";

const known: Record<string, readonly string[]> = argumentNames;

interface Call {
  name: string;
  args: Record<string, unknown>;
}

type Answer = (args: never) => unknown;

/**
 * Replaces Korvel's native code, which the page calls through `window.__shell`. Refuses commands and
 * arguments that the native code doesn't have.
 */
export class FakeBridge {
  /** All calls by the page, in order, except those that read or change its settings files. */
  readonly calls: Call[] = [];
  /** The contents of the page's settings files, by file name. */
  readonly files: Record<string, Record<string, unknown>> = {};
  /** Calls by the page that aren't allowed. A test with an entry here fails. */
  readonly faults: string[] = [];

  private readonly answers = new Map<string, Answer>();
  private readonly handlers = new Map<string, Set<(payload: unknown) => void>>();

  constructor(label = "main") {
    this.answerShell("app|version", () => "0.41.50");
    window.__shell = {
      label,
      invoke: async (name, args = {}) => this.run(name, { ...args }),
      listen: (event, handler) => {
        const handlers = this.handlers.get(event) ?? new Set();
        this.handlers.set(event, handlers.add(handler));
        return () => handlers.delete(handler);
      },
    };
  }

  /** Sets how a command answers from now on. If `answer` throws, the command fails with that error. */
  answer<C extends keyof Commands>(
    command: C,
    answer: (args: Arguments<C>) => Result<C> | Promise<Result<C>>,
  ) {
    this.answers.set(command, answer as Answer);
    return this;
  }

  /** Like `answer`, but for general functions of the desktop, such as "dialog|open". */
  answerShell(key: string, answer: (args: never) => unknown) {
    this.answers.set(`plugin:${key}`, answer);
    return this;
  }

  emit<E extends keyof Events>(event: E, payload: Events[E]) {
    this.emitAny(event, payload);
  }

  emitAny(event: string, payload: unknown) {
    for (const handler of [...(this.handlers.get(event) ?? [])]) handler(structuredClone(payload));
  }

  /** Returns the arguments of all calls of a command so far. */
  callsOf<C extends keyof Commands>(command: C): Arguments<C>[] {
    return this.calls.filter((call) => call.name === command).map((call) => call.args as Arguments<C>);
  }

  private async run(name: string, args: Record<string, unknown>) {
    // The real native code gets the arguments as JSON. So convert them here too, which removes undefined
    // members.
    args = JSON.parse(JSON.stringify(args));
    const stored = /^plugin:store\|(\w+)$/.exec(name);
    if (stored) return this.store(stored[1]!, args);

    this.calls.push({ name, args });
    if (!name.startsWith("plugin:")) {
      const keys = known[name];
      if (!keys) return this.refuse(`Command ${name} not found`);
      const unknown = Object.keys(args).filter((key) => !keys.includes(key));
      if (unknown.length) return this.refuse(`${name} takes no ${unknown.join(", ")}`);
    }
    const answer = this.answers.get(name);
    if (!answer) return this.refuse(`this test gives no answer to ${name}`);
    return structuredClone(await answer(args as never)) ?? null;
  }

  private store(operation: string, { file, key, value }: Record<string, unknown>) {
    const content = (this.files[String(file)] ??= {});
    if (operation === "get") return structuredClone(content[String(key)]) ?? null;
    if (operation === "set") content[String(key)] = value;
    if (operation === "delete") return delete content[String(key)];
    return null;
  }

  private refuse(fault: string): never {
    this.faults.push(fault);
    throw fault;
  }
}
