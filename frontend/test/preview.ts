// Shows the page in an ordinary browser: `npm run dev`, then /test/preview.html. ?view=skills opens one view,
// ?kit shows the parts of src/ui, and ?signin the page before signing in. &dark chooses the dark theme, and
// &slow delays the account service's answers.
import { place, type ViewKey } from "../src/navigation";
import { pause } from "../src/waiting";
import { FakeBridge } from "./fakeBridge";
import { FakeService } from "./fakeService";
import { fillConfig } from "./sampleConfig";
import { fillSamples } from "./samples";

const bridge = new FakeBridge();
const service = new FakeService(bridge);
const codex = fillSamples(bridge, service);
fillConfig(bridge);
// Lets developers change these fakes in the browser's console, for example to try a failure.
Object.assign(window, { bridge, service, codex });

const wishes = new URLSearchParams(location.search);
localStorage.setItem("theme-mode", wishes.has("dark") ? "dark" : "light");
const view = wishes.get("view") as ViewKey | null;
if (view) place.set({ view, target: wishes.get("target"), visit: 0 });

if (wishes.has("slow"))
  bridge.answer("desktop_route_fetch", async (request) => {
    await pause(300 + 500 * Math.random());
    return service.handle(request);
  });
if (wishes.has("signin")) bridge.files["session.json"] = {};
if (wishes.has("kit")) await import("./kit");
else await import("../src/main");
