import { Languages } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default {
  name: "netproxy.title",
  about: "netproxy.about",
  Icon: Languages,
  place: 3,
  common: true,
  isFor: ({ usesApp }) => usesApp,
} satisfies Entry;
