import { useMutation, useQuery } from "@tanstack/react-query";
import { FolderOpen, RotateCw } from "lucide-react";
import { type ReactNode, useState } from "react";
import { failureText } from "../../account/reporter";
import { defaultModelsQuery, storedModels } from "../../catalog/defaultModels";
import { t } from "../../i18n";
import { call } from "../../native";
import type { WorkBuddyStatus } from "../../native/contract";
import { useLeaveGuard } from "../../navigation";
import { giveConsent, hasConsent, injections } from "../../relays/choice";
import { hostOf, relayServicesQuery, signedInUserId } from "../../relays/services";
import { queries } from "../../queries";
import { dialogs } from "../../shell";
import { Answer } from "../../ui/Answer";
import { Button, IconButton } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Switch } from "../../ui/fields";
import { Notice } from "../../ui/Notice";
import { Page } from "../../ui/Page";
import { ask } from "../../ui/questions";
import { Row } from "../../ui/Row";
import { toast } from "../../ui/toasts";
import { textOf } from "../../problem";
import { boundProviders, mostModels, planOf, type Provider, providersOf } from "./rules";

const statusKey = ["workbuddy", "status"];
const chosenFolder = () => dialogs.chooseFolder(t("workbuddy.chooseDirectory"));

/** Lets WorkBuddy, another AI agent on this computer, use the models that the user has in Korvel. */
export default function WorkBuddy() {
  // Null stands for the folder where WorkBuddy itself keeps its settings.
  const [folder, setFolder] = useState<string | null>(null);
  const query = useQuery({
    queryKey: [...statusKey, folder],
    queryFn: () =>
      call("workbuddy_status", { ownerUserId: signedInUserId(), configDirectory: folder }).catch((error) => {
        failureText(error, "workbuddy.status");
        throw error;
      }),
    staleTime: 0,
  });
  const chooseFolder = async () => setFolder((await chosenFolder()) ?? folder);
  return (
    <Page title={t("workbuddy.title")} intro={t("workbuddy.intro")}>
      <Answer
        query={query}
        failed={t("workbuddy.loadFailed")}
        instead={<Button onClick={chooseFolder}>{t("workbuddy.otherDirectory")}</Button>}
      >
        {(status) => (
          <Integration
            key={status.directory}
            status={status}
            onStatus={(next) => {
              // Remember the folder in this view. After Korvel's models have been removed from the folder,
              // Korvel doesn't store its path anywhere else.
              queries.setQueryData([...statusKey, next.directory], next);
              setFolder(next.directory);
            }}
            reload={async () => void (await query.refetch({ throwOnError: true }))}
          />
        )}
      </Answer>
    </Page>
  );
}

interface Props {
  status: WorkBuddyStatus;
  onStatus: (status: WorkBuddyStatus) => void;
  reload: () => Promise<void>;
}

