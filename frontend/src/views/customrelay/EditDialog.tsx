import { Eye, EyeOff } from "lucide-react";
import { useEffect, useState } from "react";
import { failureText } from "../../account/reporter";
import { t } from "../../i18n";
import { call } from "../../native";
import type { CustomRelayServiceSummary } from "../../native/contract";
import { askToDiscard, useLeaveGuard } from "../../navigation";
import { nameOf, signedInUserId } from "../../relays/services";
import { ActionDialog } from "../../ui/ActionDialog";
import { IconButton } from "../../ui/Button";
import { TextField } from "../../ui/fields";
import { showServices } from "./actions";
import { longestName, nameLength, nameProblem } from "./rules";

interface Props {
  /** Null for a new service. */
  service: CustomRelayServiceSummary | null;
  onClose: () => void;
  onSaved: (service: CustomRelayServiceSummary) => void;
}

export function EditDialog({ service, onClose, onSaved }: Props) {
  const stored = {
    name: service?.name ?? "",
    baseUrl: service?.baseUrl ?? "",
    websiteUrl: service?.websiteUrl ?? "",
  };
  const [form, setForm] = useState(stored);
  const [storedKey, setStoredKey] = useState("");
  const [key, setKey] = useState("");
  const [keyShown, setKeyShown] = useState(false);
  const withKey = !service?.oauth;

  useEffect(() => {
    if (!service?.hasApiKey) return;
    // Ignore failures: the field for the API key then stays empty, and saving keeps the stored key.
    void call("read_custom_relay_secret", { ownerUserId: signedInUserId(), id: service.id })
      .then(({ apiKey }) => {
        setStoredKey(apiKey);
        setKey((typed) => typed || apiKey);
      })
      .catch(() => {});
  }, [service]);

  const changed = key !== storedKey || JSON.stringify(form) !== JSON.stringify(stored);
  useLeaveGuard({ unsaved: changed });
  const leave = async () => {
    if (!changed || (await askToDiscard())) onClose();
  };
  const save = async () => {
    const apiKey = key.trim() && key !== storedKey ? key : null;
    const config = { id: service?.id ?? null, ...form, apiKey };
    const { id, summary } = await call("save_custom_relay_config", { ownerUserId: signedInUserId(), config });
    showServices(summary);
    onClose();
    const saved = summary.services.find((each) => each.id === id);
    if (saved && service) onSaved(saved);
  };

  // Check the name only if the user has changed it, because imported names may be longer than allowed here.
  const problem = form.name === stored.name ? null : nameProblem(form.name);
  const field = (name: keyof typeof form) => ({
    value: form[name],
    onChange: (value: string) => setForm({ ...form, [name]: value }),
  });
  return (
    <ActionDialog
      title={service ? t("customRelay.editNamed", { name: nameOf(service) }) : t("customRelay.addService")}
      action={t("common.save")}
      disabled={!form.name.trim() || !form.baseUrl.trim() || problem !== null}
      failureText={(error) => failureText(error, "customRelay.save")}
      onCancel={() => void leave()}
      onAction={save}
    >
      <div className="flex flex-col gap-5">
        <TextField
          label={t("customRelay.name")}
          {...field("name")}
          problem={problem}
          hint={t("customRelay.nameCount", { count: nameLength(form.name), max: longestName })}
        />
        {withKey && (
          <>
            <TextField
              label={t("customRelay.baseUrl")}
              placeholder="https://"
              hint={t("customRelay.baseUrlHint")}
              spellCheck={false}
              {...field("baseUrl")}
            />
            <TextField
              label={t("customRelay.key")}
              type={keyShown ? "text" : "password"}
              autoComplete="off"
              spellCheck={false}
              value={key}
              onChange={setKey}
              hint={service?.hasApiKey && !key ? t("customRelay.keySaved") : null}
              trailing={
                <IconButton
                  className="size-9"
                  label={t(keyShown ? "customRelay.keyHide" : "customRelay.keyShow")}
                  icon={keyShown ? <EyeOff size={16} aria-hidden /> : <Eye size={16} aria-hidden />}
                  onClick={() => setKeyShown(!keyShown)}
                />
              }
            />
          </>
        )}
        <TextField
          label={t("customRelay.website")}
          placeholder="https://"
          spellCheck={false}
          {...field("websiteUrl")}
        />
      </div>
    </ActionDialog>
  );
}
