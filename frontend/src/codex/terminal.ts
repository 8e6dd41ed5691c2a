import { StoredText } from "../watched";

/** In which the user last opened Codex. */
export const codexTerminal = new StoredText("korvel.codexTerminal", "");
