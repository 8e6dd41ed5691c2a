import { createRoot } from "react-dom/client";
import { startTheme } from "../desktop/theme";
import "../styles.css";
import { Overlay } from "./Overlay";
import { TaskPanel } from "./TaskPanel";

/** Starts the page of one of two windows: the pet itself, or the panel with Codex's tasks. */
export function startPet(kind: "pet" | "pet-tasks") {
  startTheme();
  // This class turns off scrolling. The window is exactly as large as its content, so scroll bars would cover
  // the content.
  document.documentElement.classList.add("see-through");
  createRoot(document.getElementById("root")!).render(kind === "pet" ? <Overlay /> : <TaskPanel />);
}
