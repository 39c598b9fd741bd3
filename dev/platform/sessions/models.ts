/** The models that the scripted agent pretends to run, with their prices. Two accounts share one of them. */

export const DEFAULT_MODEL = "scripted-large";

/**
 * Runs from weakest to strongest. Models that add a level spread this list and put "minimal"
 * before it or "xhigh" after it to keep that order.
 */
const LEVELS = ["low", "medium", "high"];

/**
 * An id is not unique here: "sample-quick-2-mini" is offered by two accounts, and only together
 * with integrationAccountId does it name one entry.
 */
const MODELS = [
  ...offered({ providerId: "local", providerLabel: "Local platform" }, [
    [DEFAULT_MODEL, "Scripted Large", 3, 15, LEVELS],
    ["scripted-small", "Scripted Small", 0.25, 1.25, LEVELS],
  ]),
  ...offered(
    {
      integrationAccountId: "account-own-key",
      providerId: "sample",
      providerLabel: "Sample AI (own key)",
    },
    [
      ["sample-deep-2", "Sample Deep 2", 5, 25, [...LEVELS, "xhigh"]],
      ["sample-quick-2-mini", "Sample Quick 2 mini", 0.25, 2, ["minimal", ...LEVELS]],
      ["sample-talk-1", "Sample Talk 1", 0.1, 0.4, []],
    ],
  ),
  ...offered(
    {
      integrationAccountId: "account-company",
      providerId: "sample",
      providerLabel: "Sample AI (company)",
    },
    [
      ["sample-quick-2-mini", "Sample Quick 2 mini", 0.25, 2, ["minimal", ...LEVELS]],
      ["gateway/eu/sample-deep-1:20260114", "Sample Deep 1", 4, 20, LEVELS],
    ],
  ),
];

/** Those of one account, or all of them. */
export function modelsOf(integrationAccountId: string | null) {
  // Null gives all seven models and "account-company" gives two. The local models have no account
  // id, so they appear only in the full list.
  return MODELS.filter(
    (model) => !integrationAccountId || model.integrationAccountId === integrationAccountId,
  );
}

export function pricesOf(ids: readonly string[]): object {
  // Unknown ids map to null and repeated ids share one key. For the model with two accounts the
  // first entry wins, which is harmless while both have the same prices.
  return Object.fromEntries(ids.map((id) => [id, MODELS.find((each) => each.id === id) ?? null]));
}

/**
 * The id is absent for the platform's own models, and the spread in offered then leaves the field
 * out.
 */
interface Account {
  readonly integrationAccountId?: string;
  readonly providerId: string;
  readonly providerLabel: string;
}

/**
 * Read by position, so swapping the two prices would still pass the type check.
 */
type Offer = [
  id: string,
  label: string,
  inputPrice: number,
  outputPrice: number,
  efforts: string[],
];

/**
 * An empty effort list switches both reasoning flags off, as for "sample-talk-1"; one level is
 * enough to switch them on.
 */
function offered(account: Account, offers: readonly Offer[]) {
  return offers.map(
    ([id, label, inputPricePerMTok, outputPricePerMTok, supportedEffortLevels]) => ({
      ...account,
      id,
      label,
      available: true,
      modality: "chat",
      reasoning: supportedEffortLevels.length > 0,
      reasoningEffortSupported: supportedEffortLevels.length > 0,
      reasoningCapabilities: { supportedEffortLevels },
      contextWindow: 200_000,
      maxOutput: 8192,
      inputPricePerMTok,
      outputPricePerMTok,
      priceBasis: "catalog",
    }),
  );
}
