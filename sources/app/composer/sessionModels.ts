/** The models that a session can use, the one that it does use, and what a change of model writes. */
import type { AgentModelOption } from "@zanvo/zoda/agentChat/composer/composerIndex";
import { createLog } from "@zanvo/zoda/lib/log";
import { asRecord, textOf, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { UNDECLARED_EFFORT_LEVELS } from "@zanvo/zoda/modelCatalog/reasoningEffort";
import type { Session } from "@zanvo/zoda/records/session";
import { selectedIntegrationAccount, sessionMachineId } from "@zanvo/zoda/sessions/sessionRecord";
import type { SessionModelOption } from "@zanvo/zoda/zodaSessions/models/modelAccounts";
import { listZodaSessionModelOptions } from "@zanvo/zoda/zodaSessions/models/modelCatalogRead";
import {
  prettifyModelLabel,
  providerDisplayLabel,
} from "@zanvo/zoda/zodaSessions/models/modelLabels";
import {
  type MetadataModelOption,
  zodaSessionModelOptionToMetadataOption,
} from "@zanvo/zoda/zodaSessions/models/modelOptions";
import {
  AUTO_MODEL_OPTION,
  getEffortLevelsForModel,
  OWN_AGENT_FAMILY,
} from "@zanvo/zoda/zodaSessions/models/modeTables";
import { getAvailableModels } from "@zanvo/zoda/zodaSessions/models/sessionOptions";
import { useEffect, useMemo, useState } from "react";

const log = createLog("composer");

export function agentFamily({ metadata }: Session): string {
  return textOf(asRecord(metadata), "flavor") ?? OWN_AGENT_FAMILY;
}

/**
 * Those of all accounts, and a way to read them again. The session's own list stands in until theirs has
 * loaded, and if it cannot be.
 */
export function useSessionModels(session: Session): [SessionModelOption[], () => void] {
  const { metadata } = session;
  const family = agentFamily(session);
  const machineId = sessionMachineId(session);
  const accountId = selectedIntegrationAccount(session);
  const [served, setServed] = useState<readonly MetadataModelOption[]>();
  const [attempt, setAttempt] = useState(1);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new attempt reads the same list again
  useEffect(() => {
    let current = true;
    listModels(machineId, accountId).then(
      (options) => current && setServed(options.map(zodaSessionModelOptionToMetadataOption)),
      (failure) => log.warn("Failed to load the session's models.", failure),
    );
    return () => {
      current = false;
    };
  }, [machineId, accountId, attempt]);
  // An empty list says that the session's account offers nothing, as when it was removed.
  const isOffer = served && (accountId !== null || served.length > 0);
  const models = useMemo(
    () => getAvailableModels(family, isOffer ? { models: served } : metadata),
    [family, metadata, served, isOffer],
  );
  return [models, () => setAttempt((current) => current + 1)];
}

/** If no model names its account, only the server can tell which ones the session's account offers. */
async function listModels(machineId: string | null, accountId: string | null) {
  const models = await listZodaSessionModelOptions(machineId);
  return !accountId || namesAccounts(models)
    ? models
    : listZodaSessionModelOptions(machineId, accountId);
}

function namesAccounts(models: readonly { readonly integrationAccountId?: string }[]): boolean {
  return models.some(({ integrationAccountId }) => integrationAccountId);
}

/** Also names a model that the list lacks, or that the session's account no longer offers. */
export function currentModel(session: Session, models: SessionModelOption[]): SessionModelOption {
  const key =
    textOf(asRecord(session.metadata?.zodaConfig), "modelMode") || session.modelMode || "default";
  const accountId = selectedIntegrationAccount(session);
  const offers = models.filter((model) => model.key === key);
  const [first] = offers;
  if (!first) return { key, name: key === "default" ? "Default model" : prettifyModelLabel(key) };
  const isOnlyOffer = offers.length === 1 && !(accountId && first.integrationAccountId);
  return (
    offers.find(({ integrationAccountId = null }) => integrationAccountId === accountId) ??
    // An empty selection key matches no offer, so the picker marks none as the one that is paid for.
    (isOnlyOffer ? first : { ...first, accountLabel: null, selectionKey: "" })
  );
}

/**
 * The pill names the model, and its account where the model alone does not tell who pays. A phone cuts it
 * off, so what models have in common stands last, and "Anthropic (own key)" is just "own key".
 */
export function pillName(option: SessionModelOption): string {
  const { key, name, modelLabel = name, accountLabel, providerId } = option;
  const [, path, id] = /^(.+)\/(.+)$/.exec(key) ?? [];
  const isPath = id && modelLabel === prettifyModelLabel(key);
  const model = isPath ? `${prettifyModelLabel(id)} (${path})` : modelLabel;
  if (!accountLabel) return model;
  const provider = `${providerDisplayLabel(providerId, accountLabel)} `;
  const account = accountLabel.startsWith(provider)
    ? accountLabel.slice(provider.length).replace(/^\((.*)\)$/, "$1")
    : accountLabel;
  return `${model} · ${account}`;
}

export function shownEffort(session: Session): string {
  const config = asRecord(session.metadata?.zodaConfig);
  return textOf(config, "reasoningEffort") ?? session.thoughtMode ?? "auto";
}

/** The levels that one can choose besides "auto". */
export function effortsOf(session: Session, model: SessionModelOption): readonly string[] {
  if (model.reasoningEffortSupported === false) return [];
  const family = agentFamily(session);
  const levels = getEffortLevelsForModel(family, model.key, model.reasoningCapabilities);
  if (levels.length === 0 && model.reasoningEffortSupported) return UNDECLARED_EFFORT_LEVELS;
  return levels.map(({ key }) => key);
}

/** What a choice of this model writes into the session's configuration. */
export function modelSettings(
  session: Session,
  models: readonly SessionModelOption[],
  chosen: AgentModelOption,
): UnknownRecord {
  const { key, selectionKey } = chosen;
  const model = models.find((each) => each.key === key && each.selectionKey === selectionKey);
  const effort = shownEffort(session);
  const keepsEffort = effort === "auto" || (model && effortsOf(session, model).includes(effort));
  // If no model names its account, all of them are offered by the one that the session has. One that was
  // removed offers none, and only automatic routing leads away from it.
  const offersModels = models.some((each) => each.key !== AUTO_MODEL_OPTION.key);
  const keepsAccount = offersModels && !namesAccounts(models);
  return {
    modelMode: key,
    ...(!keepsAccount && { integrationAccountId: model?.integrationAccountId ?? null }),
    ...(!keepsEffort && { reasoningEffort: "auto" }),
  };
}
