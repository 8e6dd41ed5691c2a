/** The object that the native side adds to every window's page before any script runs. */
interface Shell {
  /** The window's label: "main", "pet-overlay" or "pet-task-panel". */
  readonly label: string;
  /** Runs a command; rejects with the plain text of the failure. */
  invoke(name: string, args?: object): Promise<unknown>;
  /** Calls `handler` with each payload of the event until the returned function is called. */
  listen(event: string, handler: (payload: unknown) => void): () => void;
}

declare global {
  interface Window {
    __shell?: Shell;
  }
}

export function shell(): Shell {
  if (!window.__shell) throw new Error("this page runs outside Korvel's window");
  return window.__shell;
}
