import { useMutation } from "@tanstack/react-query";
import { Gauge, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { failureText } from "../../account/reporter";
import { routes } from "../../account/routes/client";
import { customPrefix, originOf, routesOf } from "../../account/routes/rules";
import type { Measurement } from "../../account/routes/state";
import { t } from "../../i18n";
import { ActionDialog } from "../../ui/ActionDialog";
import { Button, IconButton } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { TextField } from "../../ui/fields";
import { Badge, Notice } from "../../ui/Notice";
import { Row } from "../../ui/Row";
import { useWatched } from "../../watched";
import { routeName } from "./diagnostics";

/** The network routes to Korvel's service: which one is in use, and how the user can change that. */
export function RoutesCard() {
  const { state, measurements } = useWatched(routes.view);
  const [adding, setAdding] = useState(false);
  const act = useMutation({ mutationFn: (action: () => Promise<unknown>) => action() });
  const preferences = state?.preferences;
  if (!preferences)
    return (
      <Card title={t("conn.route.title")}>
        <p className="text-ink-soft">{t("conn.route.failed")}</p>
      </Card>
    );

  const { manualId } = preferences;
  const all = routesOf(preferences);
  const inUse = all.find((route) => originOf(route) === state.origin);
  const main = all.find((route) => route.primary)!;
  const button = { disabled: act.isPending };
  return (
    <Card
      title={t("conn.route.title")}
      action={
        <div className="flex gap-2">
          {manualId && (
            <Button look="quiet" {...button} onClick={() => act.mutate(() => routes.choose(null))}>
              {t("conn.route.backToAuto")}
            </Button>
          )}
          <Button
            icon={<Gauge size={15} aria-hidden />}
            busy={act.isPending}
            onClick={() => act.mutate(() => routes.measure())}
          >
            {t("conn.route.measure")}
          </Button>
        </div>
      }
    >
      {manualId && !all.some((route) => route.id === manualId) && (
        <Notice tone="warn" className="mb-3">
          {t("conn.route.missing")}
        </Notice>
      )}
      {inUse && !inUse.primary && !manualId && (
        <Notice className="mb-3">
          <strong className="font-medium">{t("conn.endpoint.backupTitle")}</strong>
          {/* Say why the backup is in use: the main route is slower, or doesn't answer. */}
          <p>
            {t(
              measurements[originOf(main)]?.ms != null
                ? "conn.endpoint.backupFaster"
                : "conn.endpoint.backupDesc",
            )}
          </p>
        </Notice>
      )}
      <div className="divide-y divide-line">
        {all.map((route) => {
          const measured = measurements[originOf(route)];
          const pinned = route.id === manualId;
          const overridden = pinned && route !== inUse;
          return (
            <Row
              key={route.id}
              label={
                <div className="flex items-center gap-2">
                  <div className="truncate">{routeName(route)}</div>
                  {route === inUse && <Badge tone="accent">{t("conn.route.inUse")}</Badge>}
                  {pinned && <Badge>{t("conn.route.pinned")}</Badge>}
                </div>
              }
              hint={overridden ? t("conn.route.manualOverriddenInline") : latency(measured)}
            >
              {!pinned && all.length > 1 && (
                <Button look="quiet" {...button} onClick={() => act.mutate(() => routes.choose(route.id))}>
                  {t("conn.route.switchTo")}
                </Button>
              )}
              {route.id.startsWith(customPrefix) && (
                <IconButton
                  {...button}
                  label={t("conn.route.remove", { name: route.name })}
                  icon={<Trash2 size={16} aria-hidden />}
                  onClick={() => act.mutate(() => routes.removeCustom(route.id))}
                />
              )}
            </Row>
          );
        })}
      </div>
      {act.error && (
        <Notice tone="danger" className="mt-3">
          {failureText(act.error, "routes")}
        </Notice>
      )}
      <Button
        look="quiet"
        {...button}
        className="mt-3 -ml-3"
        icon={<Plus size={15} aria-hidden />}
        onClick={() => setAdding(true)}
      >
        {t("conn.route.add")}
      </Button>
      {adding && <AddDialog onClose={() => setAdding(false)} />}
    </Card>
  );
}

function latency(measured?: Measurement) {
  if (!measured) return t("conn.route.notMeasured");
  const { ms, from } = measured;
  if (ms === null) return t("conn.route.lastProbeFailed");
  return t(from === "heartbeat" ? "conn.route.heartbeatLatency" : "conn.route.lastLatency", { ms });
}

function AddDialog({ onClose }: { onClose: () => void }) {
  const [name, setName] = useState("");
  const [address, setAddress] = useState("");
  return (
    <ActionDialog
      title={t("conn.route.add")}
      action={t("conn.route.add")}
      disabled={!name.trim() || !address.trim()}
      onCancel={onClose}
      onAction={async () => {
        await routes.addCustom(name, address);
        onClose();
      }}
    >
      <div className="flex flex-col gap-4">
        <TextField label={t("conn.route.name")} maxLength={40} value={name} onChange={setName} />
        <TextField
          label={t("conn.route.address")}
          placeholder="https://"
          hint={t("conn.route.addressHint")}
          value={address}
          onChange={setAddress}
        />
      </div>
    </ActionDialog>
  );
}
