import { useQuery } from "@tanstack/react-query";
import { ExternalLink } from "lucide-react";
import type { ReactNode } from "react";
import { openAddress } from "../../desktop/openAddress";
import { count, size } from "../../format";
import { t } from "../../i18n";
import { call } from "../../native";
import type { SkillHubCatalogItem as Skill, SkillHubCategory } from "../../native/contract";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { Badge, Notice } from "../../ui/Notice";
import { Spinner } from "../../ui/Spinner";
import type { SkillActions } from "./actions";
import {
  EnableSwitch,
  Icon,
  InstallButton,
  Publisher,
  RemoveButton,
  StateBadge,
  StateHint,
  Verified,
} from "./parts";
import { categoryOf, compact, isPresent, type Shown } from "./rules";

interface Props {
  shown: Shown;
  categories: SkillHubCategory[];
  actions: SkillActions;
  onRemove: () => void;
  onClose: () => void;
}

/** Shows everything that is known about a skill, with the buttons for installing and removing it. */
export function SkillDialog({ shown, categories, actions, onRemove, onClose }: Props) {
  const { skill, state, install } = shown;
  const failure = actions.failureOf(skill.id);
  const about = [
    categoryOf(shown, categories),
    skill.version && t("skills.version", { version: skill.version }),
  ];
  return (
    <Dialog
      wide
      title={skill.displayName}
      onClose={actions.running ? undefined : onClose}
      actions={
        <>
          {skill.homepage && (
            <Button
              look="quiet"
              className="mr-auto"
              icon={<ExternalLink size={14} aria-hidden />}
              onClick={() => void openAddress(skill.homepage)}
            >
              {t("skills.homepage")}
            </Button>
          )}
          {install && isPresent(state) && (
            <div className="flex items-center gap-2 px-1">
              <div className="text-sm text-ink-soft">
                {t(install.enabled ? "skills.enabled" : "skills.disabled")}
              </div>
              <EnableSwitch shown={shown} actions={actions} />
            </div>
          )}
          <RemoveButton shown={shown} actions={actions} onRemove={onRemove} />
          <InstallButton primary shown={shown} actions={actions} />
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <div className="flex items-center gap-3">
          <Icon large url={skill.iconUrl} />
          <div className="min-w-0">
            <Publisher skill={skill} />
            <div className="flex items-center gap-2 text-sm text-ink-faint">
              {about.filter(Boolean).join(" · ")}
              <StateBadge {...shown} />
            </div>
          </div>
        </div>
        <p className="text-ink">{skill.summary.trim() || t("skills.noSummary")}</p>
        <StateHint {...shown} />
        <dl className="grid grid-cols-[auto_1fr] gap-x-6 gap-y-2.5">
          {skill.source && <MarketFacts skill={skill} />}
          {skill.installable && skill.version && (
            <Fact name={t("skills.package")}>
              <PackageFacts skill={skill} />
            </Fact>
          )}
        </dl>
        {skill.requiresApiKey && <Notice>{t("skills.apiKeyText")}</Notice>}
        {failure && <Notice tone="danger">{failure}</Notice>}
      </div>
    </Dialog>
  );
}

const Fact = ({ name, children }: { name: string; children: ReactNode }) => (
  <>
    <dt className="text-ink-faint">{name}</dt>
    <dd className="flex min-w-0 flex-wrap items-center gap-x-3 gap-y-1 text-ink">{children}</dd>
  </>
);

const sources = ["official", "enterprise", "community", "clawhub"] as const;

function MarketFacts({ skill }: { skill: Skill }) {
  const source = sources.find((each) => each === skill.source) ?? "unknown";
  return (
    <>
      <Fact name={t("skills.publisher")}>
        <div className="flex items-center gap-1">
          {skill.publisherName || t("skills.noPublisher")}
          {skill.publisherVerified && <Verified />}
        </div>
        <div className="text-ink-faint">{t(`skills.source.${source}`)}</div>
      </Fact>
      <Fact name={t("skills.figures")}>
        <div>{t("skills.downloads", { count: compact(skill.downloads) })}</div>
        <div>{t("skills.installs", { count: compact(skill.installs) })}</div>
        <div>{t("skills.stars", { count: compact(skill.stars) })}</div>
      </Fact>
      {skill.subcategories.length > 0 && (
        <Fact name={t("skills.topics")}>
          {skill.subcategories.map(({ key, name }) => (
            <Badge key={key}>{name}</Badge>
          ))}
        </Fact>
      )}
    </>
  );
}

function PackageFacts({ skill: { id, version } }: { skill: Skill }) {
  const { data, error } = useQuery({
    queryKey: ["skill-hub-package-info", id, version],
    queryFn: () => call("skill_hub_package_info", { slug: id, version }),
  });
  if (error) return t("skills.package.failed");
  if (!data) return <Spinner />;
  // Write "KiB" and "MiB", as the marketplace does.
  const bytes = size(data.totalBytes).replace(/([KM])B/, "$1iB");
  return (
    <>
      <div>{t("skills.package.size", { count: count(data.fileCount), size: bytes })}</div>
      {data.hasScripts && <Badge tone="warn">{t("skills.package.scripts")}</Badge>}
      {data.hasAssets && <Badge>{t("skills.package.assets")}</Badge>}
      {data.hasDependencies && <Badge>{t("skills.package.dependencies")}</Badge>}
      {data.signed && <Badge tone="accent">{t("skills.package.signed")}</Badge>}
    </>
  );
}
