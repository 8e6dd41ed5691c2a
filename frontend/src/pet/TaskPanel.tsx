import { ChevronDown, ChevronUp, CircleAlert, CircleCheck, CirclePause, LoaderCircle } from "lucide-react";
import { useEffect, useState } from "react";
import { codexTerminal } from "../codex/terminal";
import { t } from "../i18n";
import { call, on } from "../native";
import type { DesktopPetTaskPanelItem, DesktopPetTaskPanelSnapshot } from "../native/contract";
import { classes } from "../ui/classes";
import type { TaskState } from "./tasks";

const shownAtFirst = 3;

const looks: Record<TaskState, { Icon: typeof CircleCheck; colour: string }> = {
  working: { Icon: LoaderCircle, colour: "text-accent" },
  waiting: { Icon: CirclePause, colour: "text-warn" },
  success: { Icon: CircleCheck, colour: "text-accent" },
  failure: { Icon: CircleAlert, colour: "text-danger" },
};

/**
 * The panel with Codex's tasks. If you change the height of an element here, also change `task_panel_height`
 * in the native code, which computes the height of the panel's window.
 */
export function TaskPanel() {
  const [panel, setPanel] = useState<DesktopPetTaskPanelSnapshot | null>(null);
  useEffect(() => {
    const end = on("korvel://pet-task-panel", setPanel);
    call("desktop_pet_task_panel_snapshot").then((first) => setPanel((now) => now ?? first), console.error);
    return end;
  }, []);
  if (!panel || panel.total === 0) return null;

  const { items, total, completed, expanded, overflowExpanded, compact } = panel;
  const open = expanded && !compact;
  const shown = overflowExpanded ? items : items.slice(0, shownAtFirst);
  const projects = [...new Set(shown.map(({ projectName }) => projectName))];
  return (
    <section
      aria-label={t("pet.tasks")}
      className="flex h-full flex-col overflow-hidden rounded-2xl border border-line bg-surface text-sm text-ink select-none"
      onContextMenu={(event) => event.preventDefault()}
      onMouseDown={(event) => void carry(event)}
    >
      <header className="flex h-10 shrink-0 items-center gap-2.5 pr-1.5 pl-3.5">
        <h1 className="text-sm font-medium">{t("pet.tasks")}</h1>
        <div
          role="progressbar"
          aria-label={t("pet.tasks")}
          aria-valuenow={completed}
          aria-valuemax={total}
          className="h-1.5 flex-1 overflow-hidden rounded-full bg-sunken"
        >
          <div className="h-full rounded-full bg-accent" style={{ width: `${(completed / total) * 100}%` }} />
        </div>
        <div className="text-ink-soft tabular-nums">
          {completed}/{total}
        </div>
        <button
          type="button"
          aria-label={t(expanded ? "pet.collapse" : "pet.expand")}
          className="grid size-7 place-items-center rounded-lg text-ink-faint hover:bg-sunken hover:text-ink"
          onClick={() =>
            void call("set_desktop_pet_task_panel_expanded", { expanded: !expanded }).catch(console.error)
          }
        >
          {expanded ? <ChevronDown size={15} aria-hidden /> : <ChevronUp size={15} aria-hidden />}
        </button>
      </header>
      {open && (
        <div className="min-h-0 flex-1 overflow-y-auto px-1.5">
          {projects.map((project, at) => (
            <div key={project} className={classes(at > 0 && "mt-1")}>
              <h2 className="h-5 truncate px-2 text-xs leading-5 font-normal text-ink-faint">{project}</h2>
              {shown
                .filter(({ projectName }) => projectName === project)
                .map((item) => (
                  <Item key={item.key} item={item} />
                ))}
            </div>
          ))}
          {items.length > shownAtFirst && (
            <button
              type="button"
              className="h-5 w-full px-2 text-left text-xs leading-5 text-ink-soft hover:text-accent"
              onClick={() =>
                void call("set_desktop_pet_task_panel_overflow_expanded", {
                  expanded: !overflowExpanded,
                }).catch(console.error)
              }
            >
              {overflowExpanded ? t("pet.less") : t("pet.more", { count: total - shownAtFirst })}
            </button>
          )}
        </div>
      )}
    </section>
  );
}

let opening = false;

function Item({ item: { key, title, state, threadHash } }: { item: DesktopPetTaskPanelItem }) {
  const [failed, setFailed] = useState(false);
  const { Icon, colour } = looks[state as TaskState];
  const openTask = async () => {
    if (!threadHash || opening) return;
    opening = true;
    setFailed(false);
    try {
      await call("open_desktop_pet_task", {
        threadHash,
        taskKey: state === "success" ? key : null,
        terminal: codexTerminal.get() || null,
      });
    } catch {
      setFailed(true);
    } finally {
      opening = false;
    }
  };
  return (
    <button
      type="button"
      title={failed ? t("pet.openFailed") : title}
      disabled={!threadHash}
      onClick={() => void openTask()}
      className="flex h-8 w-full items-center gap-2 rounded-lg px-2 text-left enabled:hover:bg-sunken"
    >
      <Icon
        size={15}
        aria-label={t(`pet.state.${state as TaskState}`)}
        className={classes(
          "shrink-0",
          colour,
          state === "working" && "animate-[spin_1s_steps(8)_infinite] motion-reduce:animate-none",
        )}
      />
      <span className="truncate">{title}</span>
      {failed && (
        <CircleAlert size={14} aria-label={t("pet.openFailed")} className="ml-auto shrink-0 text-danger" />
      )}
    </button>
  );
}

async function carry({ button, target }: React.MouseEvent) {
  if (button !== 0 || (target as Element).closest("button")) return;
  try {
    await call("set_desktop_pet_dragging", { dragging: true, source: "taskPanel" });
    await call("start_desktop_pet_dragging", { source: "taskPanel" });
  } catch (error) {
    console.error(error);
  }
}
