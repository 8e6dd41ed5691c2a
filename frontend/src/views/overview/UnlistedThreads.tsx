import { t } from "../../i18n";
import { openView } from "../../navigation";
import { earlierThreadsSeen, useEarlierThreads, useThreadsLeft } from "../../service/threads";
import { Button } from "../../ui/Button";
import { Notice } from "../../ui/Notice";
import { useWatched } from "../../watched";

/** Codex lists only the threads of the provider that it uses. Tells the user how many others there are. */
export function UnlistedThreads() {
  const earlier = useEarlierThreads().data?.active;
  const seen = useWatched(earlierThreadsSeen);
  const left = useThreadsLeft();
  if (left) return <Notice tone="warn">{t("threads.left", { count: left })}</Notice>;
  if (!earlier || seen) return null;
  return (
    <Notice action={<Button onClick={() => openView("connection")}>{t("threads.show")}</Button>}>
      {t("threads.earlier", { count: earlier })}
    </Notice>
  );
}
