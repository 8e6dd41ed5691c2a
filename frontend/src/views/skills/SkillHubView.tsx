import { useRef, useState } from "react";
import { failureText } from "../../account/reporter";
import { deployment } from "../../deployment";
import { openAddress } from "../../desktop/openAddress";
import { t } from "../../i18n";
import type { SkillHubBackup, SkillHubCatalogItem as Skill } from "../../native/contract";
import { useLeaveGuard } from "../../navigation";
import { ActionDialog } from "../../ui/ActionDialog";
import { TextButton } from "../../ui/Button";
import { SearchField } from "../../ui/fields";
import { Page } from "../../ui/Page";
import { SegmentedControl } from "../../ui/SegmentedControl";
import { useSkillActions } from "./actions";
import { refreshMarket, refreshSkills, useInstalled, useMarket, useSettled, useShown } from "./data";
import { Installed } from "./Installed";
import { Market, MarketFilters } from "./Market";
import { EnableSwitch, InstallButton, RemoveButton } from "./parts";
import { changed, type Filters, noFilters, totalText } from "./rules";
import { SkillCard } from "./SkillCard";
import { SkillDialog } from "./SkillDialog";

const typingPauseMs = 350;

/** Lets the user find skills on the marketplace, and manage those on this computer. */
export default function SkillHub() {
  const [tab, setTab] = useState<"market" | "installed">("market");
  const [search, setSearch] = useState("");
  const [filters, setFilters] = useState<Filters>(noFilters);
  const keyword = useSettled(search.trim(), typingPauseMs);
  const inMarket = tab === "market";
  const market = useMarket(filters, keyword, inMarket);
  const lists = useInstalled();
  const show = useShown(market, lists);
  const categories = market.categories.data ?? [];

  const actions = useSkillActions();
  useLeaveGuard({ busy: actions.running !== null });
  const [opened, setOpened] = useState<Skill | null>(null);
  const [removing, setRemoving] = useState<Skill | null>(null);
  const [deleting, setDeleting] = useState<SkillHubBackup | null>(null);
  const open =
    <Thing,>(set: (thing: Thing) => void) =>
    (thing: Thing) => {
      actions.forgetFailure();
      set(thing);
    };

  const top = useRef<HTMLDivElement>(null);
  const changeFilters = (next: Filters) => {
    setFilters(next);
    if (next.page !== filters.page) top.current?.scrollIntoView?.({ block: "nearest" });
  };
  const type = (text: string) => {
    setSearch(text);
    setFilters(changed(filters, {}));
  };
  const retry = () => void Promise.all([refreshMarket(), refreshSkills()]);

  const card = (skill: Skill) => {
    const shown = show(skill);
    return (
      <SkillCard
        key={skill.id}
        shown={shown}
        categories={categories}
        failure={actions.failureOf(skill.id)}
        onOpen={() => open(setOpened)(skill)}
      >
        <RemoveButton shown={shown} actions={actions} onRemove={() => open(setRemoving)(skill)} />
        {!inMarket && <EnableSwitch shown={shown} actions={actions} />}
        <InstallButton shown={shown} actions={actions} />
      </SkillCard>
    );
  };

  const total = market.catalog.data?.total;
  return (
    <Page
      title={t("skills.title")}
      intro={<Intro total={total} loading={market.catalog.isFetching && !total} />}
    >
      <div ref={top} className="flex scroll-mt-6 items-center gap-3">
        <SegmentedControl
          label={t("skills.place")}
          value={tab}
          options={[
            { value: "market", label: t("skills.market") },
            {
              value: "installed",
              label: t("skills.installed", { count: lists.installed.data?.length ?? "" }),
            },
          ]}
          onChange={setTab}
        />
        <SearchField className="ml-auto w-72" label={t("skills.search")} value={search} onChange={type} />
      </div>
      {inMarket && <MarketFilters filters={filters} categories={categories} onChange={changeFilters} />}
      {inMarket ? (
        <Market
          market={market}
          filters={filters}
          onChange={changeFilters}
          onShowAll={() => {
            setSearch("");
            setFilters(noFilters);
          }}
          onRetry={retry}
          card={card}
        />
      ) : (
        <Installed
          lists={lists}
          search={search}
          actions={actions}
          onMarket={() => setTab("market")}
          onRetry={retry}
          onDeleteBackup={open(setDeleting)}
          card={card}
        />
      )}

      {opened && (
        <SkillDialog
          shown={show(opened)}
          categories={categories}
          actions={actions}
          onRemove={() => open(setRemoving)(opened)}
          onClose={() => open(setOpened)(null)}
        />
      )}
      {removing && (
        <ActionDialog
          danger
          title={t("skills.removeTitle", { name: removing.displayName })}
          action={t("skills.remove")}
          running={t("skills.removing")}
          failureText={(error) => failureText(error, "skillHub.remove")}
          onCancel={() => setRemoving(null)}
          onAction={async () => {
            await actions.remove(show(removing));
            setRemoving(null);
            setOpened(null);
          }}
        >
          {t("skills.removeText")}
        </ActionDialog>
      )}
      {deleting && (
        <ActionDialog
          danger
          title={t("skills.deleteBackup", { name: deleting.displayName })}
          action={t("common.delete")}
          failureText={(error) => failureText(error, "skillHub.deleteBackup")}
          onCancel={() => setDeleting(null)}
          onAction={async () => {
            await actions.deleteBackup(deleting);
            setDeleting(null);
          }}
        >
          <p className="mb-2">{t("skills.version", { version: deleting.version })}</p>
          {t("skills.deleteBackupText")}
        </ActionDialog>
      )}
    </Page>
  );
}

function Intro({ total, loading }: { total?: number; loading: boolean }) {
  const placeholder = <span className="inline-block h-3 w-12 animate-pulse rounded bg-sunken" />;
  const count = total === undefined ? "-" : totalText(total);
  return (
    <>
      {t("skills.about")} · {loading ? placeholder : t("skills.total", { count })}
      <p className="mt-1 text-sm text-ink-faint">
        {t("skills.sourceBefore")}{" "}
        <TextButton onClick={() => void openAddress(deployment.skillHub)}>SkillHub</TextButton>{" "}
        {t("skills.sourceAfter")}
      </p>
    </>
  );
}
