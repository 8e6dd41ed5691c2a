import { Activity } from "lucide-react";
import { useEffect, useState } from "react";
import { t } from "../../i18n";
import { call, on } from "../../native";
import type { ProxyEvent } from "../../native/contract";
import { Card } from "../../ui/Card";
import { Badge } from "../../ui/Notice";
import { ReservedSpace } from "../../ui/ReservedSpace";
import { Empty } from "../../ui/states";
import { RequestRow } from "./RequestRow";
import { mostShown, type Request, sentPlain, withEvent } from "./requests";

/** The latest requests that went through the proxy, updated while they run. */
export function LiveRequests() {
  const requests = useRequests();
  return (
    <Card
      title={t("proxy.events.title")}
      action={
        <div className="flex flex-wrap items-center justify-end gap-3 text-sm text-ink-faint">
          {requests && sentPlain(requests) && <Badge tone="warn">{t("proxy.events.plain")}</Badge>}
          {t("proxy.events.recent", { n: mostShown })}
        </div>
      }
    >
      <ReservedSpace heightKey="requests">
        {requests ? <List requests={requests} /> : undefined}
      </ReservedSpace>
    </Card>
  );
}

const List = ({ requests }: { requests: Request[] }) =>
  requests.length === 0 ? (
    <Empty icon={<Activity size={20} aria-hidden />} title={t("proxy.events.none")}>
      {t("proxy.events.empty")}
    </Empty>
  ) : (
    <>
      <p className="-mt-2 mb-2 text-sm text-ink-faint">{t("proxy.row.footnote")}</p>
      <ul className="divide-y divide-line">
        {requests.map((request) => (
          <RequestRow key={`${request.id} ${request.startedAtMs}`} request={request} />
        ))}
      </ul>
    </>
  );

/** Returns the latest requests, or null while those from before the view was opened are being read. */
function useRequests(): Request[] | null {
  const [requests, setRequests] = useState<Request[] | null>(null);
  useEffect(() => {
    const add = (events: ProxyEvent[]) => setRequests((known) => events.reduce(withEvent, known ?? []));
    // Keeps new events until the earlier ones have been read, so that all are added in order. Then null.
    let early: ProxyEvent[] | null = [];
    const stop = on("codex-proxy-event", (event) => (early ? early.push(event) : add([event])));
    call("codex_proxy_recent_events")
      .catch(() => [])
      .then((recent) => {
        add([...recent.reverse(), ...(early ?? [])]);
        early = null;
      });
    return stop;
  }, []);
  return requests;
}
