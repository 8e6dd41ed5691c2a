import { Store } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default { name: "tile.distributor", about: "tile.distributor.about", Icon: Store } satisfies Entry;
