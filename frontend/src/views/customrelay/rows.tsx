import { useQuery } from "@tanstack/react-query";
import { ChevronDown, FlaskConical, GripVertical, Pencil, Server, Trash2, UserRound } from "lucide-react";
import { type HTMLAttributes, type ReactNode, type Ref, useState } from "react";
import { storedModels } from "../../catalog/defaultModels";
import { t } from "../../i18n";
import mark from "../../images/logo-mark.svg";
import type { CustomRelayServiceSummary } from "../../native/contract";
import { injections, relayMode } from "../../relays/choice";
import { injectedModels } from "../../relays/injection";
import { isRetired, nameOf } from "../../relays/services";
import { korvelService } from "../../service/control";
import { openAddress } from "../../desktop/openAddress";
import { Button, IconButton } from "../../ui/Button";
import { classes } from "../../ui/classes";
import { Badge } from "../../ui/Notice";
import { Spinner } from "../../ui/Spinner";
import { useWatched } from "../../watched";
import { AccountPanel, quotaQuery } from "./AccountPanel";
import { quotaLine } from "./rules";

const providers = { chatgpt: "ChatGPT", copilot: "GitHub Copilot", grok: "Grok" };

interface KorvelProps {
  chosen: boolean;
  busy: boolean;
  onUse: () => void;
}

/** The row for Korvel's service, which always comes first. */
export function KorvelRow({ chosen, busy, onUse }: KorvelProps) {
  return (
    <li className="flex min-h-15 items-center gap-3 py-2">
      <img src={mark} alt="" className="size-9 shrink-0 rounded-lg" />
      <Title
        name={t("customRelay.korvel")}
        badge={t("customRelay.officialRoute")}
        text={t("customRelay.korvelText")}
      />
      {relayMode() === "inject" ? (
        <Badge tone="accent">{t("relayMode.default")}</Badge>
      ) : (
        <Choice name={t("customRelay.korvel")} chosen={chosen} busy={busy} onUse={onUse} />
      )}
    </li>
  );
}

interface ServiceProps extends KorvelProps {
  service: CustomRelayServiceSummary;
  moving: boolean;
  /** The properties of the handle by which the user drags this row. Null if there is only one service. */
  handle: HTMLAttributes<HTMLElement> | null;
  onOpen: (what: "edit" | "signIn" | "models" | "test" | "delete") => void;
  ref: Ref<HTMLLIElement>;
  style: { order: number };
}

export function ServiceRow({
  service,
  chosen,
  busy,
  moving,
  handle,
  onUse,
  onOpen,
  ref,
  style,
}: ServiceProps) {
  const [details, setDetails] = useState(false);
  const { oauth, slugKey } = service;
  const name = nameOf(service);
  const retired = isRetired(service);
  const inject = relayMode() === "inject";
  const Icon = oauth ? UserRound : Server;
  return (
    <li
      ref={ref}
      style={style}
      className={classes(
        "group relative border-t border-line",
        moving && "z-10 -mx-5 rounded-lg bg-surface px-5 shadow-float",
      )}
    >
      <div className="flex min-h-15 items-center gap-3 py-2">
        {handle && (
          <span
            {...handle}
            role="button"
            tabIndex={0}
            aria-label={t("customRelay.move", { name })}
            title={t("customRelay.moveHint")}
            className="absolute top-0 -left-5 grid h-15 w-5 cursor-grab touch-none place-items-center rounded text-ink-faint opacity-0 group-focus-within:opacity-100 group-hover:opacity-100"
          >
            <GripVertical size={14} aria-hidden />
          </span>
        )}
        <span className="grid size-9 shrink-0 place-items-center rounded-lg bg-sunken text-ink-soft">
          <Icon size={18} aria-hidden />
        </span>
        <Title
          name={name}
          badge={
            retired ? t("oauth.retiredLabel") : t(oauth ? "oauth.loginMethod" : "customRelay.customRoute")
          }
          warn={retired}
          text={<Subtitle service={service} />}
        />
        <div className="flex shrink-0 items-center">
          {oauth && !retired && (
            <IconButton
              label={t("oauth.details", { name })}
              aria-expanded={details}
              icon={
                <ChevronDown
                  size={16}
                  aria-hidden
                  className={classes("transition-transform", details && "rotate-180")}
                />
              }
              onClick={() => setDetails(!details)}
            />
          )}
          {!retired && (
            <>
              <IconButton
                label={t("customRelay.testNamed", { name })}
                icon={<FlaskConical size={16} aria-hidden />}
                onClick={() => onOpen("test")}
              />
              <IconButton
                label={t("customRelay.editNamed", { name })}
                icon={<Pencil size={15} aria-hidden />}
                onClick={() => onOpen("edit")}
              />
            </>
          )}
          <span title={chosen ? t("customRelay.deleteActiveBlocked") : undefined}>
            <IconButton
              label={t("customRelay.deleteNamed", { name })}
              icon={<Trash2 size={16} aria-hidden />}
              disabled={chosen || busy}
              onClick={() => onOpen("delete")}
            />
          </span>
        </div>
        <div className="flex w-22 shrink-0 justify-end">
          {!retired &&
            (inject ? (
              <MenuChoice slugKey={slugKey} name={name} onChoose={() => onOpen("models")} />
            ) : (
              <Choice name={name} chosen={chosen} busy={busy} onUse={onUse} />
            ))}
        </div>
      </div>
      {details && <AccountPanel service={service} onSignIn={() => onOpen("signIn")} />}
    </li>
  );
}

