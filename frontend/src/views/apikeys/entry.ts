import { KeyRound } from "lucide-react";
import type { Entry } from "../../navigation/entries";

export default {
  name: "tile.apikeys",
  about: "tile.apikeys.about",
  Icon: KeyRound,
  place: 8,
  isFor: ({ mayManageBilling, apiKeysAllowed }) => mayManageBilling && apiKeysAllowed,
} satisfies Entry;
