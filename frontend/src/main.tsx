import { startMain } from "./app/start";

// Every window loads this page. The address says which part of it to show.
const kind = new URLSearchParams(location.search).get("window");

if (kind === "pet" || kind === "pet-tasks") {
  void import("./pet/start").then(({ startPet }) => startPet(kind));
} else {
  startMain();
}
