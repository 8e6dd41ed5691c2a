import { useQuery } from "@tanstack/react-query";
import { Smartphone } from "lucide-react";
import { useState } from "react";
import { request } from "../../account/client";
import { failureText } from "../../account/reporter";
import { dayAndTime } from "../../format";
import { t } from "../../i18n";
import { queries } from "../../queries";
import { Answer } from "../../ui/Answer";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { ask } from "../../ui/questions";
import { Row } from "../../ui/Row";
import { Empty } from "../../ui/states";
import { toast } from "../../ui/toasts";
import { removePhone, syncGrants } from "../../zelvo/grants";
import { BindDialog } from "./BindDialog";
import { pairingsQuery } from "./data";
import { nameOf, type Pairing, shortId } from "./rules";

/** The phone that may send tasks to this computer. */
export function PhoneCard({ running }: { running: boolean }) {
  const pairings = useQuery(pairingsQuery);
  const [binding, setBinding] = useState(false);
  const [busy, setBusy] = useState(false);

  const unbind = async (bound: Pairing) => {
    const sure = await ask({
      title: t("remote.phone.unbindTitle"),
      text: t("remote.phone.unbindText", { name: nameOf(bound) }),
      yes: t("remote.phone.unbindYes"),
      danger: true,
    });
    if (!sure) return;
    setBusy(true);
    try {
      const body = { pairingId: bound.id };
      const { revoked } = await request<{ revoked: boolean }>("DELETE", "/api/remote/pairings", { body });
      queries.setQueryData(pairingsQuery.queryKey, []);
      if (!revoked) toast(t("remote.phone.gone"), "warn");
      await removePhone(bound.phoneDeviceId);
      if (running) await syncGrants();
      await queries.invalidateQueries(pairingsQuery);
    } catch (error) {
      toast(failureText(error, "zelvo.unbind"), "danger");
    } finally {
      setBusy(false);
    }
  };

  return (
    <Card title={t("remote.phone")}>
      <Answer query={pairings} failed={t("remote.phone.failed")} heightKey="phone" firstHeight={232}>
        {([phone]) =>
          phone ? (
            <>
              <Row
                label={nameOf(phone)}
                hint={`${shortId(phone.phoneDeviceId, 12)} · ${
                  phone.lastSeenAt
                    ? t("remote.phone.last", { at: dayAndTime(phone.lastSeenAt) })
                    : t("remote.phone.never")
                }`}
              >
                <Button busy={busy} onClick={() => void unbind(phone)}>
                  {t("remote.phone.unbind")}
                </Button>
              </Row>
              <p className="mt-2 text-sm text-ink-faint">{t("remote.phone.note")}</p>
            </>
          ) : (
            <Empty
              icon={<Smartphone size={20} aria-hidden />}
              title={t("remote.phone.none")}
              action={<Button onClick={() => setBinding(true)}>{t("remote.phone.bind")}</Button>}
            >
              {t("remote.phone.noneText")}
            </Empty>
          )
        }
      </Answer>
      {binding && <BindDialog onClose={() => setBinding(false)} />}
    </Card>
  );
}
