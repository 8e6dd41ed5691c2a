import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { failureText } from "../../account/reporter";
import { t } from "../../i18n";
import { call } from "../../native";
import type { CustomRelayServiceSummary, CustomRelayTestReport } from "../../native/contract";
import { nameOf, signedInUserId } from "../../relays/services";
import { ActionDialog } from "../../ui/ActionDialog";
import { Select, TextField } from "../../ui/fields";
import { Notice } from "../../ui/Notice";
import { Loading } from "../../ui/states";

export const offeredModelsQuery = (id: string) => ({
  queryKey: ["customRelay", "models", id],
  queryFn: () => call("list_custom_relay_models", { ownerUserId: signedInUserId(), id }),
});

/** Sends a test request to one of a service's models. */
export function TestDialog({
  service,
  onClose,
}: {
  service: CustomRelayServiceSummary;
  onClose: () => void;
}) {
  const { data, error } = useQuery({ ...offeredModelsQuery(service.id), staleTime: 0 });
  const [typed, setTyped] = useState<string | null>(null);
  const [report, setReport] = useState<CustomRelayTestReport | null>(null);
  const models = data?.models ?? [];
  const suggested = data?.defaultModel ?? "";
  const model = typed ?? (models.length && !models.includes(suggested) ? models[0]! : suggested);

  const run = async () => {
    setReport(null);
    setReport(
      await call("test_custom_relay_service", {
        ownerUserId: signedInUserId(),
        id: service.id,
        model: model.trim(),
      }),
    );
  };
  const problem = error ? failureText(error, "customRelay.models") : data && !data.ok ? data.message : null;
  return (
    <ActionDialog
      title={t("customRelay.testNamed", { name: nameOf(service) })}
      action={t("customRelay.testAction")}
      running={t("customRelay.testRunning")}
      cancel={t("common.close")}
      harmless
      disabled={!model.trim()}
      failureText={(error) => failureText(error, "customRelay.test")}
      onCancel={onClose}
      onAction={run}
    >
      {!data && !error ? (
        <Loading text={t("customRelay.testModels")} />
      ) : (
        <div className="flex flex-col gap-4">
          {problem && <Notice tone="warn">{problem}</Notice>}
          {models.length ? (
            <Select
              label={t("customRelay.testModel")}
              value={model}
              options={models.map((value) => ({ value, label: value }))}
              onChange={setTyped}
              hint={t("customRelay.testNote")}
            />
          ) : (
            <TextField
              label={t("customRelay.testModel")}
              value={model}
              onChange={setTyped}
              hint={t("customRelay.testNote")}
            />
          )}
          {report && <Report {...report} />}
        </div>
      )}
    </ActionDialog>
  );
}

function Report(report: CustomRelayTestReport) {
  const { ok, model, latencyMs, message, imageTest, replyText, replyImage, replyImageData, upstreamError } =
    report;
  const sent = t(imageTest ? "customRelay.testSentImage" : "customRelay.testSent", { model });
  return (
    <div className="flex flex-col gap-3">
      <Notice tone={ok ? "accent" : "danger"}>
        <div className="font-medium">
          {ok
            ? t("customRelay.testOk", { seconds: (latencyMs / 1000).toFixed(1) })
            : t("customRelay.testFailed")}
        </div>
        <div>{sent}</div>
        {message && <div>{message}</div>}
      </Notice>
      {replyImageData && (
        <img
          src={replyImageData}
          alt={t("customRelay.testReplyImage")}
          className="max-h-56 self-center rounded-lg border border-line"
        />
      )}
      {ok && imageTest && !replyImage && <p>{t("customRelay.testReplyNoImage")}</p>}
      {ok && !imageTest && (
        <p>
          {replyText ? (
            <>
              {t("customRelay.testReply")}：<span className="text-ink">{replyText}</span>
            </>
          ) : (
            t("customRelay.testReplyEmpty")
          )}
        </p>
      )}
      {upstreamError && (
        <div>
          <div className="mb-1 text-sm">{t("customRelay.testUpstreamSaid")}</div>
          <pre className="max-h-32 overflow-auto rounded-lg bg-sunken p-3 font-mono text-sm whitespace-pre-wrap">
            {upstreamError}
          </pre>
        </div>
      )}
    </div>
  );
}
