import { MessagesSquare } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default {
  name: "tile.chattransfer",
  about: "tile.chattransfer.about",
  Icon: MessagesSquare,
  place: 5,
} satisfies Entry;
