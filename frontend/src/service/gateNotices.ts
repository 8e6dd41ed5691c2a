import { mayNotify } from "../desktop/notifications";
import { t } from "../i18n";
import { call, on } from "../native";
import type { NotificationView, ProxyGateEvent } from "../native/contract";
import { queries } from "../queries";
import { OfUser } from "../session/session";
import { tell } from "../ui/questions";
import { toast } from "../ui/toasts";
import { mayManageBilling } from "./workspace";

interface Notice {
  title: string;
  body: string;
  /** The view that opens when the user clicks the system's notification. */
  target: NotificationView;
  /** A short text for the page. Notices about the account's safety have none: they open a dialog. */
  toast?: string;
}

/** Returns the notice for a message of Korvel's service, or null if the user needn't know. */
function noticeOf({ code, from_model: from, to_model: to }: ProxyGateEvent): Notice | null {
  switch (code) {
    case "usage_limit_reached":
      return {
        title: t("gate.usageLimit.title"),
        body: t(mayManageBilling() ? "gate.usageLimit.body" : "gate.usageLimit.bodyTeam"),
        toast: t(mayManageBilling() ? "gate.usageLimit.toast" : "gate.usageLimit.toastTeam"),
        target: "recharge",
      };
    case "model_entitlement_downgraded":
      if (!from || !to) return null;
      return {
        title: t("gate.modelEntitlement.title"),
        body: t("gate.modelEntitlement.body", { from, to }),
        toast: t("gate.modelEntitlement.toast", { from, to }),
        target: "recharge",
      };
    case "invalid_prompt":
      return { title: t("gate.invalidPrompt.title"), body: t("gate.invalidPrompt.body"), target: "overview" };
    case "content_policy_blocked":
      return { title: t("gate.contentPolicy.title"), body: t("gate.contentPolicy.body"), target: "overview" };
    case "cyber_policy":
      return { title: t("gate.cyberPolicy.title"), body: t("gate.cyberPolicy.body"), target: "overview" };
    case "account_disabled":
      return {
        title: t("gate.accountDisabled.title"),
        body: t("gate.accountDisabled.body"),
        target: "overview",
      };
    default:
      return null;
  }
}

export interface Risk {
  code: string;
  title: string;
  body: string;
  requestId: string | null;
}

/** The unread notices about the account's safety, at most one of each kind. */
export const risks = new OfUser<readonly Risk[]>([]);

const entitlementKey = "korvel.modelEntitlementNoticed";

export function followGateNotices(): () => void {
  return on("codex-proxy-gate", (event) => {
    const notice = noticeOf(event);
    if (!notice) return;
    showInPage(event, notice);
    notify(notice).catch((error) => console.error(t("notify.failed"), error));
  });
}

function showInPage({ code, request_id: requestId = null }: ProxyGateEvent, notice: Notice) {
  const { title, body } = notice;
  if (code === "usage_limit_reached") void queries.invalidateQueries({ queryKey: ["account"] });
  if (!notice.toast) {
    if (!risks.get().some((risk) => risk.code === code))
      risks.set([...risks.get(), { code, title, body, requestId }]);
  } else if (code === "model_entitlement_downgraded" && !localStorage.getItem(entitlementKey)) {
    localStorage.setItem(entitlementKey, "1");
    void tell({ title, text: body });
  } else toast(notice.toast, "warn");
}

async function notify({ title, body, target: view }: Notice) {
  if (await mayNotify()) await call("notify_system", { title, body, target: { view } });
}
