import { KeyRound } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default { name: "tile.apikeys", about: "tile.apikeys.about", Icon: KeyRound } satisfies Entry;
