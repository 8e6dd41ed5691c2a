import { t } from "../../i18n";
import { openView } from "../../navigation";
import {
  earlierConversationsSeen,
  useConversationsLeft,
  useEarlierConversations,
} from "../../service/conversations";
import { Button } from "../../ui/Button";
import { Notice } from "../../ui/Notice";
import { useWatched } from "../../watched";

/** Tells the user about threads that Codex doesn't list at the moment. */
export function Conversations() {
  const earlier = useEarlierConversations().data?.active;
  const seen = useWatched(earlierConversationsSeen);
  const left = useConversationsLeft();
  if (left) return <Notice tone="warn">{t("conversations.left", { count: left })}</Notice>;
  if (!earlier || seen) return null;
  return (
    <Notice action={<Button onClick={() => openView("connection")}>{t("conversations.show")}</Button>}>
      {t("conversations.earlier", { count: earlier })}
    </Notice>
  );
}
