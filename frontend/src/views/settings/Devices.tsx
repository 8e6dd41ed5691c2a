import { useQuery } from "@tanstack/react-query";
import { Monitor, RotateCw, Smartphone } from "lucide-react";
import { useState } from "react";
import { request } from "../../account/client";
import { dayAndTime } from "../../format";
import { t } from "../../i18n";
import { queries } from "../../queries";
import { deviceId } from "../../session/device";
import { type Device as Computer, deviceName } from "../../signin/rules";
import { ActionDialog } from "../../ui/ActionDialog";
import { Answer } from "../../ui/Answer";
import { Button, IconButton } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Badge } from "../../ui/Notice";
import { Row } from "../../ui/Row";

interface Device extends Computer {
  kind: "desktop" | "mobile";
}

interface Answered {
  devices: Device[];
  maxDesktopDevices?: number;
  /** Older versions of the account service send this instead of `maxDesktopDevices`. */
  maxDevices?: number;
}

const query = {
  queryKey: ["account", "devices"],
  queryFn: () => request<Answered>("GET", "/api/account/devices"),
};

export function DevicesCard() {
  const devices = useQuery(query);
  const thisDeviceId = useQuery({ queryKey: ["device-id"], queryFn: deviceId, staleTime: Infinity }).data;
  const [leaving, setLeaving] = useState<Device | null>(null);
  const readAgain = () => queries.invalidateQueries(query);
  const most = devices.data?.maxDesktopDevices ?? devices.data?.maxDevices ?? 2;
  return (
    <Card
      title={t("settings.devices.title")}
      action={
        <IconButton
          label={t("settings.devices.refresh")}
          icon={
            <RotateCw size={16} aria-hidden className={devices.isFetching ? "animate-spin" : undefined} />
          }
          disabled={devices.isFetching}
          onClick={() => void readAgain()}
        />
      }
    >
      <p className="-mt-3 mb-2 text-sm text-ink-faint">{t("settings.devices.most", { most })}</p>
      <Answer
        query={devices}
        failed={t("settings.devices.failed")}
        heightKey="settings.devices"
        firstHeight={54}
      >
        {({ devices }) => (
          <div className="divide-y divide-line">
            {devices.map((device) => (
              <Row
                key={`${device.kind} ${device.deviceId}`}
                label={
                  <div className="flex items-center gap-2">
                    {device.kind === "mobile" ? (
                      <Smartphone size={16} aria-label={t("settings.devices.mobile")} className="shrink-0" />
                    ) : (
                      <Monitor size={16} aria-label={t("settings.devices.desktop")} className="shrink-0" />
                    )}
                    <div className="truncate">{deviceName(device)}</div>
                    {device.deviceId === thisDeviceId && (
                      <Badge tone="accent">{t("settings.devices.current")}</Badge>
                    )}
                  </div>
                }
                hint={[loginAt(device), activity(device)].filter(Boolean).join(" · ")}
              >
                {device.deviceId !== thisDeviceId && (
                  <Button onClick={() => setLeaving(device)}>{t("settings.devices.revoke")}</Button>
                )}
              </Row>
            ))}
          </div>
        )}
      </Answer>
      {leaving && (
        <ActionDialog
          title={t("settings.devices.revokeTitle", { name: deviceName(leaving) })}
          action={t("settings.devices.revoke")}
          danger
          onCancel={() => setLeaving(null)}
          onAction={async () => {
            const { kind, deviceId } = leaving;
            await request("DELETE", "/api/account/devices", { body: { kind, deviceId } });
            setLeaving(null);
            await readAgain();
          }}
        >
          {t("settings.devices.revokeText")}
        </ActionDialog>
      )}
    </Card>
  );
}

const loginAt = ({ createdAt }: Device) =>
  createdAt && t("settings.devices.loginAt", { time: dayAndTime(createdAt) });

function activity({ kind, online, lastSeenAt }: Device) {
  if (kind === "mobile") return t("settings.devices.mobileActive");
  if (!lastSeenAt) return t("settings.devices.neverSeen");
  return t(online ? "settings.devices.onlineAt" : "settings.devices.lastSeen", {
    time: dayAndTime(lastSeenAt),
  });
}
