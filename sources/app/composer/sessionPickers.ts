/** A session's model, reasoning effort and permission mode, as the composer's pickers need them. */
import type { ComposerPickerProps } from "@zanvo/zoda/agentChat/composer/composerIndex";
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { asRecord, textOf, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { capitalized } from "@zanvo/zoda/lib/text";
import type { Session } from "@zanvo/zoda/records/session";
import { isNativeRuntime } from "@zanvo/zoda/sessions/agentRuntimeBinding";
import {
  type AgentModeOption,
  getDefaultPermissionModeKey,
} from "@zanvo/zoda/zodaSessions/models/modeTables";
import {
  getAvailablePermissionModes,
  resolveCurrentOption,
} from "@zanvo/zoda/zodaSessions/models/sessionOptions";
import {
  agentFamily,
  currentModel,
  effortsOf,
  modelSettings,
  pillName,
  shownEffort,
  useSessionModels,
} from "./sessionModels";
import type { Attempt } from "./useFailureNotice";

/** Stands for a mode that this client has no name for, or cannot be sure of. */
export const UNKNOWN_MODE = { key: "unknown", name: "Mode unknown" };

/**
 * Keeps no choice of its own: the values shown are derived from the session, so a change appears
 * once the stored session has it. Each change runs through `attempt`, which reports a failure.
 */
export function useSessionPickers(session: Session, attempt: Attempt): ComposerPickerProps {
  const { sessions } = useZanvoZodaHost();
  const { id } = session;
  // Has to stay above the early return, because hooks must run in the same order in each
  // rendering.
  const [models, readModels] = useSessionModels(session);
  // A native runtime keeps the settings that its conversation was started with.
  if (isNativeRuntime(session.agentRuntime)) return {};

  const model = currentModel(session, models);
  const efforts = effortsOf(session, model);
  // Sends only the fields that change and leaves it to the host to combine them with the rest of
  // the configuration.
  const configure = (subject: string, zodaConfig: UnknownRecord) =>
    attempt(subject, "changed", () => sessions.patchSessionMetadata(id, { zodaConfig }));

  // Only the pill gets the longer name with the account; the entries of the list keep theirs.
  // Pressing the picker reads the list again, which is also how a failed load is made up for.
  return {
    modelMode: { ...model, name: pillName(model) },
    availableModels: models,
    onModelPickerPress: readModels,
    // Model, account and effort go out in one patch, so no moment arises in which the new model is
    // paired with an effort that it lacks.
    onModelModeChange: (chosen) => configure("The model", modelSettings(session, models, chosen)),

    reasoningEffort: efforts.length === 0 ? null : shownEffort(session),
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
  // The first text found wins: the mode reported in the metadata, then the session's own field,
  // then the configuration.
  const stored =
    textOf(asRecord(metadata), "currentOperatingModeZoda") ??
    permissionMode ??
    textOf(asRecord(zodaConfig), "permissionMode");
  // A known flavor or configuration is enough to go on: with only a flavor, the mode is the
  // default of that agent family.
  if (!stored && !flavor && !zodaConfig) return null;
  const key =
    !stored || stored === "default" ? getDefaultPermissionModeKey(agentFamily(session)) : stored;
  // An uncertain mode is not looked up at all, so it reads as unknown even if its key is in the
  // list.
  return (
    (!uncertainPermissionMode && resolveCurrentOption(permissionModes(session), [key])) ||
    UNKNOWN_MODE
  );
}

function permissionModes(session: Session): AgentModeOption[] {
  return getAvailablePermissionModes(agentFamily(session), session.metadata, permissionModeName);
}

/** "agentInput.permissionMode.acceptEdits" reads "Accept edits". */
function permissionModeName(translationKey: string): string {
  // Without a dot, `lastIndexOf` gives -1, so the slice starts at 0 and keeps the whole key.
  const name = translationKey.slice(translationKey.lastIndexOf(".") + 1);
  const words = name.replace(/[A-Z]/g, (capital) => ` ${capital.toLowerCase()}`);
  // The general rule cannot restore an apostrophe: "dontAsk" would read "Dont ask".
  return name === "dontAsk" ? "Don't ask" : capitalized(words);
}
