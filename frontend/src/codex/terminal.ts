import { StoredText } from "../watched";

/** The id of the terminal in which the user last opened Codex. */
export const codexTerminal = new StoredText("korvel.codexTerminal", "");
