/** Turns the model and mode lists in a session's metadata into the options of its pickers. */
import { definedFields, isOneOf, lookUp, type UnknownRecord } from "@zanvo/zoda/lib/records";
import {
  isSelectableChatModel,
  lookupModelCatalog,
  registerModelCatalogEntry,
} from "@zanvo/zoda/modelCatalog/modelCatalog";
import { type SessionModelOption, tellAccountsApart } from "./modelAccounts";
import {
  modelOptionDisplayName,
  prettifyModelLabel,
  providerDisplayLabel,
  withProvider,
} from "./modelLabels";
import {
  knownFacts,
  type MetadataModelOption,
  type ModelFacts,
  type ReasoningCapabilities,
  readMetadataOptions,
} from "./modelOptions";
import {
  type AgentFamily,
  type AgentModeOption,
  AUTO_MODEL_OPTION,
  getCodexModelModes,
  getHardcodedModelModes,
  getHardcodedPermissionModes,
  OWN_AGENT_FAMILY,
  type Translate,
} from "./modeTables";

type SessionMetadata = UnknownRecord | null | undefined;

/** The own family has "Auto routing" instead of what a server lists under these keys. */
const OWN_FAMILY_KEYS: readonly string[] = ["default", AUTO_MODEL_OPTION.key];

/**
 * Keyed by auto-routing mode. "off" has no text here because that mode removes the option
 * altogether.
 */
const AUTO_ROUTING_DESCRIPTIONS = {
  reasoning:
    "Use one configured provider and model. Zanvo adjusts only its reasoning level for each message.",
  modelAndReasoning:
    "Use one configured provider. Zanvo chooses its model and reasoning level for each message.",
  custom:
    "Zanvo chooses the provider, model and reasoning from your configured routes for each task’s difficulty.",
};

/** Undefined when nothing says whether the model takes a reasoning effort. */
export function reasoningEffortSupportForModel(
  modelId: string,
  declaredSupport?: boolean,
  reasoning?: boolean,
  capabilities?: readonly string[],
  reasoningCapabilities?: ReasoningCapabilities,
): boolean | undefined {
  // An explicit false ends the search and beats even a filled list of levels. A declared true is
  // weighed further down, after the capabilities record.
  if (declaredSupport === false) return false;
  // A capabilities record decides alone: ["low"] gives true, [] gives false, and a missing list
  // gives undefined even if support was declared.
  if (reasoningCapabilities) {
    const levels = reasoningCapabilities.supportedEffortLevels;
    return levels && levels.length > 0;
  }
  const reasons = (list?: readonly string[]) =>
    list?.some((capability) => capability.trim().toLowerCase() === "reasoning");
  const supported =
    declaredSupport ||
    reasoning ||
    reasons(capabilities) ||
    reasons(lookupModelCatalog(modelId)?.capabilities);
  // A false result here means only that no source mentioned reasoning, so it becomes undefined.
  // False is kept for a declared lack of support.
  return supported || undefined;
}

/**
 * Takes a metadata entry as well as a finished option, so both are judged by the same rules.
 */
function supportOf(modelId: string, facts: ModelFacts): boolean | undefined {
  const { reasoningEffortSupported: declared, reasoning, capabilities } = facts;
  return reasoningEffortSupportForModel(
    modelId,
    declared,
    reasoning,
    capabilities,
    facts.reasoningCapabilities,
  );
}

export function withDeclaredModelReasoningSupport(option: SessionModelOption): SessionModelOption {
  const support = supportOf(option.key, option);
  // The same object comes back when there is no flag to set or correct. Otherwise a copy is made,
  // in which a declared true can end up undefined, as with an empty capabilities record.
  if (support === undefined && option.reasoningEffortSupported === undefined) return option;
  return definedFields({ ...option, reasoningEffortSupported: support });
}

export function mapMetadataOptions(
  entries?: readonly MetadataModelOption[] | null,
): SessionModelOption[] {
  // Gives one option per entry in the served order; duplicates are not removed here.
  return (entries ?? []).map((entry) => {
    // `reasoning` and `priceBasis` are taken out so that they do not reach the option through the
    // remaining facts. `reasoning` still counts, because `supportOf` receives the whole entry.
    const {
      zoda,
      value,
      providerId,
      providerLabel,
      reasoning: _,
      priceBasis: __,
      ...facts
    } = entry;
    // The known facts are spread first, so the fields computed below win over facts of the same
    // name.
    return definedFields({
      ...knownFacts(facts),
      key: zoda,
      name: modelOptionDisplayName(zoda, value, providerId, providerLabel),
      description: entry.description ?? null,
      providerId: providerId ?? null,
      providerLabel: providerDisplayLabel(providerId, providerLabel),
      fullProviderLabel: providerLabel,
      accountLabel: entry.accountLabel ?? null,
      modelLabel: value,
      reasoningEffortSupported: supportOf(zoda, entry),
    });
  });
}

