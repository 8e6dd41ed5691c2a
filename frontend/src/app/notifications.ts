import { request } from "../account/client";
import { mayNotify } from "../desktop/notifications";
import { call, on } from "../native";
import type { NotificationTarget } from "../native/contract";
import { openFromOutside, type ViewKey } from "../navigation";
import { toast } from "../ui/toasts";

/** Follows the user's clicks on system notifications to the view that each is about. */
export function followNotifications(mayManageBilling: () => boolean): () => void {
  let lastId: string | null = null;
  let running = false;
  let again = false;

  const follow = async () => {
    again = true;
    if (running) return;
    running = true;
    try {
      while (again) {
        again = false;
        const click = await call("pending_notification_activation");
        if (!click) continue;
        if (click.id !== lastId) await open(click.target, mayManageBilling());
        lastId = click.id;
        await call("acknowledge_notification_activation", { id: click.id });
      }
    } catch (error) {
      console.error("[notify] 通知导航失败", error);
    } finally {
      running = false;
    }
  };

  // The click may have started the application.
  void follow();
  return on("notification-activation", () => void follow());
}

function open(target: NotificationTarget, mayManageBilling: boolean) {
  if (target.view === "announcement") return openFromOutside("overview");
  if (target.view === "recharge" || target.view === "plans")
    return mayManageBilling ? openFromOutside("billing", target.view) : openFromOutside("overview");
  if (target.view === "team") return openFromOutside("team", target.workspaceId);
  return openFromOutside(target.view as ViewKey);
}

interface TeamMessage {
  id: string;
  title: string;
  message: string;
  workspaceId: string;
}

const firstAfterMs = 2_000;
const everyMs = 15_000;

/** Shows what the user's teams have to say, until the returned function is called. */
export function followTeamMessages(): () => void {
  // Tried again soon.
  const look = () => void showTeamMessages().catch(() => {});
  const lookIfVisible = () => document.visibilityState === "visible" && look();
  const first = setTimeout(look, firstAfterMs);
  const timer = setInterval(look, everyMs);
  document.addEventListener("visibilitychange", lookIfVisible);
  return () => {
    clearTimeout(first);
    clearInterval(timer);
    document.removeEventListener("visibilitychange", lookIfVisible);
  };
}

let showing = false;

async function showTeamMessages() {
  if (showing) return;
  showing = true;
  try {
    const { notifications: messages } = await request<{ notifications: TeamMessage[] }>(
      "GET",
      "/api/hub/notifications",
    );
    const [first] = messages;
    if (!first) return;
    const notified = (await mayNotify()) && (await notifyOf(messages));
    const visible = document.visibilityState === "visible";
    if (visible) toast(`${first.title}：${first.message}`);
    if (notified || visible)
      await request("POST", "/api/hub/notifications", {
        body: { ids: messages.map((message) => message.id) },
      });
  } finally {
    showing = false;
  }
}

async function notifyOf(messages: TeamMessage[]) {
  const shown = messages.map(async ({ title, message, workspaceId }) => {
    try {
      await call("notify_system", { title, body: message, target: { view: "team", workspaceId } });
      return true;
    } catch (error) {
      console.error("[notify] 系统通知发送失败", error);
      return false;
    }
  });
  return (await Promise.all(shown)).every(Boolean);
}
