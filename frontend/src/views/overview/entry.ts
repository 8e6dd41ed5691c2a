import { LayoutDashboard } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default { name: "nav.overview", Icon: LayoutDashboard } satisfies Entry;
