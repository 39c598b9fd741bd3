/** The process-wide cache of what is known about each model id, with a tolerant lookup. */
import { deepEqual, definedFields, isFilledText, isFiniteNumber } from "@zanvo/zoda/lib/records";

export const MODEL_NUMBER_FIELDS = [
  "contextWindow",
  "maxOutput",
  "inputPricePerMTok",
  "outputPricePerMTok",
  "cacheReadPricePerMTok",
  "cacheWritePricePerMTok",
] as const;

/** Token limits, and prices per million tokens. */
export type ModelNumbers = { [Field in (typeof MODEL_NUMBER_FIELDS)[number]]?: number };

export type ModelPriceBasis = "catalog" | "list-equivalent";

export interface ModelCatalogEntry extends Readonly<ModelNumbers> {
  readonly metadataAvailable?: boolean;
  readonly modality?: string;
  readonly priceBasis?: ModelPriceBasis;
  /** YYYY-MM-DD. */
  readonly deprecationDate?: string;
  readonly capabilities?: readonly string[];
}

/** Unchecked metadata, as a server sent it. */
export type ModelMetadata = { readonly [Field in keyof ModelCatalogEntry]?: unknown };

interface IndexRow {
  readonly entry: ModelCatalogEntry;
  readonly plain: string;
  readonly normalized: string;
}

const DATE_PREFIX = /^\d{4}-\d{2}-\d{2}/;
const DATE_SUFFIX = /^-\d{4}-\d{2}-\d{2}(?:$|[-.:])/;

const entries = new Map<string, ModelCatalogEntry>();
const matchMemo = new Map<string, ModelCatalogEntry | null>();
let matchIndex: readonly IndexRow[] | null = null;

export function modelCatalogKey(modelId: string | null | undefined): string {
  return modelId?.trim().toLowerCase() ?? "";
}

/** Merges the valid fields into the model's entry. An invalid field never clears a stored one. */
export function registerModelCatalogEntry(
  modelId: string | null | undefined,
  metadata: ModelMetadata,
): void {
  const key = modelCatalogKey(modelId);
  const update = readModelMetadata(metadata);
  if (!key || Object.keys(update).length === 0) return;

  const stored = entries.get(key);
  const next =
    update.metadataAvailable === false ? { metadataAvailable: false } : { ...stored, ...update };
  if (deepEqual(stored, next)) return;
  entries.set(key, next);
  matchMemo.clear();
  matchIndex = null;
}

/** Also finds the base model of an id with a provider prefix, other separators or a date stamp. */
export function lookupModelCatalog(modelId: string | null | undefined): ModelCatalogEntry | null {
  const key = modelCatalogKey(modelId);
  if (!key) return null;
  const known = entries.get(key) ?? matchMemo.get(key);
  if (known !== undefined) return known;

  const match = matchCatalog(key, "plain") ?? matchCatalog(normalizeSeparators(key), "normalized");
  matchMemo.set(key, match);
  return match;
}

/** False only for a model known to have another modality than chat. */
export function isSelectableChatModel(modelId: string | null | undefined): boolean {
  const entry = lookupModelCatalog(modelId);
  if (!entry?.modality || entry.metadataAvailable === false) return true;
  return entry.modality.toLowerCase() === "chat";
}

/** The valid fields of the metadata; the others are left out. */
export function readModelMetadata(metadata: ModelMetadata): ModelCatalogEntry {
  const { metadataAvailable, modality, priceBasis, deprecationDate } = metadata;
  const numbers: ModelNumbers = {};
  for (const field of MODEL_NUMBER_FIELDS) {
    const value = metadata[field];
    if (isFiniteNumber(value)) numbers[field] = value;
  }
  const capabilities = Array.isArray(metadata.capabilities)
    ? metadata.capabilities.filter(isFilledText).map((capability) => capability.trim())
    : [];
  return definedFields<ModelCatalogEntry>({
    metadataAvailable: typeof metadataAvailable === "boolean" ? metadataAvailable : undefined,
    modality: isFilledText(modality) ? modality.trim() : undefined,
    ...numbers,
    priceBasis:
      priceBasis === "catalog" || priceBasis === "list-equivalent" ? priceBasis : undefined,
    deprecationDate:
      typeof deprecationDate === "string" ? DATE_PREFIX.exec(deprecationDate)?.[0] : undefined,
    capabilities: capabilities.length > 0 ? capabilities : undefined,
  });
}

/** The longest matching key wins; among equally long keys, the one registered first. */
function matchCatalog(query: string, column: "plain" | "normalized"): ModelCatalogEntry | null {
  matchIndex ??= [...entries].map(([key, entry]) => ({
    entry,
    plain: withoutProvider(key),
    normalized: withoutProvider(normalizeSeparators(key)),
  }));
  const tail = withoutProvider(query);
  let best: IndexRow | null = null;
  for (const row of matchIndex) {
    const key = row[column];
    if (!tail.startsWith(key) || (best && best[column].length >= key.length)) continue;
    if (tail === key || DATE_SUFFIX.test(tail.slice(key.length))) best = row;
  }
  return best?.entry ?? null;
}

function withoutProvider(key: string): string {
  return key.slice(key.lastIndexOf("/") + 1);
}

function normalizeSeparators(key: string): string {
  return key.replace(/[\s_.]+/g, "-");
}
