import { useEffect, useRef, useState } from "react";
import { t } from "../i18n";
import { call, on } from "../native";
import { ownWindow, type Point } from "../shell";
import { lookingAt, type MotionName, Player } from "./mibo/motions";
import atlasAddress from "./mibo/atlas.webp";
import { type PetState, Tasks } from "./tasks";
import { pause } from "../waiting";

const frameSize = { width: 192, height: 208 };
const canvasSize = { width: 112, height: 120 };

const motionOf: Record<PetState, MotionName> = {
  idle: "rest",
  working: "working",
  waiting: "waiting",
  success: "success",
  failure: "failure",
};

/** The pet on the desktop. It shows how Codex's tasks are going, looks at the pointer, and can be dragged. */
export function Overlay() {
  const state = useTasks();
  const canvas = useRef<HTMLCanvasElement>(null);
  const dragged = useRef<"drag-left" | "drag-right" | null>(null);
  const latest = useRef(state);
  latest.current = state;

  useEffect(() => animate(canvas.current!, () => dragged.current ?? motionOf[latest.current]), []);

  const carry = async (button: number) => {
    if (button !== 0) return;
    dragged.current = "drag-right";
    try {
      await call("set_desktop_pet_dragging", { dragging: true, source: "pet" });
      await call("start_desktop_pet_dragging", { source: "pet" });
      // While the desktop moves the window, the page gets no mouse events, not even when the button is
      // released. So the drag counts as finished once the window stands still.
      await putDown((direction) => (dragged.current = direction));
      await call("set_desktop_pet_dragging", { dragging: false, source: "pet" });
    } catch (error) {
      console.error(error);
    } finally {
      dragged.current = null;
    }
  };
  return (
    <canvas
      ref={canvas}
      role="img"
      aria-label={t(`pet.label.${state}`)}
      style={{ ...canvasSize, display: "block", cursor: "grab" }}
      onContextMenu={(event) => event.preventDefault()}
      onMouseDown={(event) => void carry(event.button)}
    />
  );
}

/** Waits until the window has stopped moving. Until then, calls `goes` with its direction. */
async function putDown(goes: (direction: "drag-left" | "drag-right") => void) {
  let before = await ownWindow.outerPosition();
  for (let still = 0; still < 4;) {
    await pause(120);
    const now = await ownWindow.outerPosition();
    still = now.x === before.x && now.y === before.y ? still + 1 : 0;
    if (now.x !== before.x) goes(now.x < before.x ? "drag-left" : "drag-right");
    before = now;
  }
}

// ---- Tasks

function useTasks(): PetState {
  const [state, setState] = useState<PetState>("idle");
  useEffect(() => {
    const tasks = new Tasks();
    let expanded = false;
    let sent = "";
    let urgent = "";
    let timer = 0;

    const tell = (again = false) => {
      const now = Date.now();
      setState(tasks.stateAt(now));
      const panel = tasks.panelAt(now);
      const wanted = tasks.urgentKeys();
      if ((panel.total > 0 && !sent.includes('"key"')) || wanted !== urgent) expanded = panel.total > 0;
      urgent = wanted;
      const input = { ...panel, expanded: expanded && panel.total > 0 };
      const text = JSON.stringify(input);
      if (again || text !== sent) call("update_desktop_pet_task_panel", { input }).catch(console.error);
      sent = text;
      clearTimeout(timer);
      const next = tasks.nextChangeMs(now);
      if (next !== null) timer = window.setTimeout(() => tell(), next + 10);
    };
    // Reads the titles of threads. Tries again if one is missing, because Codex names a new thread only after
    // a while.
    const learn = async (threadId: string | null, threadHash?: string, patience = 5) => {
      tasks.learnTitles(await call("desktop_pet_task_titles", { threadId }));
      tell();
      if (!threadHash || tasks.knowsTitle(threadHash) || patience === 0) return;
      await pause(3_000);
      await learn(threadId, threadHash, patience - 1);
    };

    const ends = [
      on("korvel://codex-rollout", (event) => {
        tasks.fromCodex(event);
        // Send the content of the task panel even if it hasn't changed, because that also shows the panel's
        // window. The window is still hidden if the pet has only just been switched on.
        tell(true);
        if (!tasks.knowsTitle(event.threadHash)) learn(event.threadId, event.threadHash).catch(console.error);
      }),
      on("codex-proxy-event", (event) => {
        tasks.fromProxy(event);
        // Ignore progress events: they come many times a second, and change nothing here.
        if (event.kind !== "progress") tell();
      }),
      on("korvel://pet-panel-expanded", (now) => (expanded = now)),
      on("korvel://pet-task-dismissed", (key) => {
        tasks.dismiss(key);
        tell();
      }),
    ];
    learn(null)
      .then(() => call("desktop_pet_active_tasks"))
      .then((active) => {
        active.forEach((event) => tasks.fromCodex(event));
        tell();
      })
      .catch(console.error);
    return () => {
      ends.forEach((end) => end());
      clearTimeout(timer);
    };
  }, []);
  return state;
}

