import { ChartNoAxesColumn } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default { name: "nav.usage", Icon: ChartNoAxesColumn } satisfies Entry;
