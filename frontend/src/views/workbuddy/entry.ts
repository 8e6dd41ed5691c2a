import { PanelsTopLeft } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default {
  name: "workbuddy.title",
  about: "workbuddy.about",
  Icon: PanelsTopLeft,
  place: 10,
} satisfies Entry;
