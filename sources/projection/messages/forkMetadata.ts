/** The metadata with which a forked session starts: the source's settings, without its run state. */
import { asRecord, nullableString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { trimUnicodeWhitespace } from "./unicodeWhitespace";

/**
 * `runtimeMode` repeats the value inside `metadata.zodaConfig`, already narrowed to the two modes
 * that can be forked.
 */
export interface ForkMetadata {
  readonly metadata: UnknownRecord;
  readonly runtimeMode: "none" | "plain-chat";
}

/**
 * Only listed keys are carried over, so a new setting stays behind until it is added here. The
 * title is absent because it is rebuilt.
 */
const COPIED_KEYS = [
  "path",
  "host",
  "version",
  "name",
  "os",
  "machineId",
  "homeDir",
  "workspaceId",
  "projectId",
  "flavor",
  "currentOperatingModeZoda",
  "currentThoughtLevelZoda",
  "serverDefaultPermissionMode",
  "models",
  "operatingModes",
  "thoughtLevels",
];

const COPIED_CONFIG_KEYS = [
  "cwd",
  "machineId",
  "workspaceId",
  "runtimeMode",
  "orchestrator",
  "modelMode",
  "integrationAccountId",
  "reasoningEffort",
  "permissionMode",
  "serverDefaultPermissionMode",
  "fastMode",
  "providerFallbackEnabled",
  "mcp",
  "deliveryStyle",
  "rulesMd",
  "systemPrompt",
  "systemPromptMode",
];

/**
 * Identity keys on the left, and on the right the config keys that they can fill.
 */
const CONFIG_KEYS_BY_IDENTITY_KEY = {
  model: "modelMode",
  accountId: "integrationAccountId",
  effort: "reasoningEffort",
};

export function prepareForkMetadata(metadata: object | null | undefined): ForkMetadata {
  if (!metadata) {
    throw new Error("Conversation settings are unavailable. Reopen it before forking.");
  }
  const source = asRecord(metadata);
  const sourceConfig = asRecord(source.zodaConfig);
  const runtimeMode = nullableString(sourceConfig.runtimeMode) ?? "none";
  // A missing, null or empty orchestrator counts as "none".
  const orchestrated = (sourceConfig.orchestrator || "none") !== "none";
  if (orchestrated || (runtimeMode !== "none" && runtimeMode !== "plain-chat")) {
    throw new Error("Forking team conversations is not supported yet.");
  }

  const config = pick(sourceConfig, COPIED_CONFIG_KEYS);
  const identity = asRecord(source.modelIdentity);
  for (const [identityKey, configKey] of Object.entries(CONFIG_KEYS_BY_IDENTITY_KEY)) {
    // Fills gaps only, but `??=` treats null as a gap too. With modelMode "auto", a null account
    // and the identity's "plan", the account becomes "plan" here, and the step below has to set it
    // back to null.
    if (identity[identityKey] !== undefined) config[configKey] ??= identity[identityKey];
  }
  // The identity is that of the last turn. A model chosen since then may need no account.
  if (sourceConfig.modelMode && sourceConfig.integrationAccountId === null)
    config.integrationAccountId = null;
  // The suffix is added each time: a fork of "A (fork)" is called "A (fork) (fork)".
  const title = trimUnicodeWhitespace(nullableString(source.title) ?? "") || "Conversation";
  return {
    runtimeMode,
    metadata: {
      ...pick(source, COPIED_KEYS),
      title: `${title} (fork)`,
      titleSource: "manual",
      zodaConfig: { ...config, runtimeMode, orchestrator: "none", piParticipation: false },
    },
  };
}

/**
 * Skips undefined values but keeps null, false and empty ones.
 */
function pick(source: UnknownRecord, keys: readonly string[]): Record<string, unknown> {
  return Object.fromEntries(
    keys.filter((key) => source[key] !== undefined).map((key) => [key, source[key]]),
  );
}
