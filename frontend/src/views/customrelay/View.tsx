import { useQuery } from "@tanstack/react-query";
import { Download, Plus, Route } from "lucide-react";
import { useState } from "react";
import { failureText } from "../../account/reporter";
import { storedModels } from "../../catalog/defaultModels";
import { injectedMenu } from "../../catalog/sync";
import { showFile } from "../../desktop/showFile";
import { t } from "../../i18n";
import { call } from "../../native";
import type { CustomRelayServiceSummary } from "../../native/contract";
import { useLeaveGuard } from "../../navigation";
import { chosenRelayService, giveConsent, hasConsent, injections, relayMode } from "../../relays/choice";
import { injectedModels, writeInjections } from "../../relays/injection";
import { hostOf, isRetired, nameOf, relayServicesQuery } from "../../relays/services";
import { korvelService } from "../../service/control";
import { Cancelled } from "../../session/gate";
import { ActionDialog } from "../../ui/ActionDialog";
import { Answer } from "../../ui/Answer";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Notice } from "../../ui/Notice";
import { Page } from "../../ui/Page";
import { Row } from "../../ui/Row";
import { SegmentedControl } from "../../ui/SegmentedControl";
import { Empty } from "../../ui/states";
import { forgetToasts } from "../../ui/toasts";
import { storedTexts, useWatched } from "../../watched";
import { openAccounts } from "./accountOwner";
import * as actions from "./actions";
import { EditDialog } from "./EditDialog";
import { ImportDialog } from "./ImportDialog";
import { ModelsDialog } from "./ModelsDialog";
import { KorvelRow, ServiceRow } from "./rows";
import { SignInDialog } from "./SignInDialog";
import { useSorting } from "./sorting";
import { TestDialog } from "./TestDialog";

type Service = CustomRelayServiceSummary;

/** The dialog that is open. `service` is null if the dialog adds a new service or account. */
type Open =
  | { what: "edit" | "signIn"; service: Service | null }
  | { what: "consent" | "models" | "test" | "delete"; service: Service }
  | { what: "import" };

/** Lets the user choose what answers Codex: Korvel's service, another service, or a ChatGPT account. */
export default function CustomRelay() {
  // Remember who opens this view. If another user signs in later, requests for ChatGPT accounts must fail.
  // `useState` calls `openAccounts` only once, before the rows read their accounts.
  useState(openAccounts);
  useWatched(storedTexts);
  const mode = relayMode();
  const services = useQuery(relayServicesQuery);
  const importable = useQuery({
    queryKey: ["customRelay", "scan"],
    queryFn: () => call("scan_cc_switch_codex_providers"),
  }).data;
  const [open, setOpen] = useState<Open | null>(null);
  const close = () => setOpen(null);

  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  useLeaveGuard({ busy });
  const run = async (path: string, action: () => Promise<unknown>) => {
    setBusy(true);
    setFailure(null);
    try {
      await action();
    } catch (error) {
      if (error instanceof Cancelled) return;
      forgetToasts("service");
      setFailure(failureText(error, path));
    } finally {
      setBusy(false);
    }
  };
  const use = (service: Service | null) => {
    if (service && !hasConsent(service)) return setOpen({ what: "consent", service });
    void run("customRelay.use", () => actions.use(service));
  };

  return (
    <Page title={t("nav.customRelay")} intro={t("customRelay.intro")}>
      <Card className="py-2">
        <Row
          label={t("relayMode.title")}
          hint={t(mode === "inject" ? "relayMode.injectText" : "relayMode.exclusiveText")}
        >
          <SegmentedControl
            label={t("relayMode.title")}
            value={mode}
            onChange={(next) => {
              if (!busy && next !== mode) void run("customRelay.catalog", () => actions.changeMode(next));
            }}
            options={[
              { value: "exclusive", label: t("relayMode.exclusive") },
              { value: "inject", label: t("relayMode.inject") },
            ]}
          />
        </Row>
      </Card>
      {failure && <Notice tone="danger">{failure}</Notice>}
      <Card
        title={t("customRelay.list")}
        action={
          <div className="flex flex-wrap justify-end gap-2">
            {importable?.installed && (
              <Button
                look="quiet"
                icon={<Download size={15} aria-hidden />}
                onClick={() => setOpen({ what: "import" })}
              >
                {t("customRelay.importAction")}
              </Button>
            )}
            <Button onClick={() => setOpen({ what: "signIn", service: null })}>{t("oauth.add")}</Button>
            <Button
              icon={<Plus size={15} aria-hidden />}
              onClick={() => setOpen({ what: "edit", service: null })}
            >
              {t("customRelay.addService")}
            </Button>
          </div>
        }
      >
        <Answer
          query={services}
          failed={t("customRelay.failed")}
          instead={
            <Button onClick={() => showFile("custom-relay.json")}>
              {t("settings.codexConfig.openFolder")}
            </Button>
          }
        >
          {({ services }) => (
            <List
              services={services}
              busy={busy}
              onUse={use}
              onOpen={setOpen}
              onSorted={(ids) => void run("customRelay.reorder", () => actions.sort(ids))}
            />
          )}
        </Answer>
        {mode === "inject" && services.data && (
          <MenuFooter
            services={services.data.services}
            busy={busy}
            onApply={() => void run("customRelay.catalog", actions.applyModels)}
          />
        )}
      </Card>
      {open?.what === "consent" && (
        <Consent
          service={open.service}
          onCancel={close}
          onAccept={() => {
            close();
            giveConsent(open.service);
            use(open.service);
          }}
        />
      )}
      {open?.what === "edit" && (
        <EditDialog
          service={open.service}
          onClose={close}
          onSaved={(service) => void run("customRelay.use", () => actions.followEdit(service))}
        />
      )}
      {open?.what === "signIn" && <SignInDialog service={open.service} onClose={close} />}
      {open?.what === "models" && <ModelsDialog service={open.service} onClose={close} />}
      {open?.what === "test" && <TestDialog service={open.service} onClose={close} />}
      {open?.what === "import" && <ImportDialog scan={importable!} onClose={close} />}
      {open?.what === "delete" && (
        <ActionDialog
          title={t("customRelay.deleteTitle", { name: nameOf(open.service) })}
          action={t("common.delete")}
          danger
          failureText={(error) => failureText(error, "customRelay.remove")}
          onCancel={close}
          onAction={async () => {
            await actions.remove(open.service);
            close();
          }}
        >
          {t(open.service.oauth ? "customRelay.deleteAccountBody" : "feature.relayDeleteBody")}
        </ActionDialog>
      )}
    </Page>
  );
}

