import { CreditCard } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default { name: "nav.billing", Icon: CreditCard } satisfies Entry;
