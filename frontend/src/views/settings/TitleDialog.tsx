import { useState } from "react";
import {
  type InvoiceTitle,
  normalised,
  type StoredTitle,
  titleService,
  wrongFields,
} from "../../account/invoices";
import { t } from "../../i18n";
import { ActionDialog } from "../../ui/ActionDialog";
import { TextField } from "../../ui/fields";
import { SegmentedControl } from "../../ui/SegmentedControl";

const empty: InvoiceTitle = {
  kind: "company",
  invoiceType: "general",
  name: "",
  taxNo: "",
  email: "",
  address: "",
  phone: "",
  bankName: "",
  bankAccount: "",
};

interface Props {
  /** The invoice title (a recipient's name, tax number and address) to edit. Null for a new one. */
  title: StoredTitle | null;
  onClose: () => void;
  onSaved: () => Promise<unknown>;
}

export function TitleDialog({ title, onClose, onSaved }: Props) {
  const [form, setForm] = useState<InvoiceTitle>({ ...empty, ...title });
  const [left, setLeft] = useState<ReadonlySet<string>>(new Set());
  const ready = normalised(form);
  const wrong = wrongFields(ready);
  const company = form.kind === "company";
  const special = company && form.invoiceType === "special";

  type TextKey = Exclude<keyof InvoiceTitle, "kind" | "invoiceType">;
  const field = (key: TextKey, optional = false) => (
    <TextField
      label={t(`settings.invoice.field.${key}`)}
      value={form[key]}
      onChange={(value) => setForm({ ...form, [key]: value })}
      onBlur={() => setLeft(new Set([...left, key]))}
      placeholder={optional ? t("settings.invoice.optional") : undefined}
      // Don't show a mistake before the user has left the field.
      problem={
        left.has(key) && form[key] && wrong.includes(key)
          ? t(`settings.invoice.rule.${key as Exclude<TextKey, "email">}`)
          : null
      }
    />
  );
  const save = async () => {
    await titleService.save(ready, title?.id);
    onClose();
    await onSaved();
  };
  return (
    <ActionDialog
      title={t(title ? "settings.invoice.edit" : "settings.invoice.add")}
      action={t("common.save")}
      disabled={wrong.length > 0}
      onCancel={onClose}
      onAction={save}
    >
      <div className="flex flex-col gap-5">
        <div className="flex flex-wrap gap-3">
          <SegmentedControl
            label={t("settings.invoice.kind")}
            value={form.kind}
            onChange={(kind) => setForm({ ...form, kind })}
            options={[
              { value: "company", label: t("settings.invoice.company") },
              { value: "personal", label: t("settings.invoice.personal") },
            ]}
          />
          {company && (
            <SegmentedControl
              label={t("settings.invoice.type")}
              value={form.invoiceType}
              onChange={(invoiceType) => setForm({ ...form, invoiceType })}
              options={[
                { value: "general", label: t("settings.invoice.generalShort") },
                { value: "special", label: t("settings.invoice.specialShort") },
              ]}
            />
          )}
        </div>
        {field("name")}
        {company && field("taxNo")}
        {special && (
          <>
            {field("address")}
            {field("phone")}
            {field("bankName")}
            {field("bankAccount")}
          </>
        )}
        {field("email", true)}
      </div>
    </ActionDialog>
  );
}
