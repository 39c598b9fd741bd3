/** Each account's defaults for new sessions, and its unsent system prompt, in local storage. */
import { type TargetMode, targetModeForMachineId } from "@zanvo/zoda/host/targetOperations";
import { quietly } from "@zanvo/zoda/lib/quietly";
import {
  asRecord,
  isFilledText,
  isOneOf,
  isRecord,
  nullableString,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { createListeners } from "@zanvo/zoda/lib/store";
import {
  isReasoningEffortLevel,
  type ReasoningEffortLevel,
} from "@zanvo/zoda/modelCatalog/reasoningEffort";
import { onWindowEvent } from "@zanvo/zoda/platform/browser/page";
import { localStringStorage } from "@zanvo/zoda/platform/webStorage";
import { accountScopedStorageKey } from "@zanvo/zoda/storage/accountScopedStorage";
import {
  defaultMcpDefaults,
  type McpDefaults,
  normalizeMcpDefaults,
  redactMcpSecrets,
} from "./mcpConfig";

export {
  defaultCwdForTargetMode,
  descriptionForTargetMode,
  getEmbeddedExecutionTarget,
  labelForTargetMode,
  machineIdForTargetMode,
  machineIdSupportsTypedPath,
  targetModeForMachineId,
  targetModeSupportsTypedPath,
} from "@zanvo/zoda/host/targetOperations";

/**
 * accountItem turns this name into the account's own key. Code that compares keys, such as the
 * storage listener below, has to use the scoped form and not this bare name.
 */
export const ZODA_GLOBAL_DEFAULTS_KEY = "zanvo-zoda.globalRunDefaults.v1";
export const ZODA_GLOBAL_AGENT_DRAFT_KEY = "zanvo-zoda.globalRunDefaults.agentDraft.v1";
export const SHIPPED_DEFAULT_REASONING_EFFORT = "medium";

export type SystemPromptMode = "default" | "append" | "override";

export interface ZodaAgentPromptDraft {
  readonly systemPromptMode: SystemPromptMode;
  readonly systemPrompt: string;
  readonly rulesMd: string;
}

export interface ZodaRunDefaults extends ZodaAgentPromptDraft {
  readonly targetMode: TargetMode;
  readonly machineId: string | null;
  readonly cwd: string;
  /**
   * A missing model is read back as an empty string, while fresh defaults say "default", so
   * callers meet both values.
   */
  readonly defaultModel: string;
  /**
   * Null means that no level was chosen. It survives a save and a load and is not replaced by the
   * shipped level.
   */
  readonly defaultReasoningEffort: ReasoningEffortLevel | null;
  readonly defaultPermissionMode: string;
  /** What happens to a message that is sent while a turn runs. */
  readonly messageSendMode: "steer" | "queue";
  readonly mcp: McpDefaults;
}

/**
 * The mode may be a value of any type here; readPromptDraft narrows it.
 */
type LoosePromptDraft = Omit<ZodaAgentPromptDraft, "systemPromptMode"> & {
  readonly systemPromptMode?: unknown;
};

/**
 * Reaches listeners in this window. The browser sends storage events only to the other windows of
 * the same origin, so a save made here would otherwise go unnoticed here.
 */
const saves = createListeners<[]>();

export function defaultZodaRunDefaults(): ZodaRunDefaults {
  return {
    targetMode: "userMachine",
    machineId: null,
    cwd: "~",
    defaultModel: "default",
    defaultReasoningEffort: SHIPPED_DEFAULT_REASONING_EFFORT,
    defaultPermissionMode: "ask",
    messageSendMode: "steer",
    mcp: defaultMcpDefaults(),
    systemPromptMode: "default",
    systemPrompt: "",
    rulesMd: "",
  };
}

export function loadZodaGlobalDefaults(): ZodaRunDefaults {
  const item = accountItem(ZODA_GLOBAL_DEFAULTS_KEY);
  const value = item?.read();
  // Unreadable text ends here with the plain defaults. A null goes on, because it means that
  // nothing was stored.
  if (!item || value === undefined) return defaultZodaRunDefaults();

  // Only the effort is seeded when nothing is stored, because readRunDefaults turns a missing
  // effort into null. A stored object in which the effort is null therefore keeps null instead of
  // getting "medium".
  const stored = asRecord(value ?? { defaultReasoningEffort: SHIPPED_DEFAULT_REASONING_EFFORT });
  const defaults = readRunDefaults(stored);
  // Earlier versions stored access tokens.
  const { githubToken, gitlabToken } = normalizeMcpDefaults(stored.mcp);
  // The defaults have already passed through redactMcpSecrets, so writing them back replaces the
  // item that held the tokens. This write does not notify the listeners of this window.
  if (githubToken || gitlabToken) quietly(() => item.write(defaults));
  return defaults;
}

/** Does nothing on the phone, or while nobody is signed in. */
export function saveZodaGlobalDefaults(defaults: ZodaRunDefaults): void {
  const item = accountItem(ZODA_GLOBAL_DEFAULTS_KEY);
  if (!item) return;
  const machineId = defaults.machineId?.trim() || null;
  const isEmbedded = targetModeForMachineId(machineId) === "embedded";
  // The written item gets the same form as a loaded one. The spread has to come last: a caller may
  // have changed the machine id and kept the mode "userMachine", which readRunDefaults accepts as
  // it stands, so an embedded id overrules it here.
  item.write({
    ...readRunDefaults({ ...defaults, machineId, cwd: defaults.cwd.trim() }),
    ...(isEmbedded && { targetMode: "embedded" }),
  });
  // Comes after the write, so that a listener that loads the defaults again gets the new ones. If
  // the write throws, nobody is notified.
  saves.emit();
}

/** Notifies after a save in this window or in another one. */
export function subscribeZodaGlobalDefaults(listener: () => void): () => void {
  const stopSaves = saves.subscribe(listener);
  const stopStorage = onWindowEvent("storage", ({ key }) => {
    // The key is null when the whole storage was cleared. The scoped key is worked out at each
    // event, so the subscription follows a change of account.
    if (key === null || key === accountScopedStorageKey(ZODA_GLOBAL_DEFAULTS_KEY)) listener();
  });
  return () => {
    stopSaves();
    stopStorage();
  };
}

export function toZodaAgentPromptDefaults(draft: LoosePromptDraft): ZodaAgentPromptDraft {
  return readPromptDraft(draft, draft);
}

/**
 * The fallback fills in a missing text on its own, but not the mode: a stored record without a
 * valid mode gives "default" even where the fallback says "append". The fallback is used as a
 * whole when nothing is stored or the item cannot be read.
 */
export function loadZodaGlobalAgentDraft(fallback: LoosePromptDraft): ZodaAgentPromptDraft {
  const stored = accountItem(ZODA_GLOBAL_AGENT_DRAFT_KEY)?.read();
  return readPromptDraft(isRecord(stored) ? stored : fallback, fallback);
}

export function saveZodaGlobalAgentDraft(draft: ZodaAgentPromptDraft): void {
  accountItem(ZODA_GLOBAL_AGENT_DRAFT_KEY)?.write(toZodaAgentPromptDefaults(draft));
}

export function clearZodaGlobalAgentDraft(): void {
  accountItem(ZODA_GLOBAL_AGENT_DRAFT_KEY)?.remove();
}

/** The active account's item under the key; null without local storage or an account. */
function accountItem(name: string) {
  const storage = localStringStorage();
  const key = accountScopedStorageKey(name);
  if (!storage || !key) return null;
  return {
    /** Null when nothing is stored, undefined when it cannot be read. */
    read(): unknown {
      try {
        return JSON.parse(storage.getItem(key) ?? "null");
      } catch {
        return undefined;
      }
    },
    write: (value: object) => storage.setItem(key, JSON.stringify(value)),
    remove: () => storage.removeItem(key),
  };
}

/**
 * Serves both loading and saving. Each field is judged by itself, so one bad value does not cost
 * the others: a blank cwd becomes "~" while a valid "queue" beside it is kept.
 */
function readRunDefaults(stored: UnknownRecord): ZodaRunDefaults {
  const { targetMode, cwd, defaultReasoningEffort: effort, defaultPermissionMode } = stored;
  const machineId = isFilledText(stored.machineId) ? stored.machineId : null;
  return {
    targetMode: isOneOf(["userMachine", "embedded"], targetMode)
      ? targetMode
      : targetModeForMachineId(machineId),
    machineId,
    cwd: isFilledText(cwd) ? cwd : "~",
    defaultModel: nullableString(stored.defaultModel) ?? "",
    defaultReasoningEffort: isReasoningEffortLevel(effort) ? effort : null,
    defaultPermissionMode: isFilledText(defaultPermissionMode) ? defaultPermissionMode : "ask",
    messageSendMode: stored.messageSendMode === "queue" ? "queue" : "steer",
    mcp: redactMcpSecrets(normalizeMcpDefaults(stored.mcp)),
    ...readPromptDraft(stored, { systemPrompt: "", rulesMd: "" }),
  };
}

function readPromptDraft(stored: UnknownRecord, fallback: LoosePromptDraft): ZodaAgentPromptDraft {
  const mode = stored.systemPromptMode;
  return {
    systemPromptMode: isOneOf(["append", "override"], mode) ? mode : "default",
    systemPrompt: nullableString(stored.systemPrompt) ?? fallback.systemPrompt,
    rulesMd: nullableString(stored.rulesMd) ?? fallback.rulesMd,
  };
}
