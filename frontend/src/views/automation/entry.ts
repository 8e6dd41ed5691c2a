import { SquareTerminal } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default {
  name: "settings.lab.automation.title",
  about: "settings.lab.automation.about",
  Icon: SquareTerminal,
  place: 9,
} satisfies Entry;
