import { Boxes } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default {
  name: "skills.title",
  about: "skills.about",
  Icon: Boxes,
  place: 2,
  common: true,
} satisfies Entry;
