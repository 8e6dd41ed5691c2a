// Loads what the page loads only when needed: on a busy machine, that takes longer than a test waits.
import "../src/app/SignedIn";
import "../src/zelvo/standby";

import.meta.glob(["../src/views/*/*.tsx", "!**/*.test.*"], { eager: true });

export { App } from "../src/app/App";
