import { BadgeCheck, Boxes, Trash2 } from "lucide-react";
import { useState } from "react";
import { t } from "../../i18n";
import type { SkillHubCatalogItem as Skill } from "../../native/contract";
import { Button, IconButton } from "../../ui/Button";
import { classes } from "../../ui/classes";
import { Switch } from "../../ui/fields";
import { Badge, type Tone } from "../../ui/Notice";
import type { SkillActions } from "./actions";
import { mayRemove, offerOf, publisherLine, type Shown } from "./rules";

export function Icon({ url, large }: { url: string | null; large?: boolean }) {
  const [broken, setBroken] = useState(false);
  const size = large ? "size-12" : "size-10";
  if (url && !broken)
    return (
      <img
        src={url}
        alt=""
        loading="lazy"
        referrerPolicy="no-referrer"
        onError={() => setBroken(true)}
        className={classes("shrink-0 rounded-lg object-cover", size)}
      />
    );
  return (
    <span className={classes("grid shrink-0 place-items-center rounded-lg bg-accent-soft text-accent", size)}>
      <Boxes size={large ? 24 : 20} aria-hidden />
    </span>
  );
}

const tones: Partial<Record<NonNullable<Shown["state"]>, Tone>> = {
  current: "accent",
  update_available: "warn",
  modified: "warn",
  path_conflict: "danger",
};

export function StateBadge({ state }: Shown) {
  if (!state || state === "not_installed") return null;
  return <Badge tone={tones[state]}>{t(`skills.state.${state}`)}</Badge>;
}

/** Says why Korvel doesn't change the skill's folder. */
export function StateHint({ state }: Shown) {
  if (state !== "modified" && state !== "path_conflict" && state !== "newer_local") return null;
  return <p className="text-sm text-warn">{t(`skills.hint.${state}`)}</p>;
}

export function Publisher({ skill }: { skill: Skill }) {
  return (
    <div className="flex min-w-0 items-center gap-1 text-sm text-ink-faint">
      <div className="truncate">{publisherLine(skill)}</div>
      {skill.publisherVerified && <Verified />}
    </div>
  );
}

export const Verified = () => (
  <span title={t("skills.verified")} className="shrink-0 text-accent">
    <BadgeCheck size={14} aria-label={t("skills.verified")} />
  </span>
);

interface ActionProps {
  shown: Shown;
  actions: SkillActions;
}

export function InstallButton({ shown, actions, primary }: ActionProps & { primary?: boolean }) {
  const { running } = actions;
  const offer = offerOf(shown);
  if (!offer) return null;
  if (offer === "incomplete") return <span className="text-sm text-ink-faint">{t("skills.incomplete")}</span>;
  const busy = running?.action === "install" && running.id === shown.skill.id;
  return (
    <Button
      data-first={primary || undefined}
      look={primary ? "primary" : "plain"}
      busy={busy}
      disabled={running !== null}
      onClick={() => void actions.install(shown)}
    >
      {t(
        offer === "install"
          ? busy
            ? "skills.installing"
            : "skills.install"
          : busy
            ? "skills.updating"
            : "skills.update",
      )}
    </Button>
  );
}

export function RemoveButton({ shown, actions, onRemove }: ActionProps & { onRemove: () => void }) {
  if (!mayRemove(shown)) return null;
  return (
    <IconButton
      label={t("skills.remove")}
      icon={<Trash2 size={16} aria-hidden />}
      disabled={actions.running !== null}
      onClick={onRemove}
    />
  );
}

export function EnableSwitch({ shown, actions }: ActionProps) {
  const { install } = shown;
  if (!install) return null;
  return (
    <Switch
      bare
      label={t(install.enabled ? "skills.disable" : "skills.enable")}
      on={install.enabled}
      disabled={actions.running !== null}
      onChange={(on) => void actions.toggle(shown, on)}
    />
  );
}
