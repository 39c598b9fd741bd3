/** Reads the model lists of servers and runtimes, which spell the same facts in several ways. */
import {
  asArray,
  asRecord,
  definedFields,
  isFilledText,
  isOneOf,
  isRecord,
  nullableString,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import {
  isSelectableChatModel,
  type ModelCatalogEntry,
  readModelMetadata,
  registerModelCatalogEntry,
} from "@zanvo/zoda/modelCatalog/modelCatalog";
import { prettifyModelLabel } from "./modelLabels";

/**
 * A missing list means that the model declared nothing on that point, while an empty list means
 * that it declared none.
 */
export interface ReasoningCapabilities {
  readonly supportedEffortLevels?: readonly string[];
  readonly supportedThinkingModes?: readonly string[];
}

/** What every form of a model option says about the model itself. */
export interface ModelFacts
  extends Omit<ModelCatalogEntry, "metadataAvailable" | "deprecationDate"> {
  readonly integrationAccountId?: string;
  readonly catalogMetadataAvailable?: boolean;
  readonly reasoning?: boolean;
  readonly reasoningEffortSupported?: boolean;
  readonly reasoningCapabilities?: ReasoningCapabilities;
}

export interface ZodaSessionModelOption extends ModelFacts {
  readonly id: string;
  readonly label: string;
  readonly description?: string;
  readonly providerId?: string;
  readonly providerLabel?: string;
  readonly available?: boolean;
}

/** An entry of the `models` or `operatingModes` list in a session's metadata. */
export interface MetadataModelOption extends ModelFacts {
  /** The model id or mode code. */
  readonly zoda: string;
  /** The label. */
  readonly value?: string;
  readonly description?: string | null;
  readonly providerId?: string;
  readonly providerLabel?: string;
  readonly accountLabel?: string;
  readonly selectionKey?: string;
}

/** The list's distinct chat models. Every entry is also registered in the model catalog. */
export function normalizeZodaSessionModelOptions(entries: unknown): ZodaSessionModelOption[] {
  // A Map keeps insertion order, so the options come out in the order of the server's list.
  const options = new Map<string, ZodaSessionModelOption>();
  for (const entry of asArray(entries)) {
    const option = readModelOption(entry);
    // The order matters: readModelOption registers a record's metadata first, and the chat test
    // then sees what this very entry says about its modality.
    if (!option || !isSelectableChatModel(option.id)) continue;
    // The same model under another account or provider is a separate option, but the case of the
    // id is ignored. For "M-1" and "m-1" of one provider the first entry is kept, with its own
    // spelling.
    const key = [option.integrationAccountId, option.providerId, option.id.toLowerCase()].join(
      "\n",
    );
    if (!options.has(key)) options.set(key, option);
  }
  return [...options.values()];
}

/**
 * Renames id and label to the metadata's `zoda` and `value`. Availability is dropped, a missing
 * description becomes null, and an empty capabilities list is left out altogether.
 */
export function zodaSessionModelOptionToMetadataOption(
  option: ZodaSessionModelOption,
): MetadataModelOption {
  const { id, label, description = null, capabilities, available: _notKept, ...facts } = option;
  return {
    zoda: id,
    value: label || id,
    description,
    ...knownFacts(facts),
    ...(capabilities?.length && { capabilities }),
  };
}

/** Leaves out the nulls and empty texts that another program may give for what it does not know. */
export function knownFacts<Facts extends object>(facts: Facts): Facts {
  // Compares with exactly these three values, so false and 0 stay: they are known facts.
  const known = Object.entries(facts).filter(([, value]) => !isOneOf([undefined, null, ""], value));
  return Object.fromEntries(known) as Facts;
}

/** Reads a list from a session's decrypted metadata; entries without a code are skipped. */
export function readMetadataOptions(entries: unknown): MetadataModelOption[] {
  // flatMap doubles as the filter: an empty array removes the entry, and a plain object is added
  // as one element.
  return asArray(entries).flatMap((value) => {
    const entry = asRecord(value);
    if (typeof entry.zoda !== "string") return [];
    return definedFields({
      zoda: entry.zoda,
      value: nullableString(entry.value) ?? undefined,
      description: nullableString(entry.description),
      providerId: firstFilled(entry.providerId),
      providerLabel: firstFilled(entry.providerLabel),
      accountLabel: firstFilled(entry.accountLabel),
      selectionKey: firstFilled(entry.selectionKey),
      ...readModelFacts(entry),
    });
  });
}

function readModelOption(entry: unknown): ZodaSessionModelOption | null {
  // A bare text carries no facts beyond the id, so it is returned at once without touching the
  // catalog.
  if (isFilledText(entry)) return { id: entry.trim(), label: prettifyModelLabel(entry) };
  if (!isRecord(entry)) return null;
  // The order is a preference: `id` beats `zoda`, and `name` is used as the id only if both are
  // missing or blank.
  const id = firstFilled(entry.id, entry.zoda, entry.name);
  if (!id) return null;
  // Option entries use the name catalogMetadataAvailable for what the catalog calls
  // metadataAvailable. The explicit field comes after the spread and so replaces any value the
  // entry has under the catalog's name.
  registerModelCatalogEntry(id, { ...entry, metadataAvailable: entry.catalogMetadataAvailable });

  const label = firstFilled(entry.label, entry.value, entry.display_name, entry.displayName);
  return definedFields({
    id,
    label: label && label !== id ? label : prettifyModelLabel(id),
    description: firstFilled(entry.description),
    providerId: firstFilled(entry.providerId, entry.provider_id, entry.provider, entry.family),
    providerLabel: firstFilled(
      entry.providerLabel,
      entry.provider_label,
      entry.providerName,
      entry.provider_name,
    ),
    available: flag(entry.available),
    ...readModelFacts(entry),
  });
}

/**
 * Shared by server entries and session metadata, so both read facts by the same rules. The two
 * catalog-only fields are taken out because ModelFacts excludes them. The remaining catalog facts
 * are spread last and win over a field of the same name above.
 */
function readModelFacts(entry: UnknownRecord): ModelFacts {
  const {
    metadataAvailable: _,
    deprecationDate: _catalogOnly,
    ...facts
  } = readModelMetadata(entry);
  const { reasoningCapabilities } = entry;
  return {
    reasoning: flag(entry.reasoning),
    catalogMetadataAvailable: flag(entry.catalogMetadataAvailable),
    reasoningEffortSupported: flag(entry.reasoningEffortSupported),
    reasoningCapabilities:
      reasoningCapabilities === undefined
        ? undefined
        : readReasoningCapabilities(asRecord(reasoningCapabilities)),
    integrationAccountId: firstFilled(entry.integrationAccountId, entry.integration_account_id),
    ...facts,
  };
}

/** Keeps levels that are new to this client: the model has the others as well. */
function readReasoningCapabilities(capabilities: UnknownRecord): ReasoningCapabilities {
  return definedFields({
    supportedEffortLevels: textsOf(capabilities.supportedEffortLevels),
    supportedThinkingModes: textsOf(capabilities.supportedThinkingModes),
  });
}

function textsOf(list: unknown): string[] | undefined {
  // Non-texts and blanks are removed and repeats collapse onto the first occurrence, so ["low",
  // "low"] becomes ["low"] and the given order is kept.
  return Array.isArray(list) ? [...new Set(list.filter(isFilledText))] : undefined;
}

/**
 * Blank or non-text candidates are passed over, so a later spelling can still supply the value.
 */
function firstFilled(...values: unknown[]): string | undefined {
  return values.find(isFilledText)?.trim();
}

/**
 * Does not convert: the text "true" or the number 1 counts as unknown, not as a yes.
 */
function flag(value: unknown): boolean | undefined {
  return typeof value === "boolean" ? value : undefined;
}
