import { codexRestart } from "../codex/restart";
import { OfUser } from "../session/session";

/** For each new model: the running processes of the ChatGPT application whose menu doesn't show it yet. */
type Pending = ReadonlyMap<string, readonly number[]>;

class MenuChanges {
  readonly pending = new OfUser<Pending>(new Map());

  add(models: string[], processes: number[]) {
    const known = processes.filter((id) => Number.isInteger(id) && id > 0);
    this.set([...this.pending.get(), ...models.map((model) => [model, known] as const)]);
  }

  /** Forgets the processes that have ended. */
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

/** Restarts the ChatGPT application, so that its menu shows every model. */
export async function restartChatGptApp() {
  await codexRestart.restart();
  menuChanges.clear();
}
