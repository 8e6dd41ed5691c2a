// The page in an ordinary browser: `npm run dev`, then /test/preview.html, with ?kit for the parts alone.
import { FakeBridge } from "./fakeBridge";

const bridge = new FakeBridge();
bridge.answer("network_route_is_dev", () => true);

if (location.search.includes("kit")) await import("./kit");
else await import("../src/main");