function Integration({ status, onStatus, reload }: Props) {
  const services = useQuery(relayServicesQuery);
  const defaults = useQuery({ ...defaultModelsQuery, staleTime: 0 });
  const stored = storedModels();
  const providers = providersOf({
    services: services.data?.services ?? [],
    injections: injections(),
    defaultModels: defaults.data ?? (stored.length > 0 || defaults.isPending ? stored : null),
    bound: status.models,
  });

  // The providers that the user has selected. Null until the user changes the selection, so that the switches
  // show which providers WorkBuddy already uses.
  const [choice, setChoice] = useState<ReadonlySet<string> | null>(null);
  const selected = choice ?? boundProviders(status);
  const plan = planOf(status, providers, selected);

  const change = useMutation({
    mutationFn: ({ what, run }: { what: string; run: () => Promise<void> }) =>
      run().catch((error) => {
        failureText(error, what);
        throw error;
      }),
  });
  const act = (what: string, run: () => Promise<void>) => change.mutate({ what, run });
  const busy = change.isPending;
  useLeaveGuard({ busy, unsaved: choice !== null && plan.changed });

  const place = {
    ownerUserId: signedInUserId(),
    configDirectory: status.directory,
    expectedRevision: status.revision,
  };
  const apply = async () => {
    for (const { service } of plan.chosen) {
      if (!service || hasConsent(service)) continue;
      const agreed = await ask({
        title: t("workbuddy.consentTitle"),
        text: t("workbuddy.consentBody", { name: service.name || hostOf(service), address: service.baseUrl }),
        yes: t("workbuddy.consentAccept"),
      });
      if (!agreed) return;
      giveConsent(service);
    }
    act("workbuddy.apply", async () => {
      const next = await call("workbuddy_apply", { ...place, models: plan.models });
      onStatus(next);
      setChoice(null);
      toast(t(next.pending ? "workbuddy.pending" : "workbuddy.applied"), next.pending ? "warn" : "accent");
    });
  };
  const remove = async () => {
    const sure = await ask({
      title: t("workbuddy.removeTitle"),
      text: (
        <>
          <p>{t("workbuddy.removeFacts", { count: status.appliedCount })}</p>
          <p className="mt-1">{t("workbuddy.removePreserve")}</p>
        </>
      ),
      yes: t("workbuddy.removeConfirm"),
      danger: true,
    });
    if (!sure) return;
    act("workbuddy.remove", async () => {
      const { retainedCount } = await call("workbuddy_remove", place);
      setChoice(null);
      const { ownerUserId, configDirectory } = place;
      onStatus(await call("workbuddy_status", { ownerUserId, configDirectory }));
      toast(
        retainedCount ? t("workbuddy.removedWithChanges", { count: retainedCount }) : t("workbuddy.removed"),
        "accent",
      );
    });
  };
  const detect = () =>
    act("workbuddy.status", async () => {
      await Promise.all([reload(), services.refetch(), defaults.refetch()]);
      if (choice && plan.changed) toast(t("workbuddy.redetected"));
      else setChoice(null);
    });
  const chooseFolder = () =>
    act("workbuddy.directory", async () => {
      const configDirectory = await chosenFolder();
      // If the chosen folder isn't suitable, this throws, and the view keeps showing the previous folder.
      if (configDirectory)
        onStatus(await call("workbuddy_status", { ownerUserId: signedInUserId(), configDirectory }));
    });
  const toggle = (id: string, on: boolean) =>
    setChoice(new Set(on ? [...selected, id] : [...selected].filter((other) => other !== id)));

  return (
    <>
      <Card
        title={headline(status)}
        action={
          <Button
            icon={<RotateCw size={14} aria-hidden />}
            busy={busy && change.variables?.what === "workbuddy.status"}
            disabled={busy}
            onClick={detect}
          >
            {t("workbuddy.detect")}
          </Button>
        }
      >
        {(status.installed || status.appliedCount === 0) && (
          <p className="-mt-2 text-ink-soft">{installedText(status)}</p>
        )}
        <Row label={t("workbuddy.folder")} hint={<span className="break-all">{status.directory}</span>}>
          <IconButton
            label={t("workbuddy.changeDirectory")}
            icon={<FolderOpen size={15} aria-hidden />}
            disabled={busy || !plan.canMove}
            onClick={chooseFolder}
          />
        </Row>
        {remarks(status).map(([key, text]) => (
          <Notice key={key} tone="warn" className="mt-2">
            {text}
          </Notice>
        ))}
        {change.error && (
          <Notice tone="danger" className="mt-2">
            {textOf(change.error)}
          </Notice>
        )}
      </Card>
      <Card title={t("workbuddy.providers")}>
        <div className="-my-2 divide-y divide-line">
          {providers.map((provider) => (
            <Switch
              key={provider.id}
              label={provider.name}
              hint={provider.reason ? t(`workbuddy.${provider.reason}`) : modelsText(provider)}
              on={selected.has(provider.id)}
              disabled={busy || status.foreignOwner || (!!provider.reason && !selected.has(provider.id))}
              onChange={(on) => toggle(provider.id, on)}
            />
          ))}
        </div>
        {services.error && (
          <Notice
            tone="danger"
            className="mt-4"
            action={
              <Button busy={services.isFetching} onClick={() => services.refetch()}>
                {t("common.retry")}
              </Button>
            }
          >
            {t("workbuddy.servicesFailed", { reason: textOf(services.error) })}
          </Notice>
        )}
        {plan.missing.length > 0 && services.data && (
          <Notice
            tone="warn"
            className="mt-4"
            action={
              <Button
                onClick={() => setChoice(new Set([...selected].filter((id) => !plan.missing.includes(id))))}
              >
                {t("workbuddy.exclude")}
              </Button>
            }
          >
            {t("workbuddy.missing", { count: plan.missing.length })}
          </Notice>
        )}
        {plan.models.length > mostModels && (
          <Notice tone="warn" className="mt-4">
            {t("workbuddy.tooMany", { count: plan.models.length })}
          </Notice>
        )}
        <div className="mt-5 flex justify-end gap-2">
          {plan.canRemove && (
            <Button look="quiet" disabled={busy} onClick={() => void remove()}>
              {t("workbuddy.remove")}
            </Button>
          )}
          <Button
            look="primary"
            busy={busy && change.variables?.what === "workbuddy.apply"}
            disabled={busy || !plan.canApply || defaults.isPending || !services.data}
            onClick={() => void apply()}
          >
            {t("workbuddy.apply")}
          </Button>
        </div>
      </Card>
    </>
  );
}

function headline({ appliedCount, running }: WorkBuddyStatus) {
  if (appliedCount === 0) return t("workbuddy.none");
  return t(running ? "workbuddy.serving" : "workbuddy.stopped", { count: appliedCount });
}

function installedText({ installed, version }: WorkBuddyStatus) {
  if (!installed) return t("workbuddy.notInstalled");
  return version ? t("workbuddy.version", { version }) : t("workbuddy.installed");
}

function remarks(status: WorkBuddyStatus): [string, ReactNode][] {
  if (status.foreignOwner) return [["foreign", t("workbuddy.foreignOwner")]];
  const all: [string, ReactNode][] = [];
  if (status.conflictCount > 0)
    all.push(["conflict", t("workbuddy.conflict", { count: status.conflictCount })]);
  if (status.pending) all.push(["pending", t("workbuddy.pending")]);
  if (status.needsUpdate) all.push(["update", t("workbuddy.needsUpdate")]);
  return all;
}

const shownModels = 3;

const modelsText = ({ models }: Provider) =>
  models
    .slice(0, shownModels)
    .map(({ model }) => model)
    .join("、") + (models.length > shownModels ? " " + t("workbuddy.more", { count: models.length }) : "");

declare module "../../navigation" {
  interface Views {
    workbuddy: true;
  }
}
