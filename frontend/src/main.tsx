// Each window shows this page; its address says which part of it.
const kind = new URLSearchParams(location.search).get("window");

if (kind === "pet" || kind === "pet-tasks") {
  void import("./pet/start").then(({ startPet }) => startPet(kind));
} else {
  void import("./app/start").then(({ startMain }) => startMain());
}

export {};
