import { createRoot } from "react-dom/client";
import { startTheme } from "../desktop/theme";
import "../styles.css";
import { Overlay } from "./Overlay";
import { TaskPanel } from "./TaskPanel";

/** The page of the pet's two windows. */
export function startPet(kind: "pet" | "pet-tasks") {
  startTheme();
  // The window is as large as its page and shows the desktop around it.
  document.documentElement.classList.add("see-through");
  createRoot(document.getElementById("root")!).render(kind === "pet" ? <Overlay /> : <TaskPanel />);
}
