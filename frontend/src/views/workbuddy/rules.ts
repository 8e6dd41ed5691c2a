import type { CustomRelayServiceSummary, ModelBinding, WorkBuddyStatus } from "../../native/contract";
import { injectedModels, type Injections, noInjection } from "../../relays/injection";
import { nameOf } from "../../relays/services";

type Reason = "oauthPending" | "keyRequired" | "catalogUnavailable" | "configureModels";

export interface Provider {
  id: string;
  name: string;
  /** Null for Korvel's service. */
  service: CustomRelayServiceSummary | null;
  models: ModelBinding[];
  /** Why the provider can't be chosen, or null if it can. */
  reason: Reason | null;
}

export const korvelId = "korvel";

interface Known {
  services: CustomRelayServiceSummary[];
  injections: Injections;
  /** The models of Korvel's service, or null if they can't be read. */
  defaultModels: string[] | null;
  bound: ModelBinding[];
}

/** Returns who can provide models for WorkBuddy: Korvel's service first, then the relay services in order. */
export function providersOf({ services, injections, defaultModels, bound }: Known): Provider[] {
  const choice = (providerId: string, model: string, thinks: boolean): ModelBinding => {
    const known = bound.find((binding) => binding.providerId === providerId && binding.model === model);
    return {
      providerId,
      model,
      supportsToolCall: known?.supportsToolCall ?? true,
      supportsImages: known?.supportsImages ?? false,
      supportsReasoning: known?.supportsReasoning ?? thinks,
    };
  };
  const defaults = defaultModels ?? [];
  const korvel: Provider = {
    id: korvelId,
    name: "Korvel",
    service: null,
    models: defaults.map((model) => choice(korvelId, model, false)),
    reason: !defaultModels ? "catalogUnavailable" : defaults.length ? null : "configureModels",
  };
  const relays = services.map((service): Provider => {
    const injection = injections[service.slugKey] ?? noInjection;
    const thinks = (model: string) =>
      injection.modelReasoning[model]?.efforts.some((effort) => effort !== "none") ?? looksThinking(model);
    const models = injectedModels(injection, defaults).map((model) =>
      choice(service.id, model, thinks(model)),
    );
    const reason = service.oauth
      ? "oauthPending"
      : !service.hasApiKey
        ? "keyRequired"
        : injection.enabled && !defaultModels
          ? "catalogUnavailable"
          : models.length === 0
            ? "configureModels"
            : null;
    return { id: service.id, name: nameOf(service), service, models, reason };
  });
  return [korvel, ...relays];
}

/** Guesses from a model's name whether it can reason, because model services don't report that. */
const looksThinking = (model: string) => /^(o\d|gpt-5)|reason|think|(^|[-/])r1\b/i.test(model);

export const boundProviders = ({ models }: WorkBuddyStatus) =>
  new Set(models.map(({ providerId }) => providerId));

export function planOf(status: WorkBuddyStatus, providers: Provider[], selected: ReadonlySet<string>) {
  const chosen = providers.filter(({ id }) => selected.has(id));
  const missing = [...selected].filter((id) => !providers.some((provider) => provider.id === id));
  const models = chosen.flatMap((provider) => provider.models);
  const changed =
    !sameChoices(models, status.models) ||
    missing.length > 0 ||
    !sameIds(boundProviders(status), selected) ||
    status.models.some(({ menuId }) => !menuId);
  const settled =
    !changed &&
    !status.needsUpdate &&
    !status.pending &&
    status.running &&
    status.appliedCount === models.length;
  return {
    chosen,
    missing,
    models,
    changed,
    canApply:
      !status.foreignOwner &&
      status.conflictCount === 0 &&
      missing.length === 0 &&
      chosen.every(({ reason }) => !reason) &&
      models.length > 0 &&
      models.length <= mostModels &&
      !settled,
    canRemove:
      !status.foreignOwner &&
      (status.models.length > 0 || status.appliedCount > 0 || status.pending || status.conflictCount > 0),
    /**
     * Whether the user can choose another folder. Not while the current folder has models from Korvel,
     * because they would be left behind there.
     */
    canMove: !changed && status.appliedCount === 0 && !status.pending && status.conflictCount === 0,
  };
}

export const mostModels = 100;

const sameIds = (a: ReadonlySet<string>, b: ReadonlySet<string>) =>
  a.size === b.size && [...a].every((id) => b.has(id));

const sameChoices = (a: ModelBinding[], b: ModelBinding[]) =>
  a.length === b.length &&
  a.every((one, at) => {
    const other = b[at]!;
    return (
      one.providerId === other.providerId &&
      one.model === other.model &&
      one.supportsImages === other.supportsImages &&
      one.supportsReasoning === other.supportsReasoning &&
      one.supportsToolCall === other.supportsToolCall
    );
  });
