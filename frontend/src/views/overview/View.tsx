import { useQuery } from "@tanstack/react-query";
import { Megaphone } from "lucide-react";
import { request } from "../../account/client";
import { day } from "../../format";
import { t } from "../../i18n";
import { Answer } from "../../ui/Answer";
import { Card } from "../../ui/Card";
import { LongList } from "../../ui/LongList";
import { Page } from "../../ui/Page";
import { Empty } from "../../ui/states";
import { AccountCard } from "./AccountCard";
import { ServiceCard } from "./ServiceCard";
import { TodayCard } from "./TodayCard";
import { UnlistedThreads } from "./UnlistedThreads";

interface Announcement {
  id: string;
  title: string;
  body: string;
  createdAt: string;
}

export default function Overview() {
  return (
    <Page title={t("nav.overview")}>
      <ServiceCard />
      <div className="grid gap-4 min-[900px]:grid-cols-2">
        <AccountCard />
        <TodayCard />
      </div>
      {/* This notice can appear at any time. Keep it below all buttons, so that it doesn't move them. */}
      <UnlistedThreads />
      <Announcements />
    </Page>
  );
}

function Announcements() {
  const announcements = useQuery({
    queryKey: ["announcements"],
    queryFn: () => request<{ items: Announcement[] }>("GET", "/api/announcements", { needs: { items: [] } }),
  });
  return (
    <Card title={t("announcements.title")}>
      <Answer query={announcements} failed={t("announcements.failed")}>
        {({ items }) =>
          items.length === 0 ? (
            <Empty icon={<Megaphone size={20} aria-hidden />} title={t("announcements.none")}>
              {t("announcements.noneText")}
            </Empty>
          ) : (
            <LongList
              itemHeight={90}
              className="divide-y divide-line border-line py-3 not-last:border-b first:pt-0 last:pb-0"
            >
              {items.map(({ id, title, body, createdAt }) => (
                <li key={id} className="py-3 first:pt-0 last:pb-0">
                  <div className="flex items-baseline justify-between gap-4">
                    <h3>{title}</h3>
                    <time dateTime={createdAt} className="shrink-0 text-sm text-ink-faint">
                      {day(createdAt)}
                    </time>
                  </div>
                  <p className="mt-0.5 text-ink-soft whitespace-pre-line">{body}</p>
                </li>
              ))}
            </LongList>
          )
        }
      </Answer>
    </Card>
  );
}

declare module "../../navigation" {
  interface Views {
    overview: true;
  }
}
