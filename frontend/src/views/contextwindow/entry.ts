import { Scaling } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default {
  name: "tile.contextwindow",
  about: "tile.contextwindow.about",
  Icon: Scaling,
  place: 6,
} satisfies Entry;
