// The page in an ordinary browser: `npm run dev`, then /test/preview.html, with ?kit for the parts alone
// and ?signin before a user is signed in.
import { FakeBridge } from "./fakeBridge";
import { FakeService } from "./fakeService";
import { fillConfig } from "./sampleConfig";
import { fillSamples } from "./samples";

const bridge = new FakeBridge();
const service = new FakeService(bridge);
const codex = fillSamples(bridge, service);
fillConfig(bridge);
// To try other answers and faults in the browser's console.
Object.assign(window, { bridge, service, codex });

if (location.search.includes("signin")) bridge.files["session.json"] = {};
if (location.search.includes("kit")) await import("./kit");
else await import("../src/main");
