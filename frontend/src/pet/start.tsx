import { createRoot } from "react-dom/client";
import { startTheme } from "../desktop/theme";
import "../styles.css";
import { Overlay } from "./Overlay";
import { TaskPanel } from "./TaskPanel";

/** Starts the page of the pet's window or of the window with its tasks. */
export function startPet(kind: "pet" | "pet-tasks") {
  startTheme();
  // The window is transparent, and exactly as large as what the page draws.
  document.documentElement.classList.add("see-through");
  createRoot(document.getElementById("root")!).render(kind === "pet" ? <Overlay /> : <TaskPanel />);
}
