import { t } from "../i18n";
import { chosenRelayService, injections, relayMode } from "../relays/choice";
import { ownWindow } from "../shell";
import { storedTexts } from "../watched";
import { korvelService } from "./control";

/** Shows in the window's title whether relay services answer Codex, until the returned function is called. */
export function showRelayServiceInTitle(): () => void {
  let shown = "Korvel";
  const show = (title: string, custom: boolean) => {
    if (title === shown) return;
    shown = title;
    if (custom) document.documentElement.dataset.relaySource = "custom";
    else delete document.documentElement.dataset.relaySource;
    // Ignore failures: the page shows the same information.
    ownWindow.setTitle(title).catch(() => {});
  };
  const look = () => {
    if (korvelService.isChanging()) return;
    const active = korvelService.isActive();
    const chosen = chosenRelayService();
    if (active && relayMode() === "inject" && Object.keys(injections()).length > 0)
      show(t("relayMode.windowTitleInject"), true);
    else if (active && relayMode() === "exclusive" && chosen)
      show(t("relayMode.windowTitle", { name: chosen.label }), true);
    else show("Korvel", false);
  };
  look();
  const undo = [korvelService.state.watch(look), storedTexts.watch(look)];
  return () => {
    undo.forEach((stop) => stop());
    show("Korvel", false);
  };
}
