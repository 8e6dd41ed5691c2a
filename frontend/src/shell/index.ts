import { shell } from "./transport";

// Runs a basic operation of the native side, such as "window|set_title". Some windows may only run a few of
// these operations.
const run = <Result>(key: string, args?: object) => shell().invoke(`plugin:${key}`, args) as Promise<Result>;

export const invoke = (name: string, args?: object) => shell().invoke(name, args);
export const listen = (event: string, handler: (payload: unknown) => void) => shell().listen(event, handler);
const emit = (event: string, payload: unknown = null) => run<null>("event|emit", { event, payload });
/** Shows the main window, even if it is hidden or minimised. */
export const showMainWindow = () => emit("korvel://show-main-window");

export type Json = null | boolean | number | string | Json[] | { [key: string]: Json };

/**
 * Gives access to a settings file. With `autoSave`, every change is saved at once. Otherwise, call `save`.
 */
export function settingsFile(file: string, { autoSave }: { autoSave: boolean }) {
  let loading: Promise<null> | undefined;
  const loaded = () =>
    (loading ??= run<null>("store|load", { file, autoSave }).catch((failure) => {
      loading = undefined;
      throw failure;
    }));
  return {
    get: async (key: string): Promise<Json> => (await loaded(), run<Json>("store|get", { file, key })),
    set: async (key: string, value: Json) => (await loaded(), run<null>("store|set", { file, key, value })),
    delete: async (key: string) => (await loaded(), run<boolean>("store|delete", { file, key })),
    save: async () => (await loaded(), run<null>("store|save", { file })),
  };
}

export const opener = {
  /** Opens http, https, mailto and tel addresses with the system's default application. */
  openUrl: (url: string) => run<null>("opener|open_url", { url }),
  revealFile: (path: string) => run<null>("opener|reveal_item_in_dir", { path }),
};

interface FileFilter {
  name: string;
  extensions: string[];
}

/** Each of these returns the chosen path, or null if the user cancels. */
export const dialogs = {
  chooseFolder: (title: string) => run<string | null>("dialog|open", { directory: true, title }),
  saveFile: (options: { title: string; defaultPath?: string; filters?: FileFilter[] }) =>
    run<string | null>("dialog|save", options),
};

export const notifications = {
  isGranted: () => run<boolean>("notification|is_permission_granted"),
  request: () => run<"granted" | "denied">("notification|request_permission"),
};

export const launchAtLogin = {
  isEnabled: () => run<boolean>("autostart|is_enabled"),
  enable: () => run<null>("autostart|enable"),
  disable: () => run<null>("autostart|disable"),
};

/** `exit` and `restart` run the application's whole exit sequence first. */
export const program = {
  exit: (code: number) => run<never>("process|exit", { code }),
  restart: () => run<never>("process|restart"),
  version: () => run<string>("app|version"),
};

export interface Point {
  x: number;
  y: number;
}
interface Size {
  width: number;
  height: number;
}

/**
 * The window that shows this page. `setSize` takes logical pixels. Returned positions and sizes are in
 * physical pixels.
 */
export const ownWindow = {
  setSize: (size: Size) => run<null>("window|set_size", size),
  center: () => run<null>("window|center"),
  setTitle: (title: string) => run<null>("window|set_title", { title }),
  startDragging: () => run<null>("window|start_dragging"),
  cursorPosition: () => run<Point>("window|cursor_position"),
  outerPosition: () => run<Point>("window|outer_position"),
  outerSize: () => run<Size>("window|outer_size"),
  scaleFactor: () => run<number>("window|scale_factor"),
  onFocusChange: (handler: (focused: boolean) => void) =>
    listen("window-focus-changed", (focused) => handler(focused === true)),
};
