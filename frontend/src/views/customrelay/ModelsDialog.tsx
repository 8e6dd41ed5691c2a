import { useQuery } from "@tanstack/react-query";
import { ChevronDown, Plus, X } from "lucide-react";
import { useState } from "react";
import { defaultModelsQuery, storedModels } from "../../catalog/defaultModels";
import { t } from "../../i18n";
import type { CustomRelayServiceSummary, ModelReasoning } from "../../native/contract";
import { askToDiscard, useLeaveGuard } from "../../navigation";
import { injections } from "../../relays/choice";
import { type Injection, noInjection, reasoningEfforts } from "../../relays/injection";
import { hostOf, nameOf } from "../../relays/services";
import { ActionDialog } from "../../ui/ActionDialog";
import { Button, IconButton } from "../../ui/Button";
import { classes } from "../../ui/classes";
import { Switch, TextField } from "../../ui/fields";
import { Spinner } from "../../ui/Spinner";
import { setModels } from "./actions";
import { offeredModelsQuery } from "./TestDialog";

const mostOffered = 24;

/** Lets the user choose which models of a relay service are in Codex's menu. */
export function ModelsDialog({
  service,
  onClose,
}: {
  service: CustomRelayServiceSummary;
  onClose: () => void;
}) {
  const stored = injections()[service.slugKey] ?? noInjection;
  const [injection, setInjection] = useState<Injection>(stored);
  const [typed, setTyped] = useState("");
  const defaults = useQuery(defaultModelsQuery).data ?? storedModels();
  const { enabled, customModels, modelReasoning } = injection;
  const changed = JSON.stringify(injection) !== JSON.stringify(stored);
  useLeaveGuard({ unsaved: changed });
  const leave = async () => {
    if (!changed || (await askToDiscard())) onClose();
  };

  const add = (model: string) => {
    const name = model.trim();
    if (name && !customModels.includes(name))
      setInjection({ ...injection, customModels: [...customModels, name] });
    setTyped("");
  };
  const remove = (model: string) => {
    const { [model]: _, ...others } = modelReasoning;
    const rest = customModels.filter((each) => each !== model);
    setInjection({ ...injection, customModels: rest, modelReasoning: others });
  };
  const setReasoning = (model: string, reasoning: ModelReasoning | null) => {
    const { [model]: _, ...others } = modelReasoning;
    setInjection({ ...injection, modelReasoning: reasoning ? { ...others, [model]: reasoning } : others });
  };
  const save = () => {
    const complete =
      typed.trim() && !customModels.includes(typed.trim()) ? [...customModels, typed.trim()] : customModels;
    setModels(service.slugKey, { ...injection, customModels: complete });
    onClose();
  };
  return (
    <ActionDialog
      title={t("catalogInject.chooseNamed", { name: nameOf(service) })}
      action={t("common.save")}
      onCancel={() => void leave()}
      onAction={save}
    >
      <p className="mb-1">{t("catalogInject.direct", { host: hostOf(service) })}</p>
      {defaults.length > 0 && (
        <Switch
          label={t("catalogInject.defaults")}
          hint={t("catalogInject.defaultsHint", { models: defaults.join("、") })}
          on={enabled}
          onChange={(on) => setInjection({ ...injection, enabled: on })}
        />
      )}
      {customModels.length > 0 && <h3 className="mt-3 text-sm text-ink">{t("catalogInject.custom")}</h3>}
      <ul className="divide-y divide-line">
        {customModels.map((model) => (
          <ModelRow
            key={model}
            model={model}
            reasoning={modelReasoning[model]}
            onReasoning={(reasoning) => setReasoning(model, reasoning)}
            onRemove={() => remove(model)}
          />
        ))}
      </ul>
      <TextField
        className="mt-2"
        label={t("catalogInject.add")}
        placeholder={t("catalogInject.addPlaceholder")}
        spellCheck={false}
        value={typed}
        onChange={setTyped}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || !typed.trim()) return;
          event.preventDefault();
          add(typed);
        }}
        trailing={
          <Button className="h-9" disabled={!typed.trim()} onClick={() => add(typed)}>
            {t("catalogInject.addAction")}
          </Button>
        }
      />
      {/* The height is fixed, so that the dialog keeps its size while models are loaded and searched. */}
      <div className="mt-3 h-30 overflow-y-auto">
        <Offered
          service={service}
          search={typed}
          taken={[...customModels, ...(enabled ? defaults : [])]}
          onAdd={add}
        />
      </div>
    </ActionDialog>
  );
}

