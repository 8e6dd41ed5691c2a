import { useEffect, useRef } from "react";
import { t } from "../../i18n";
import type { ViewProps } from "../../navigation";
import { Page } from "../../ui/Page";
import { CheckCard } from "./CheckCard";
import { CodexCard } from "./CodexCard";
import { RoutesCard } from "./RoutesCard";
import { UpstreamCard } from "./UpstreamCard";

export default function Connection({ target }: ViewProps) {
  const upstream = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (target === "upstream-status") upstream.current?.scrollIntoView();
  }, [target]);
  return (
    <Page title={t("connection.title")} intro={t("connection.intro")}>
      <CheckCard />
      <CodexCard />
      <RoutesCard />
      <div ref={upstream} className="scroll-mt-4">
        <UpstreamCard />
      </div>
    </Page>
  );
}

declare module "../../navigation" {
  interface Views {
    connection: true;
  }
}
