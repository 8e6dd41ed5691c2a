// Loads what the page itself loads only when it is shown: on a busy machine that takes longer than a test waits.
import "../src/app/SignedIn";
import "../src/zelvo/standby";

import.meta.glob(["../src/views/*/*.tsx", "!**/*.test.*"], { eager: true });

export { App } from "../src/app/App";
