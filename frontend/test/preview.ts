// The page in an ordinary browser: `npm run dev`, then /test/preview.html.
import { FakeBridge } from "./fakeBridge";

const bridge = new FakeBridge();
bridge.answer("network_route_is_dev", () => true);

await import("../src/main");
