import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { failureText } from "../../account/reporter";
import { readDefaultModels } from "../../catalog/defaultModels";
import { effectiveWindow, isChanged, modelWindowsQuery, windowSettingQuery } from "../../catalog/windows";
import { codexRestart } from "../../codex/restart";
import { count } from "../../format";
import { t } from "../../i18n";
import { call } from "../../native";
import type { ContextWindowSetting, ModelWindow, ModelWindows, WindowConfig } from "../../native/contract";
import { useLeaveGuard } from "../../navigation";
import { queries } from "../../queries";
import { applySettings } from "../../service/switchUpstream";
import { Answer } from "../../ui/Answer";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { classes } from "../../ui/classes";
import { TextField } from "../../ui/fields";
import { LongList } from "../../ui/LongList";
import { Badge, Notice } from "../../ui/Notice";
import { Page } from "../../ui/Page";
import { Row } from "../../ui/Row";
import { SegmentedControl } from "../../ui/SegmentedControl";
import { toast } from "../../ui/toasts";
import { configOf, type Form, formOf, globalRange, isAdjustable, rangeOf, windowProblem } from "./rules";

/** Lets the user change the context windows of Codex's models. */
export default function ContextWindow() {
  const setting = useQuery(windowSettingQuery);
  const models = useQuery(modelWindowsQuery);
  return (
    <Page title={t("tile.contextwindow")} intro={t("ctxwin.intro")}>
      <Answer query={setting} failed={t("ctxwin.loadFailed")}>
        {(setting) => (
          <Answer query={models} failed={t("feature.modelsFailed")}>
            {(models) => <Editor key={JSON.stringify(setting)} setting={setting} windows={models} />}
          </Answer>
        )}
      </Answer>
    </Page>
  );
}

function Editor({ setting, windows }: { setting: ContextWindowSetting; windows: ModelWindows }) {
  const { billingThreshold } = setting;
  const { models } = windows;
  const stored = formOf(setting);
  const [form, setForm] = useState<Form>(stored);
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);

  const perModel = form.mode === "perModel";
  const range = globalRange(windows, billingThreshold);
  const adjustable = models.filter(isAdjustable);
  const problem = perModel ? null : windowProblem(form.global, range);
  const problems = adjustable.map((model) => windowProblem(form.perModel[model.slug] ?? "", rangeOf(model)));
  const valid = perModel ? problems.every((each) => each === null) : problem === null;
  const changed = JSON.stringify(form) !== JSON.stringify(stored);
  useLeaveGuard({ busy, unsaved: changed });

  const save = async (config: WindowConfig) => {
    setBusy(true);
    setFailure(null);
    try {
      await saveWindows(config);
    } catch (error) {
      setFailure(t("ctxwin.saveFailed", { reason: failureText(error, "ctxwin.save") }));
    } finally {
      setBusy(false);
    }
  };
  const config = configOf(form, models);
  return (
    <>
      <Card className={classes("pt-2", perModel && "pb-2")}>
        <Row
          label={t("ctxwin.mode")}
          hint={t(perModel ? "ctxwin.mode.perModelText" : "ctxwin.mode.globalText")}
        >
          <SegmentedControl
            label={t("ctxwin.mode")}
            value={form.mode}
            onChange={(mode) => setForm({ ...form, mode })}
            options={[
              { value: "global", label: t("ctxwin.mode.global") },
              { value: "perModel", label: t("ctxwin.mode.perModel") },
            ]}
          />
        </Row>
        {!perModel && (
          <TextField
            className="mt-3 max-w-80"
            label={t("ctxwin.limit")}
            inputMode="numeric"
            placeholder={t("ctxwin.default")}
            value={form.global}
            onChange={(global) => setForm({ ...form, global })}
            problem={problem}
            hint={
              range.min < range.max
                ? t("ctxwin.range", { min: count(range.min), max: count(range.max) })
                : t("ctxwin.noAdjustable")
            }
          />
        )}
      </Card>
      <Card title={t("ctxwin.models")}>
        <p className="-mt-3 mb-2 text-sm text-ink-faint">
          {t("ctxwin.billing", { threshold: count(billingThreshold) })}
        </p>
        {perModel && adjustable.length === 0 && (
          <p className="py-4 text-ink-soft">{t("ctxwin.noAdjustable")}</p>
        )}
        <LongList itemHeight={61} className="divide-y divide-line border-line not-last:border-b">
          {(perModel ? adjustable : models).map((model, index) => (
            <Model
              key={model.slug}
              model={model}
              tokens={effectiveWindow(config, model)}
              scale={range.max}
              threshold={billingThreshold}
            >
              {perModel && (
                <TextField
                  bare
                  className="w-40 shrink-0"
                  label={t("ctxwin.limitOf", { model: model.displayName })}
                  inputMode="numeric"
                  placeholder={count(model.defaultWindow)}
                  value={form.perModel[model.slug] ?? ""}
                  onChange={(text) =>
                    setForm({ ...form, perModel: { ...form.perModel, [model.slug]: text } })
                  }
                  problem={problems[index]}
                />
              )}
            </Model>
          ))}
        </LongList>
      </Card>
      {failure && <Notice tone="danger">{failure}</Notice>}
      <div className="flex justify-end gap-2">
        {isChanged(setting) && (
          <Button disabled={busy} onClick={() => save({ mode: "global", global: null, perModel: {} })}>
            {t("ctxwin.reset")}
          </Button>
        )}
        <Button look="primary" busy={busy} disabled={!changed || !valid} onClick={() => save(config)}>
          {t("common.save")}
        </Button>
      </div>
    </>
  );
}

/**
 * Saves the context windows, and applies them at once if Korvel's service is on. Throws only if saving fails.
 */
async function saveWindows(config: WindowConfig) {
  await call("save_context_window_setting", { config, menuModels: await readDefaultModels() });
  void codexRestart.noteSettings();
  try {
    const outcome = await applySettings();
    if (outcome === "applied") toast(t("ctxwin.savedApplied"), "accent");
    if (outcome === "stopped") toast(t("ctxwin.savedWhileStopped"));
  } catch (error) {
    toast(t("ctxwin.savedNotApplied", { reason: failureText(error, "ctxwin.apply") }), "warn");
  }
  await queries.refetchQueries(windowSettingQuery);
}

interface ModelProps {
  model: ModelWindow;
  tokens: number;
  /** The number of tokens at which the model's bar is full. */
  scale: number;
  threshold: number;
  children: React.ReactNode;
}

function Model({ model, tokens, scale, threshold, children }: ModelProps) {
  const over = tokens > threshold;
  const share = (value: number) => `${(100 * value) / scale}%`;
  return (
    <li className="flex items-start gap-6 py-3">
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          <div className="truncate">{model.displayName}</div>
          {over && <Badge tone="warn">{t("ctxwin.perModel.doubled")}</Badge>}
          <div className="ml-auto text-ink-soft tabular-nums">{count(tokens)}</div>
        </div>
        <div className="relative mt-2 h-1.5 rounded-full bg-sunken">
          <div
            className={classes("h-full rounded-full transition-[width]", over ? "bg-warn" : "bg-accent")}
            style={{ width: share(tokens) }}
          />
          <div
            title={t("ctxwin.overThreshold", { threshold: count(threshold) })}
            className="absolute -top-1 h-3.5 w-0.5 rounded bg-ink-faint"
            style={{ left: share(threshold) }}
          />
        </div>
      </div>
      {children}
    </li>
  );
}

declare module "../../navigation" {
  interface Views {
    contextwindow: true;
  }
}
