import { Route } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default { name: "nav.customRelay", about: "nav.customRelay.about", Icon: Route } satisfies Entry;
