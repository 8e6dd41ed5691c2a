import { useQuery } from "@tanstack/react-query";
import { Pencil, ReceiptText, Trash2 } from "lucide-react";
import { type Ref, useState } from "react";
import { invoicesQuery, type StoredTitle, titleService, titlesOf } from "../../account/invoices";
import { failureText } from "../../account/reporter";
import { t } from "../../i18n";
import { queries } from "../../queries";
import { workspaceId } from "../../session/session";
import { ActionDialog } from "../../ui/ActionDialog";
import { Answer } from "../../ui/Answer";
import { Button, IconButton } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Badge } from "../../ui/Notice";
import { Row } from "../../ui/Row";
import { Empty } from "../../ui/states";
import { toast } from "../../ui/toasts";
import { useWatched } from "../../watched";
import { TitleDialog } from "./TitleDialog";

export function InvoicesCard({ ref }: { ref?: Ref<HTMLDivElement> }) {
  const query = invoicesQuery(useWatched(workspaceId));
  const overview = useQuery(query);
  const [editing, setEditing] = useState<StoredTitle | "new" | null>(null);
  const [removing, setRemoving] = useState<StoredTitle | null>(null);
  const titles = overview.data ? titlesOf(overview.data) : [];
  const readAgain = () => queries.invalidateQueries(query);

  const makeDefault = async ({ id }: StoredTitle) => {
    try {
      await titleService.makeDefault(id);
    } catch (error) {
      toast(failureText(error, "settings.invoiceDefault"), "danger");
    }
    await readAgain();
  };
  return (
    <div ref={ref} className="scroll-mt-4">
      <Card
        title={
          <>
            {t("settings.invoice.title")}
            {titles.length > 0 && <span className="ml-2 text-ink-faint">{titles.length}</span>}
          </>
        }
        action={<Button onClick={() => setEditing("new")}>{t("settings.invoice.add")}</Button>}
      >
        <Answer query={overview} failed={t("settings.invoice.failed")} heightKey="settings.invoices">
          {() =>
            titles.length === 0 ? (
              <Empty icon={<ReceiptText size={20} aria-hidden />} title={t("settings.invoice.none")}>
                {t("settings.invoice.noneText")}
              </Empty>
            ) : (
              <div className="divide-y divide-line">
                {titles.map((title) => (
                  <Row
                    key={title.id}
                    label={
                      <div className="flex items-center gap-2">
                        <div className="truncate">{title.name}</div>
                        {title.isDefault && <Badge tone="accent">{t("settings.invoice.default")}</Badge>}
                      </div>
                    }
                    hint={[t(kindOf(title)), title.taxNo].filter(Boolean).join(" · ")}
                  >
                    {!title.isDefault && (
                      <Button look="quiet" onClick={() => void makeDefault(title)}>
                        {t("settings.invoice.makeDefault")}
                      </Button>
                    )}
                    <IconButton
                      label={t("settings.invoice.edit")}
                      icon={<Pencil size={16} aria-hidden />}
                      onClick={() => setEditing(title)}
                    />
                    <IconButton
                      label={t("common.delete")}
                      icon={<Trash2 size={16} aria-hidden />}
                      onClick={() => setRemoving(title)}
                    />
                  </Row>
                ))}
              </div>
            )
          }
        </Answer>
      </Card>
      {editing && (
        <TitleDialog
          title={editing === "new" ? null : editing}
          onClose={() => setEditing(null)}
          onSaved={readAgain}
        />
      )}
      {removing && (
        <ActionDialog
          title={t("settings.invoice.deleteTitle", { name: removing.name })}
          action={t("common.delete")}
          danger
          onCancel={() => setRemoving(null)}
          onAction={async () => {
            await titleService.remove(removing.id);
            setRemoving(null);
            await readAgain();
          }}
        >
          {t("settings.invoice.deleteText")}
        </ActionDialog>
      )}
    </div>
  );
}

const kindOf = ({ kind, invoiceType }: StoredTitle) =>
  kind === "personal"
    ? "settings.invoice.personal"
    : invoiceType === "special"
      ? "settings.invoice.special"
      : "settings.invoice.general";
