import { t } from "../i18n";
import { useState } from "react";
import { ActionDialog } from "../ui/ActionDialog";
import { classes } from "../ui/classes";
import { Badge } from "../ui/Notice";
import { deviceActivity, type DeviceLimit, deviceName } from "./rules";

interface Props {
  limit: DeviceLimit;
  onCancel: () => void;
  onConfirm: (deviceId: string) => Promise<void>;
  failureText: (error: unknown) => string;
}

/**
 * Shown when the account is already signed in on as many computers as allowed. The user chooses one of these
 * computers, which is then signed out.
 */
export function DeviceDialog({ limit, onConfirm, ...rest }: Props) {
  const [chosen, setChosen] = useState(limit.devices[0]?.deviceId ?? "");
  return (
    <ActionDialog
      {...rest}
      title={t("devices.title", { n: limit.maxDevices })}
      action={t("devices.action")}
      running={t("devices.running")}
      onAction={() => onConfirm(chosen)}
    >
      <p>{t("devices.text")}</p>
      <div role="radiogroup" aria-label={t("devices.list")} className="mt-4 flex flex-col gap-2">
        {limit.devices.map((device) => (
          <button
            key={device.deviceId}
            type="button"
            role="radio"
            aria-checked={device.deviceId === chosen}
            onClick={() => setChosen(device.deviceId)}
            className={classes(
              "flex items-center justify-between gap-3 rounded-lg border px-4 py-2.5 text-left transition-colors",
              device.deviceId === chosen ? "border-accent bg-accent-soft" : "border-line hover:bg-sunken",
            )}
          >
            <span className="min-w-0">
              <span className="block truncate font-medium text-ink">{deviceName(device)}</span>
              <span className="block text-sm text-ink-faint">{deviceActivity(device)}</span>
            </span>
            <Badge tone={device.online ? "accent" : "neutral"}>
              {t(device.online ? "devices.online" : "devices.offline")}
            </Badge>
          </button>
        ))}
      </div>
    </ActionDialog>
  );
}