interface OfferedProps {
  service: CustomRelayServiceSummary;
  search: string;
  taken: string[];
  onAdd: (model: string) => void;
}

/** The models that the relay service offers. A click selects a model for Codex's menu. */
function Offered({ service, search, taken, onAdd }: OfferedProps) {
  const { data, isPending } = useQuery({ ...offeredModelsQuery(service.id), staleTime: 60_000 });
  if (isPending)
    return (
      <p className="flex items-center gap-2 text-sm text-ink-faint">
        <Spinner size={14} />
        {t("customRelay.testModels")}
      </p>
    );
  if (!data?.ok)
    return (
      <p className="text-sm text-ink-faint">
        {data?.message
          ? t("catalogInject.offeredReason", { reason: data.message })
          : t("catalogInject.offeredFailed")}
      </p>
    );
  const wanted = search.trim().toLowerCase();
  const left = data.models.filter((model) => !taken.includes(model) && model.toLowerCase().includes(wanted));
  if (left.length === 0) return null;
  return (
    <div>
      <div className="mb-1.5 text-sm text-ink-faint">{t("catalogInject.offered")}</div>
      <div className="flex flex-wrap gap-1.5">
        {left.slice(0, mostOffered).map((model) => (
          <button
            key={model}
            type="button"
            onClick={() => onAdd(model)}
            className="flex max-w-full items-center gap-1 rounded-full border border-line-strong py-0.5 pr-2.5 pl-1.5 text-sm text-ink transition-colors hover:border-accent hover:text-accent"
          >
            <Plus size={13} aria-hidden className="shrink-0" />
            <span className="truncate">{model}</span>
          </button>
        ))}
      </div>
      {left.length > mostOffered && (
        <p className="mt-1.5 text-sm text-ink-faint">
          {t("catalogInject.more", { count: left.length - mostOffered })}
        </p>
      )}
    </div>
  );
}

interface ModelRowProps {
  model: string;
  reasoning?: ModelReasoning;
  onReasoning: (reasoning: ModelReasoning | null) => void;
  onRemove: () => void;
}

function ModelRow({ model, reasoning, onReasoning, onRemove }: ModelRowProps) {
  const [open, setOpen] = useState(false);
  const efforts = reasoning?.efforts ?? [];
  const toggle = (effort: string) => {
    const next = reasoningEfforts.filter((each) => efforts.includes(each) !== (each === effort));
    const { defaultEffort = null } = reasoning ?? {};
    onReasoning(
      next.length
        ? { efforts: next, defaultEffort: next.includes(defaultEffort!) ? defaultEffort : null }
        : null,
    );
  };
  return (
    <li className="py-1">
      <div className="flex items-center gap-1">
        <span className="min-w-0 flex-1 truncate text-ink">{model}</span>
        <Button look="quiet" className="text-sm" aria-expanded={open} onClick={() => setOpen(!open)}>
          {efforts.length ? efforts.join("、") : t("catalogInject.reasoning")}
          <ChevronDown
            size={14}
            aria-hidden
            className={classes("transition-transform", open && "rotate-180")}
          />
        </Button>
        <IconButton
          label={t("catalogInject.removeNamed", { model })}
          icon={<X size={15} aria-hidden />}
          onClick={onRemove}
        />
      </div>
      {open && (
        <div
          role="group"
          aria-label={t("catalogInject.reasoningNamed", { model })}
          className="flex flex-wrap items-center gap-1.5 pb-2"
        >
          {reasoningEfforts.map((effort) => (
            <button
              key={effort}
              type="button"
              aria-pressed={efforts.includes(effort)}
              onClick={() => toggle(effort)}
              className={classes(
                "rounded-full border px-2.5 py-0.5 text-sm transition-colors",
                efforts.includes(effort)
                  ? "border-accent bg-accent-soft text-accent"
                  : "border-line-strong text-ink-soft hover:text-ink",
              )}
            >
              {effort}
            </button>
          ))}
          {efforts.length === 0 && (
            <span className="text-sm text-ink-faint">{t("catalogInject.reasoningDefault")}</span>
          )}
        </div>
      )}
    </li>
  );
}
