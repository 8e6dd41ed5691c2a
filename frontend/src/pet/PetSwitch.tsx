import { useEffect, useState } from "react";
import { t } from "../i18n";
import { call } from "../native";
import { textOf } from "../problem";
import { ownWindow } from "../shell";
import { classes } from "../ui/classes";
import { Switch } from "../ui/fields";

/** The switch that shows or hides Mibo, the pet on the desktop. */
export function PetSwitch() {
  const [on, setOn] = useState<boolean | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  useEffect(() => {
    const read = () =>
      void call("desktop_pet_status").then(
        ({ enabled }) => setOn(enabled),
        // Ignore failures: the switch stays as it was.
        () => {},
      );
    read();
    return ownWindow.onFocusChange((focused) => focused && read());
  }, []);

  const change = async (wanted: boolean) => {
    setOn(wanted);
    setFailure(null);
    try {
      setOn((await call("set_desktop_pet_enabled", { enabled: wanted })).enabled);
    } catch (error) {
      setOn(!wanted);
      setFailure(textOf(error));
    }
  };
  return (
    // The switch is invisible until the page knows whether the pet is on. Its space stays reserved, so that
    // nothing moves when the switch appears.
    <div className={classes("px-0.5 min-[900px]:px-1.5", on === null && "invisible")}>
      <div className="flex items-center justify-between gap-2 py-2">
        <span aria-hidden className="hidden truncate min-[900px]:inline">
          {t("pet.switch")}
        </span>
        <Switch bare label={t("pet.switch")} on={on ?? false} onChange={(wanted) => void change(wanted)} />
      </div>
      {failure && (
        <p role="alert" className="pb-2 text-sm text-danger">
          {failure}
        </p>
      )}
    </div>
  );
}