interface TitleProps {
  name: string;
  badge: string;
  warn?: boolean;
  text: ReactNode;
}

const Title = ({ name, badge, warn, text }: TitleProps) => (
  <div className="min-w-0 flex-1">
    <div className="flex items-center gap-2">
      <div className="truncate font-medium">{name}</div>
      <Badge tone={warn ? "warn" : "neutral"}>{badge}</Badge>
    </div>
    <div className="truncate text-sm text-ink-faint">{text}</div>
  </div>
);

/** Shows a service's address, or how much of an account's usage is left. */
function Subtitle({ service }: { service: CustomRelayServiceSummary }) {
  const { id, baseUrl, oauth, websiteUrl } = service;
  if (isRetired(service)) return t("oauth.retiredText", { provider: providers[oauth!.provider] });
  if (oauth) return <QuotaLine serviceId={id} />;
  const address = baseUrl.replace(/^https?:\/\//, "");
  if (!websiteUrl) return address;
  return (
    <>
      {address}
      {" · "}
      <button
        type="button"
        className="rounded hover:text-accent hover:underline"
        onClick={() => void openAddress(websiteUrl)}
      >
        {t("customRelay.openWebsite")}
      </button>
    </>
  );
}

function Choice({ name, chosen, busy, onUse }: KorvelProps & { name: string }) {
  const { phase } = useWatched(korvelService.state);
  if (!chosen)
    return (
      <Button disabled={busy} aria-label={t("customRelay.selectNamed", { name })} onClick={onUse}>
        {t("customRelay.select")}
      </Button>
    );
  const text = t(phase === "active" ? "customRelay.currentRoute" : "customRelay.chosenRoute");
  return <Badge tone="accent">{phase === "starting" ? <Spinner size={12} /> : text}</Badge>;
}

function MenuChoice({ slugKey, name, onChoose }: { slugKey: string; name: string; onChoose: () => void }) {
  const injection = injections()[slugKey];
  const count = injection ? injectedModels(injection, storedModels()).length : 0;
  return (
    <Button aria-label={t("catalogInject.chooseNamed", { name })} onClick={onChoose}>
      {count ? t("catalogInject.models", { count }) : t("catalogInject.choose")}
    </Button>
  );
}

function QuotaLine({ serviceId }: { serviceId: string }) {
  const { data, error } = useQuery(quotaQuery(serviceId));
  if (data) return quotaLine(data, Date.now() / 1000) || t("oauth.loginMethod");
  return error ? String(error) : t("oauth.quota.loading");
}
