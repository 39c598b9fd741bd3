/** Reads the list of models that the server offers to a session. */
import {
  asArray,
  asRecord,
  deepEqual,
  definedFields,
  firstString,
  nullableString,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import {
  type ModelNumbers,
  type ModelPriceBasis,
  readModelMetadata,
  registerModelCatalogEntry,
} from "@zanvo/zoda/modelCatalog/modelCatalog";

export interface ServedModel extends Readonly<ModelNumbers> {
  /** The model id. */
  readonly zoda: string;
  /** The display label. */
  readonly value: string;
  /**
   * Null when there is no description, whereas the optional fields below are left out.
   */
  readonly description: string | null;
  readonly providerId?: string;
  readonly providerLabel?: string;
  readonly catalogMetadataAvailable?: boolean;
  readonly reasoning?: boolean;
  readonly reasoningEffortSupported?: boolean;
  readonly reasoningCapabilities?: { readonly supportedEffortLevels: readonly string[] };
  readonly modality?: string;
  readonly priceBasis?: ModelPriceBasis;
  readonly capabilities?: readonly string[];
  readonly integrationAccountId?: string;
}

/** Also registers each model's metadata in the model catalog. */
export function normalizeServedModels(models: unknown): ServedModel[] {
  // A bare string serves as both ID and label and adds nothing to the catalog. A record without a
  // usable ID yields an empty array, which flatMap drops, so the result can be shorter than the
  // input.
  return asArray(models).flatMap((model) =>
    typeof model === "string"
      ? { zoda: model, value: model, description: null }
      : (readServedModel(asRecord(model)) ?? []),
  );
}

export function sameServedModels(left: unknown, right: unknown): boolean {
  // The array check keeps two absent lists from counting as the same.
  return Array.isArray(left) && deepEqual(left, right);
}

/** The same metadata object when there are no models to add. */
export function withServedModels<Metadata extends UnknownRecord | null | undefined>(
  metadata: Metadata,
  models: readonly ServedModel[] | null | undefined,
): Metadata | UnknownRecord {
  // Copies the metadata and leaves the given object unchanged. An empty list does not clear models
  // that are already there.
  return models?.length ? { ...metadata, models } : metadata;
}

function readServedModel(model: UnknownRecord): ServedModel | null {
  // The name is the last resort for the ID and also for the label, so a record with only a name
  // uses it for both.
  const zoda = firstString(model.zoda, model.id, model.name);
  if (!zoda) return null;
  // Placed after the spread, the catalog flag replaces any metadataAvailable field that the row
  // itself carries.
  const metadata = readModelMetadata({
    ...model,
    metadataAvailable: model.catalogMetadataAvailable,
  });
  // The catalog receives the full metadata, including the deprecation date that is removed from
  // the served model below.
  registerModelCatalogEntry(zoda, metadata);

  const { metadataAvailable, deprecationDate: _catalogOnly, ...facts } = metadata;
  const levels = asRecord(model.reasoningCapabilities).supportedEffortLevels;
  // Flags of the wrong type become undefined instead of being converted, and effort levels that
  // are not text are filtered out. The facts are spread last, so they win over a field of the same
  // name.
  return definedFields<ServedModel>({
    zoda,
    value: firstString(model.value, model.label, model.name) ?? zoda,
    description: nullableString(model.description),
    providerId:
      firstString(model.providerId, model.provider_id, model.provider, model.family) || undefined,
    providerLabel:
      firstString(
        model.providerLabel,
        model.provider_label,
        model.providerName,
        model.provider_name,
      ) || undefined,
    catalogMetadataAvailable: metadataAvailable,
    reasoning: typeof model.reasoning === "boolean" ? model.reasoning : undefined,
    reasoningEffortSupported:
      typeof model.reasoningEffortSupported === "boolean"
        ? model.reasoningEffortSupported
        : undefined,
    reasoningCapabilities: Array.isArray(levels)
      ? { supportedEffortLevels: levels.filter((level) => typeof level === "string") }
      : undefined,
    ...facts,
  });
}
