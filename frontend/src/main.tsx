import { startMain } from "./app/start";

// Each window shows this page; its address says which part of it.
const kind = new URLSearchParams(location.search).get("window");

if (kind === "pet" || kind === "pet-tasks") {
  void import("./pet/start").then(({ startPet }) => startPet(kind));
} else {
  startMain();
}
