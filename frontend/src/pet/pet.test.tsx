import { act, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { proxyEvent } from "../../test/sampleUsage";
import { bridge } from "../../test/setup";
import { show } from "../../test/show";
import { codexTerminal } from "../codex/terminal";
import type { DesktopPetTaskPanelSnapshot, ProxyEvent, RolloutEvent } from "../native/contract";
import { lookingAt, Player } from "./mibo/motions";
import { TaskPanel } from "./TaskPanel";
import { Tasks } from "./tasks";

const rollout = (kind: RolloutEvent["kind"], atMs: number, threadHash = "aaaaaaaa"): RolloutEvent => ({
  kind,
  threadHash,
  atMs,
  threadId: "t",
  turnId: null,
});
const proxy = (kind: ProxyEvent["kind"], atMs: number, more: Partial<ProxyEvent> = {}) =>
  proxyEvent({
    id: 1,
    path: "/v1/responses",
    requestKind: "turn",
    threadHash: null,
    error: null,
    status: null,
    kind,
    atMs,
    ...more,
  });

test("a task of Codex's own ends when Codex says so", () => {
  const tasks = new Tasks();
  tasks.fromCodex(rollout("task_started", 1000));
  tasks.fromProxy(proxy("start", 1100, { threadHash: "aaaaaaaa" }));
  tasks.fromProxy(proxy("end", 1200, { threadHash: "aaaaaaaa", status: 200 }));
  expect(tasks.stateAt(1300)).toBe("working");
  tasks.fromCodex(rollout("task_completed", 2000));
  tasks.fromCodex(rollout("task_started", 1500));
  expect([tasks.stateAt(2100), tasks.stateAt(6600)]).toEqual(["success", "idle"]);
  expect(tasks.panelAt(2100)).toMatchObject({ total: 1, completed: 1, items: [{ title: "任务已完成" }] });
  expect(tasks.panelAt(302_000).total).toBe(0);
});

test("requests count only for tasks", () => {
  const tasks = new Tasks();
  tasks.fromProxy(proxy("start", 1, { id: 1, requestKind: "compact" }));
  tasks.fromProxy(proxy("start", 1, { id: 2, path: "/v1/models" }));
  tasks.fromProxy(proxy("start", 1, { id: 3, threadHash: "bbbbbbbb" }));
  expect(tasks.panelAt(2).total).toBe(0);
  tasks.fromProxy(proxy("start", 3, { id: 4 }));
  tasks.fromProxy(proxy("end", 4, { id: 4, status: 502 }));
  expect([tasks.stateAt(5), tasks.panelAt(5).items[0]!.key]).toEqual(["failure", "proxy:4"]);
});

test("a motion ends before the next one begins, unless it is urgent", () => {
  const player = new Player();
  player.play("failure", 100);
  expect(player.frame(110)).toMatchObject({ row: 0, column: 0 });
  expect(player.frame(1200)).toMatchObject({ row: 5, column: 0 });
  player.play("rest", 1300);
  expect(player.frame(1310)).toMatchObject({ row: 0, column: 0 });

  const still = new Player(true);
  still.play("working", 0);
  expect(still.frame(1)).toEqual({ row: 7, column: 11, lastsMs: null });
  expect([lookingAt({ x: 0, y: -1 }), lookingAt({ x: -1, y: 0 }), lookingAt({ x: 0.05, y: 0.05 })]).toEqual([
    { row: 9, column: 0 },
    { row: 10, column: 4 },
    null,
  ]);
});

test("the panel groups tasks, and says which could not be opened", async () => {
  const item = (key: string, projectName: string) => ({
    key,
    projectName,
    title: `Task ${key}`,
    threadHash: "aaaaaaaa",
    state: "success",
    updatedAtMs: 1,
  });
  const panel: DesktopPetTaskPanelSnapshot = {
    items: [item("1", "A"), item("2", "B"), item("3", "A"), item("4", "B")],
    total: 4,
    completed: 4,
    expanded: true,
    overflowExpanded: false,
    compact: false,
    placement: "above",
  };
  const open = vi.fn(() => {
    throw "无法打开对应的本机会话，请稍后重试。";
  });
  bridge.answer("desktop_pet_task_panel_snapshot", () => panel).answer("open_desktop_pet_task", open);
  codexTerminal.set("kitty");
  show(<TaskPanel />);
  expect((await screen.findAllByRole("heading", { level: 2 })).map((each) => each.textContent)).toEqual([
    "A",
    "B",
  ]);
  await screen.findByText("另有 1 项任务");
  await userEvent.click(screen.getByText("Task 2"));
  await screen.findByTitle("无法打开对应的 Codex 会话，请稍后重试。");
  expect(bridge.callsOf("open_desktop_pet_task")).toEqual([
    { threadHash: "aaaaaaaa", taskKey: "2", terminal: "kitty" },
  ]);
  act(() => bridge.emit("korvel://pet-task-panel", { ...panel, expanded: false }));
  expect(screen.queryByText("Task 2")).toBeNull();
});
