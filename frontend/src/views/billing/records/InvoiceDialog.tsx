import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { request } from "../../../account/client";
import { invoicesQuery, normalised, type StoredTitle, titlesOf } from "../../../account/invoices";
import { yuan } from "../../../format";
import { t } from "../../../i18n";
import { openView } from "../../../navigation";
import { workspaceId } from "../../../session/session";
import { ActionDialog } from "../../../ui/ActionDialog";
import { Answer } from "../../../ui/Answer";
import { Button, TextButton } from "../../../ui/Button";
import { Select } from "../../../ui/fields";
import { Notice } from "../../../ui/Notice";
import { useWatched } from "../../../watched";

interface Props {
  orderIds: string[];
  totalFen: number;
  /** Called with the id of the new application for an invoice. */
  onDone: (application: string) => void;
  onClose: () => void;
}

/** Requests one invoice for all the chosen payments. */
export function InvoiceDialog({ orderIds, totalFen, onDone, onClose }: Props) {
  const overview = useQuery(invoicesQuery(useWatched(workspaceId)));
  const [picked, setPicked] = useState<string | null>(null);
  const chosen = picked ?? overview.data?.title?.id;
  const titles = overview.data ? titlesOf(overview.data) : [];
  const title =
    titles.find(({ id }) => id === chosen) ?? titles.find(({ isDefault }) => isDefault) ?? titles[0];
  const toTitles = () => {
    onClose();
    void openView("settings", "invoice");
  };
  const apply = async () => {
    const body = { orderIds, title: normalised(title!), saveAsDefault: false };
    onDone((await request<{ id: string }>("POST", "/api/billing/invoices", { body })).id);
  };
  return (
    <ActionDialog
      title={t("invoices.dialog")}
      action={t("invoices.submit")}
      running={t("invoices.submitting")}
      disabled={!overview.data?.enabled || !title || orderIds.length === 0}
      onAction={apply}
      onCancel={onClose}
    >
      <p className="mb-4 tabular-nums">
        {t("invoices.sum", { count: orderIds.length, amount: yuan(totalFen) })}
      </p>
      <Answer query={overview} failed={t("invoices.failed")} offline={t("history.offline")}>
        {({ enabled }) =>
          title ? (
            <>
              <Select
                label={t("invoices.title")}
                value={title.id}
                options={titles.map((each) => ({ value: each.id, label: optionOf(each) }))}
                onChange={setPicked}
              />
              <div className="mt-2 flex justify-between gap-4 text-sm">
                <div className="select-text">
                  {title.kind === "company" ? `${t(typeOf(title))} · ${title.taxNo}` : t("invoices.personal")}
                </div>
                <TextButton onClick={toTitles}>{t("invoices.manageTitles")}</TextButton>
              </div>
              <Notice className="mt-4">{t(enabled ? "invoices.note" : "invoices.closedText")}</Notice>
            </>
          ) : (
            <div className="text-center">
              <h3 className="text-ink">{t("invoices.noTitle")}</h3>
              <p className="my-2">{t("invoices.noTitleText")}</p>
              <Button onClick={toTitles}>{t("invoices.addTitle")}</Button>
            </div>
          )
        }
      </Answer>
    </ActionDialog>
  );
}

export const typeOf = ({ invoiceType }: Pick<StoredTitle, "invoiceType">) =>
  invoiceType === "special" ? "invoices.special" : "invoices.general";

const optionOf = (title: StoredTitle) =>
  [title.name, title.kind === "company" && t(typeOf(title)), title.isDefault && t("invoices.default")]
    .filter(Boolean)
    .join(" · ");
