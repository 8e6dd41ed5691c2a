// Import in advance what the page loads only when it is needed: on a busy machine, loading it takes longer
// than a test waits.
import "../src/app/SignedIn";
import "../src/zelvo/standby";

import.meta.glob(["../src/views/*/*.tsx", "!**/*.test.*"], { eager: true });

export { App } from "../src/app/App";
