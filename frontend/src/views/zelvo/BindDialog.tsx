import { useMutation, useQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { request } from "../../account/client";
import { t } from "../../i18n";
import { call } from "../../native";
import { textOf } from "../../problem";
import { Button } from "../../ui/Button";
import { classes } from "../../ui/classes";
import { Dialog } from "../../ui/Dialog";
import { Notice } from "../../ui/Notice";
import { QrCode } from "../../ui/QrCode";
import { Spinner } from "../../ui/Spinner";
import { toast } from "../../ui/toasts";
import { syncGrants } from "../../zelvo/grants";
import { log } from "../../zelvo/log";
import { standby } from "../../zelvo/standby";
import { bindingLookMs, pairingsQuery } from "./data";
import { clock, nameOf } from "./rules";

interface BindCode {
  code: string;
  expiresAt: string | number;
}

async function newCode(): Promise<BindCode> {
  const label = [...(await call("get_machine_label"))].slice(0, 128).join("");
  return request("POST", "/api/remote/pairings/code", { body: { desktopLabel: label } });
}

/** Shows a code that gives a phone access to this computer. Closes once a phone has scanned it. */
export function BindDialog({ onClose }: { onClose: () => void }) {
  const code = useMutation({ mutationKey: ["zelvo-bind-code"], mutationFn: newCode });
  const { mutate: make } = code;
  useEffect(() => make(), [make]);
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1_000);
    return () => clearInterval(timer);
  }, []);

  const { data: pairings } = useQuery({ ...pairingsQuery, refetchInterval: bindingLookMs });
  const phone = pairings?.[0];
  useEffect(() => {
    if (!phone) return;
    const text = t("remote.bind.done", { name: nameOf(phone) });
    log("approve", text);
    toast(text, "accent");
    // Ignore failures: the phone gets access when the list of phones is read the next time.
    if (standby.state.get().status === "running") void syncGrants().catch(() => {});
    onClose();
  }, [phone?.id]);

  const { data, isPending, error } = code;
  const leftMs = data ? new Date(data.expiresAt).getTime() - now : 0;
  const expired = data !== undefined && leftMs <= 0;
  return (
    <Dialog title={t("remote.bind.title")} onClose={onClose}>
      <div className="flex flex-col items-center gap-3 py-2">
        {error ? (
          <Notice tone="danger">{textOf(error)}</Notice>
        ) : (
          <div className="relative grid size-65 place-items-center overflow-hidden rounded-xl border border-line">
            {data ? (
              <div className={classes("size-full", expired && "opacity-15")}>
                <QrCode
                  label={t("remote.bind.code")}
                  text={JSON.stringify({ kind: "zelvo-bind", v: 1, code: data.code })}
                />
              </div>
            ) : (
              <Spinner />
            )}
            {expired && <div className="absolute font-medium text-[#171717]">{t("remote.bind.expired")}</div>}
          </div>
        )}
        {error || expired ? (
          <Button busy={isPending} onClick={() => make()}>
            {t("remote.bind.again")}
          </Button>
        ) : (
          <p role={data ? "timer" : "status"} className="h-8 tabular-nums">
            {data ? t("remote.bind.left", { time: clock(leftMs) }) : t("remote.bind.making")}
          </p>
        )}
      </div>
    </Dialog>
  );
}
