import { t } from "../i18n";
import { opener } from "../shell";
import { toast } from "../ui/toasts";

/** Opens a page in the browser. If that fails, shows the user its address. */
export const openAddress = (url: string) =>
  opener.openUrl(url).catch(() => toast(t("browser.failed", { url }), "warn"));
