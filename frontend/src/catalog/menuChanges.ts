import { codexRestart } from "../codex/restart";
import { OfUser } from "../session/session";

/** By model that is new in the menu: the processes of the ChatGPT application that don't know it yet. */
type Pending = ReadonlyMap<string, readonly number[]>;

class MenuChanges {
  readonly pending = new OfUser<Pending>(new Map());

  add(models: string[], processes: number[]) {
    const known = processes.filter((id) => Number.isInteger(id) && id > 0);
    this.set([...this.pending.get(), ...models.map((model) => [model, known] as const)]);
  }

  /** A process that has ended has no old menu any more. */
  keepOnly(running: number[]) {
    this.set(
      [...this.pending.get()].map(
        ([model, ids]) => [model, ids.filter((id) => running.includes(id))] as const,
      ),
    );
  }

  clear(models: Iterable<string> = this.pending.get().keys()) {
    const gone = new Set(models);
    this.set([...this.pending.get()].filter(([model]) => !gone.has(model)));
  }

  private set(entries: (readonly [string, readonly number[]])[]) {
    this.pending.set(new Map(entries.filter(([, ids]) => ids.length > 0)));
  }
}

export const menuChanges = new MenuChanges();

/** Starts the ChatGPT application anew, which then knows every model. */
export async function restartCodex() {
  await codexRestart.restart();
  menuChanges.clear();
}