// ---- Drawing

function animate(canvas: HTMLCanvasElement, wanted: () => MotionName) {
  const ratio = window.devicePixelRatio || 1;
  canvas.width = canvasSize.width * ratio;
  canvas.height = canvasSize.height * ratio;
  const context = canvas.getContext("2d");
  if (!context) return;
  context.imageSmoothingQuality = "high";
  const scale = Math.min(canvas.width / frameSize.width, canvas.height / frameSize.height);
  const [width, height] = [frameSize.width * scale, frameSize.height * scale];

  const atlas = new Image();
  const player = new Player(matchMedia("(prefers-reduced-motion: reduce)").matches);
  const gaze = followPointer();
  let shown = "";
  let timer = 0;
  const draw = () => {
    const now = performance.now();
    const motion = wanted();
    const looks = motion === "rest" ? gaze.frame() : null;
    player.play(motion, now, looks !== null);
    const { row, column, lastsMs } = looks ? { ...looks, lastsMs: null } : player.frame(now);
    if (shown !== `${row}/${column}`) {
      shown = `${row}/${column}`;
      context.clearRect(0, 0, canvas.width, canvas.height);
      context.drawImage(
        atlas,
        ...[column * frameSize.width, row * frameSize.height, frameSize.width, frameSize.height],
        ...([(canvas.width - width) / 2, canvas.height - height, width, height] as const),
      );
    }
    // Look again soon, even if the frame lasts longer: the tasks or the pointer may have changed.
    timer = window.setTimeout(draw, Math.min(lastsMs ?? pollMs, pollMs));
  };
  const go = () => {
    clearTimeout(timer);
    if (!document.hidden && atlas.complete && atlas.naturalWidth > 0) draw();
  };
  atlas.onload = go;
  atlas.onerror = () => console.error("the pet's pictures can't be loaded");
  atlas.src = atlasAddress;
  document.addEventListener("visibilitychange", go);
  return () => {
    clearTimeout(timer);
    gaze.stop();
    document.removeEventListener("visibilitychange", go);
  };
}

const pollMs = 64;

/** Makes the pet's eyes follow the pointer, with a short delay. */
function followPointer() {
  const reach = 320;
  const restsAfterMs = 3_000;
  let centre: Point | null = null;
  let readings = 0;
  let gaze = { x: 0, y: 0 };
  let pointer: Point | null = null;
  let movedAt = performance.now();
  let timer = 0;

  const settle = (target: Point) => {
    const step = (from: number, to: number) => Math.round((from + (to - from) * 0.32) * 20) / 20;
    const next = { x: step(gaze.x, target.x), y: step(gaze.y, target.y) };
    // If the step is too small and rounds to nothing, go straight to the target.
    gaze = next.x === gaze.x && next.y === gaze.y ? { ...target } : next;
  };
  const look = async () => {
    if (readings++ % 32 === 0 || !centre) {
      const [at, size] = await Promise.all([ownWindow.outerPosition(), ownWindow.outerSize()]);
      centre = { x: at.x + size.width / 2, y: at.y + size.height / 2 };
    }
    const now = await ownWindow.cursorPosition();
    if (now.x !== pointer?.x || now.y !== pointer.y) movedAt = performance.now();
    pointer = now;
    if (rests()) return settle({ x: 0, y: 0 });
    const scale = reach * window.devicePixelRatio;
    settle({ x: clamp((now.x - centre.x) / scale), y: clamp((now.y - centre.y) / scale) });
  };
  // Returns whether the pointer has been still for a while. The pet then looks straight ahead again.
  const rests = () => performance.now() - movedAt > restsAfterMs;
  const go = async () => {
    if (!document.hidden) await look().catch(() => {});
    const settled = rests() && gaze.x === 0 && gaze.y === 0;
    timer = window.setTimeout(() => void go(), settled ? 5 * pollMs : pollMs);
  };
  void go();
  return { frame: () => lookingAt(gaze), stop: () => clearTimeout(timer) };
}

const clamp = (value: number) => Math.max(-1, Math.min(1, value));
