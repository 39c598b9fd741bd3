/** Tells models apart that several accounts offer under the same id, label or provider. */
import type { ModelFacts } from "./modelOptions";
import type { AgentModeOption } from "./modeTables";

export interface SessionModelOption extends AgentModeOption, ModelFacts {
  readonly providerId?: string | null;
  /** Without notes on how the provider is signed in to, unlike `fullProviderLabel`. */
  readonly providerLabel?: string | null;
  readonly fullProviderLabel?: string;
  readonly accountLabel?: string | null;
  /** The model's label without its provider. */
  readonly modelLabel?: string;
  readonly selectionKey?: string;
}

type Trait = (model: SessionModelOption) => string | null | undefined;

const keyOf: Trait = ({ key }) => key;
const labelOf: Trait = ({ modelLabel, name }) => (modelLabel ?? name).toLowerCase();
const providerOf: Trait = ({ providerLabel }) => providerLabel;
const fullLabelOf: Trait = ({ fullProviderLabel, providerLabel }) =>
  fullProviderLabel ?? providerLabel;
const payerOf: Trait = ({ integrationAccountId, providerLabel }) =>
  integrationAccountId ?? providerLabel;

/** Each account's models once, with a selection key of their own and labels that say who pays. */
export function tellAccountsApart(models: readonly SessionModelOption[]): SessionModelOption[] {
  const byKey = new Map<string, SessionModelOption>();
  for (const model of models) {
    const { key, integrationAccountId: account } = model;
    const selectionKey = model.selectionKey ?? (account && `${account}:${key}`);
    if (byKey.has(selectionKey ?? key)) continue;
    byKey.set(selectionKey ?? key, selectionKey ? { ...model, selectionKey } : model);
  }
  const offers = [...byKey.values()];

  const sharesProvider = differing(offers, providerOf, payerOf);
  const sharesFullLabel = differing(offers, fullLabelOf, payerOf);
  const sharesKey = differing(offers, keyOf, payerOf);
  const sharesLabel = differing(offers, labelOf, payerOf);
  const isOneOfSeveral = differing(
    offers,
    (model) => `${payerOf(model)}\n${labelOf(model)}`,
    keyOf,
  );

  return offers.map((offer) => {
    const { key, integrationAccountId: account } = offer;
    const label = fullLabelOf(offer);
    const payer =
      label && account && sharesFullLabel(offer) ? `${label} (${account})` : (label ?? account);
    return {
      ...offer,
      ...(sharesProvider(offer) && { providerLabel: payer }),
      ...((sharesKey(offer) || sharesLabel(offer)) && {
        accountLabel: offer.accountLabel ?? payer,
      }),
      ...(isOneOfSeveral(offer) && { modelLabel: `${offer.modelLabel ?? offer.name} (${key})` }),
    };
  });
}

/** Tells whether a model shares one trait with a model that differs from it in the other. */
function differing(
  models: readonly SessionModelOption[],
  shared: Trait,
  other: Trait,
): (model: SessionModelOption) => boolean {
  const found = new Map<unknown, Set<unknown>>();
  for (const model of models) {
    const others = found.get(shared(model)) ?? new Set();
    found.set(shared(model), others.add(other(model)));
  }
  return (model) => (found.get(shared(model))?.size ?? 0) > 1;
}
