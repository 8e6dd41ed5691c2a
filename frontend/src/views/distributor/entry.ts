import { Store } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default {
  name: "tile.distributor",
  about: "tile.distributor.about",
  Icon: Store,
  place: 7,
  isFor: ({ distributor }) => distributor,
} satisfies Entry;
