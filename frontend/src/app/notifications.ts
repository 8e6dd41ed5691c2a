import { request } from "../account/client";
import { mayNotify } from "../desktop/notifications";
import { t } from "../i18n";
import { call, on } from "../native";
import type { NotificationTarget } from "../native/contract";
import { openFromOutside, type ViewKey } from "../navigation";
import { mayManageBilling } from "../service/workspace";
import { session } from "../session/session";
import { toast } from "../ui/toasts";

/**
 * When the user clicks a system notification, opens the view that it is about. Stops when the returned
 * function is called.
 */
export function followNotifications(): () => void {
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
        if (click.id !== lastId) await open(click.target);
        lastId = click.id;
        await call("acknowledge_notification_activation", { id: click.id });
      }
    } catch (error) {
      console.error(t("notify.clickFailed"), error);
    } finally {
      running = false;
    }
  };

  // Look for a click right away: it may have started the application.
  void follow();
  return on("notification-activation", () => void follow());
}

function open(target: NotificationTarget) {
  if (target.view === "announcement") return openFromOutside("overview");
  if (target.view === "recharge" || target.view === "plans")
    return mayManageBilling() ? openFromOutside("billing", target.view) : openFromOutside("overview");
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

/** Shows the messages of the user's teams until the returned function is called. */
export function followTeamMessages(): () => void {
  // Ignore failures: the next run tries again.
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
/** The ids of messages that the user has seen. The account service may still send them as unread. */
const seen = new Set<string>();

async function showTeamMessages() {
  if (showing) return;
  showing = true;
  const { current } = session.get();
  try {
    const { notifications: messages } = await request<{ notifications: TeamMessage[] }>(
      "GET",
      "/api/hub/notifications",
    );
    // Drop the messages if another user has signed in meanwhile.
    if (session.get().current !== current) return;
    const news = messages.filter(({ id }) => !seen.has(id));
    const [first] = news;
    if (first && (await mayNotify())) await Promise.all(news.map(notifyOf));
    // Show one message at a time in the page. The next runs show the others, except those that were already
    // shown as system notifications.
    if (first && document.visibilityState === "visible") {
      toast(`${first.title}：${first.message}`);
      seen.add(first.id);
    }
    const ids = messages.map(({ id }) => id).filter((id) => seen.has(id));
    if (ids.length) await request("POST", "/api/hub/notifications", { body: { ids } });
  } finally {
    showing = false;
  }
}

async function notifyOf({ id, title, message, workspaceId }: TeamMessage) {
  try {
    await call("notify_system", { title, body: message, target: { view: "team", workspaceId } });
    seen.add(id);
  } catch (error) {
    console.error(t("notify.failed"), error);
  }
}
