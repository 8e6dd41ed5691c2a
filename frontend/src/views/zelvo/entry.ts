import { Smartphone } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default { name: "nav.zelvo", Icon: Smartphone } satisfies Entry;
