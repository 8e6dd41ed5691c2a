import { Page } from "../../ui/Page";
import { t } from "../../i18n";
import { Diagnostics } from "./Diagnostics";
import { useSituation } from "./data";
import { LogCard } from "./LogCard";
import { PhoneCard } from "./PhoneCard";
import { ProjectsCard } from "./ProjectsCard";
import { ReachCard } from "./ReachCard";

/** Lets the user's phone work with Codex on this computer. */
export default function RemoteControlCard() {
  const now = useSituation();
  return (
    <Page title={t("nav.zelvo")} intro={t("remote.intro")}>
      <ReachCard now={now} />
      <PhoneCard running={now.status === "running"} />
      <ProjectsCard allowed={now.projects} />
      <Diagnostics now={now} />
      <LogCard now={now} />
    </Page>
  );
}
