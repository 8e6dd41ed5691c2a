import { Grid2x2 } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default { name: "nav.lab", Icon: Grid2x2 } satisfies Entry;