/** Also registers the session's models in the model catalog. */
export function getAvailableModels(
  family: AgentFamily,
  metadata: SessionMetadata,
  translate?: Translate,
): SessionModelOption[] {
  const entries = readMetadataOptions(metadata?.models);
  // Registration has to come before mapping: `supportOf` looks the models up in the catalog, and
  // `isSelectableChatModel` is given nothing but the key.
  for (const entry of entries) {
    const metadataAvailable = entry.catalogMetadataAvailable;
    registerModelCatalogEntry(entry.zoda, { ...entry, metadataAvailable });
  }
  const served = mapMetadataOptions(entries);
  // This family has no hardcoded fallback: with nothing served, the result is the auto-routing
  // option alone. Labels are settled before accounts are told apart, so that step sees the final
  // names.
  if (family === OWN_AGENT_FAMILY) {
    const chatModels = served.filter(
      ({ key }) => !OWN_FAMILY_KEYS.includes(key) && isSelectableChatModel(key),
    );
    return [AUTO_MODEL_OPTION, ...tellAccountsApart(chatModels.map(withOwnFamilyLabel))];
  }
  if (served.length === 0) return getHardcodedModelModes(family, translate);
  // Codex needs a "default" choice. If the server lists only "big-one", the built-in entry goes
  // before it; a served "default" is used as it is.
  const lacksDefault = family === "codex" && !findOptionByKey(served, "default");
  return [...(lacksDefault ? getCodexModelModes() : []), ...tellAccountsApart(served)];
}

function withOwnFamilyLabel(option: SessionModelOption): SessionModelOption {
  const { key, modelLabel: label } = option;
  // A label that merely repeats the key is treated as missing: "big-one" becomes "Big one", while
  // a served "GPT-5" stays.
  const modelLabel = label && label !== key ? label : prettifyModelLabel(key);
  return { ...option, modelLabel, name: withProvider(option.providerLabel, modelLabel) };
}

export function getAvailablePermissionModes(
  family: AgentFamily,
  metadata: SessionMetadata,
  translate: Translate,
): AgentModeOption[] {
  // For these families the served operating modes are not even read, so a server cannot change
  // their list.
  const isFixed = isOneOf(["claude", "codex", "openclaw", OWN_AGENT_FAMILY], family);
  const served = isFixed ? [] : mapMetadataOptions(readMetadataOptions(metadata?.operatingModes));
  const modes = served.length > 0 ? served : getHardcodedPermissionModes(family, translate);
  return modes.map(tidyModeName);
}

/** Some agents name these two modes by repeating their code. */
function tidyModeName(mode: AgentModeOption): AgentModeOption {
  // Trimming and lower case serve the comparison only; the returned option keeps its own key.
  const key = mode.key.trim().toLowerCase();
  const name = mode.name.trim().toLowerCase();
  if (key === "build" && isOneOf(["build", "build, build"], name))
    return { ...mode, name: "Build" };
  if (key === "plan" && isOneOf(["plan", "plan/plan"], name)) return { ...mode, name: "Plan" };
  return mode;
}

/** Removes or describes the "auto" entry by the account's auto-routing mode. */
export function modelOptionsForAutoRoutingMode<Option extends AgentModeOption>(
  options: readonly Option[],
  mode?: string | null,
): Option[] {
  if (mode === "off") return options.filter(({ key }) => key !== AUTO_MODEL_OPTION.key);
  // A null or unknown mode falls back to the option's standard description.
  const description =
    lookUp(AUTO_ROUTING_DESCRIPTIONS, mode ?? "") ?? AUTO_MODEL_OPTION.description;
  // The shared auto option is copied rather than changed, since other lists hold the same object.
  return options.map((option) =>
    option.key === AUTO_MODEL_OPTION.key ? { ...option, description } : option,
  );
}

export function findOptionByKey<Option extends AgentModeOption>(
  options: readonly Option[],
  key: string | null | undefined,
): Option | null {
  // A null, undefined or empty key gives null. If several options share a key, the first one wins.
  return (key && options.find((option) => option.key === key)) || null;
}

/** The option of the first candidate key that has one. */
export function resolveCurrentOption<Option extends AgentModeOption>(
  options: readonly Option[],
  candidateKeys: readonly (string | null | undefined)[],
): Option | null {
  // The order of the candidates decides, not the order of the options.
  return candidateKeys.map((key) => findOptionByKey(options, key)).find(Boolean) ?? null;
}
