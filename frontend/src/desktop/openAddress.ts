import { t } from "../i18n";
import { opener } from "../shell";
import { copyText } from "../ui/copy";

/** Opens a page in the browser. Where that fails the user can still paste the address somewhere. */
export const openAddress = (url: string) =>
  opener.openUrl(url).catch(() => copyText(url, t("browser.addressCopied"), t("browser.failed")));
