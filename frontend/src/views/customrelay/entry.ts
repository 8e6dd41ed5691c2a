import { Route } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default {
  name: "nav.customRelay",
  about: "nav.customRelay.about",
  Icon: Route,
  place: 4,
  common: true,
} satisfies Entry;