interface ListProps {
  services: Service[];
  busy: boolean;
  onUse: (service: Service | null) => void;
  onOpen: (open: Open) => void;
  onSorted: (ids: string[]) => void;
}

function List({ services, busy, onUse, onOpen, onSorted }: ListProps) {
  const ids = services.map(({ id }) => id);
  const { movingId, handle, row } = useSorting(ids, onSorted);
  const chosen = chosenRelayService();
  return (
    <>
      <ul className="flex flex-col">
        <KorvelRow chosen={!chosen} busy={busy} onUse={() => onUse(null)} />
        {services.map((service) => (
          <ServiceRow
            key={service.id}
            {...row(service.id)}
            service={service}
            chosen={chosen?.id === service.id}
            busy={busy}
            moving={movingId === service.id}
            handle={services.length > 1 ? handle(service.id) : null}
            onUse={() => onUse(service)}
            onOpen={(what) => onOpen({ what, service })}
          />
        ))}
      </ul>
      {services.length === 0 && (
        <div className="border-t border-line">
          <Empty icon={<Route size={20} aria-hidden />} title={t("customRelay.none")}>
            {t("customRelay.noneText")}
          </Empty>
        </div>
      )}
    </>
  );
}

function MenuFooter({
  services,
  busy,
  onApply,
}: {
  services: Service[];
  busy: boolean;
  onApply: () => void;
}) {
  const chosen = injections();
  const count = services
    .filter((service) => !isRetired(service))
    .flatMap(({ slugKey }) =>
      chosen[slugKey] ? injectedModels(chosen[slugKey], storedModels()) : [],
    ).length;
  const { choice, models } = useWatched(injectedMenu);
  const { phase } = useWatched(korvelService.state);
  const applied = phase === "active" && count > 0 && count === models && choice === writeInjections(chosen);
  const state = applied ? "catalogInject.menuHas" : "catalogInject.menuCount";
  return (
    <div className="-mx-5 mt-2 -mb-5 rounded-b-xl border-t border-line bg-sunken/50 px-5 py-3">
      <Row label={t("catalogInject.menu")} hint={count ? t(state, { count }) : t("catalogInject.menuEmpty")}>
        {!applied && (
          <Button look="primary" busy={busy} onClick={onApply}>
            {t("catalogInject.apply")}
          </Button>
        )}
      </Row>
    </div>
  );
}

interface ConsentProps {
  service: Service;
  onCancel: () => void;
  onAccept: () => void;
}

function Consent({ service, onCancel, onAccept }: ConsentProps) {
  return (
    <ActionDialog
      title={t("customRelay.consentTitle", { name: nameOf(service) })}
      action={t("customRelay.consentAccept")}
      onCancel={onCancel}
      onAction={onAccept}
    >
      <div className="flex flex-col gap-2">
        <p>{t("customRelay.consentDirect", { host: hostOf(service) })}</p>
        <p>{t("customRelay.consentTerms")}</p>
      </div>
    </ActionDialog>
  );
}

declare module "../../navigation" {
  interface Views {
    customrelay: true;
  }
}
