/** A session's model, reasoning effort and permission mode, as the composer's pickers need them. */
import type { ComposerPickerProps } from "@zanvo/zoda/agentChat/composer/composerIndex";
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { createLog } from "@zanvo/zoda/lib/log";
import { asRecord, definedFields, textOf, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { capitalized } from "@zanvo/zoda/lib/text";
import type { Session } from "@zanvo/zoda/records/session";
import { isNativeRuntime } from "@zanvo/zoda/sessions/agentRuntimeBinding";
import { sessionMachineId } from "@zanvo/zoda/sessions/sessionRecord";
import { listZodaSessionModelOptions } from "@zanvo/zoda/zodaSessions/models/modelCatalogRead";
import { prettifyModelLabel } from "@zanvo/zoda/zodaSessions/models/modelLabels";
import {
  type MetadataModelOption,
  zodaSessionModelOptionToMetadataOption,
} from "@zanvo/zoda/zodaSessions/models/modelOptions";
import {
  type AgentModeOption,
  getDefaultPermissionModeKey,
  getEffortLevelsForModel,
  OWN_AGENT_FAMILY,
} from "@zanvo/zoda/zodaSessions/models/modeTables";
import {
  findOptionByKey,
  getAvailableModels,
  getAvailablePermissionModes,
  resolveCurrentOption,
  type SessionModelOption,
} from "@zanvo/zoda/zodaSessions/models/sessionOptions";
import { useEffect, useMemo, useState } from "react";
import type { Attempt } from "./useFailureNotice";

const log = createLog("composer");

/** Stands for a mode that this client has no name for, or cannot be sure of. */
export const UNKNOWN_MODE = { key: "unknown", name: "Mode unknown" };

export function useSessionPickers(session: Session, attempt: Attempt): ComposerPickerProps {
  const { sessions } = useZanvoZodaHost();
  const { id, metadata } = session;
  const config = asRecord(metadata?.zodaConfig);
  const family = agentFamily(session);
  const served = useMachineModels(
    sessionMachineId(session),
    textOf(config, "integrationAccountId"),
  );
  const models = useMemo(
    () => getAvailableModels(family, served.length > 0 ? { models: served } : metadata),
    [family, metadata, served],
  );
  // A native runtime keeps the settings that its conversation was started with.
  if (isNativeRuntime(session.agentRuntime)) return {};

  const model = currentModel(models, textOf(config, "modelMode") ?? session.modelMode);
  const efforts = effortsOf(family, model);
  const configure = (subject: string, zodaConfig: UnknownRecord) =>
    attempt(subject, "changed", () => sessions.patchSessionMetadata(id, { zodaConfig }));

  return {
    // The picker groups by provider, so the pill can do without it.
    modelMode: { ...model, name: model.modelLabel ?? model.name },
    availableModels: models,
    onModelModeChange({ key }) {
      const { integrationAccountId } = findOptionByKey(models, key) ?? {};
      configure("The model", definedFields({ modelMode: key, integrationAccountId }));
    },

    reasoningEffort:
      efforts?.length === 0
        ? null
        : (textOf(config, "reasoningEffort") ?? session.thoughtMode ?? "auto"),
    availableReasoningEfforts: efforts,
    onReasoningEffortChange: (reasoningEffort) =>
      configure("The reasoning effort", { reasoningEffort }),

    permissionMode: shownPermissionMode(session),
    availableModes: permissionModes(session),
    onPermissionModeChange: ({ key }) =>
      attempt("The permission mode", "changed", () => sessions.setPermissionMode(id, key)),
  };
}

/** Null until the session's settings have been decrypted: the agent may be in any mode. */
export function shownPermissionMode(session: Session): AgentModeOption | null {
  const { metadata, permissionMode, uncertainPermissionMode } = session;
  if (isNativeRuntime(session.agentRuntime)) return null;
  const { flavor, zodaConfig } = asRecord(metadata);
  const stored =
    textOf(asRecord(metadata), "currentOperatingModeZoda") ??
    permissionMode ??
    textOf(asRecord(zodaConfig), "permissionMode");
  if (!stored && !flavor && !zodaConfig) return null;
  const key =
    !stored || stored === "default" ? getDefaultPermissionModeKey(agentFamily(session)) : stored;
  return (
    (!uncertainPermissionMode && resolveCurrentOption(permissionModes(session), [key])) ||
    UNKNOWN_MODE
  );
}

function permissionModes(session: Session): AgentModeOption[] {
  return getAvailablePermissionModes(agentFamily(session), session.metadata, permissionModeName);
}

function agentFamily({ metadata }: Session): string {
  return textOf(asRecord(metadata), "flavor") ?? OWN_AGENT_FAMILY;
}

/** Empty until the list has loaded, and when it cannot be: the session's own list then stands in. */
function useMachineModels(machineId: string | null, integrationAccountId: string | null) {
  const [models, setModels] = useState<readonly MetadataModelOption[]>([]);
  useEffect(() => {
    let current = true;
    listZodaSessionModelOptions(machineId, integrationAccountId).then(
      (options) => current && setModels(options.map(zodaSessionModelOptionToMetadataOption)),
      (failure) => log.warn("Failed to load the session's models.", failure),
    );
    return () => {
      current = false;
    };
  }, [machineId, integrationAccountId]);
  return models;
}

/** Also names a model that the list lacks. */
function currentModel(models: SessionModelOption[], key?: string | null): SessionModelOption {
  const chosen = key || "default";
  const name = chosen === "default" ? "Default model" : prettifyModelLabel(chosen);
  return findOptionByKey(models, chosen) ?? { key: chosen, name };
}

/** Undefined for a model that takes an effort but does not list its levels. */
function effortsOf(family: string, model: SessionModelOption): string[] | undefined {
  if (model.reasoningEffortSupported === false) return [];
  const levels = getEffortLevelsForModel(family, model.key, model.reasoningCapabilities);
  if (levels.length === 0 && model.reasoningEffortSupported) return undefined;
  return levels.map(({ key }) => key);
}

/** "agentInput.permissionMode.acceptEdits" reads "Accept edits". */
function permissionModeName(translationKey: string): string {
  const name = translationKey.slice(translationKey.lastIndexOf(".") + 1);
  const words = name.replace(/[A-Z]/g, (capital) => ` ${capital.toLowerCase()}`);
  return name === "dontAsk" ? "Don't ask" : capitalized(words);
}
