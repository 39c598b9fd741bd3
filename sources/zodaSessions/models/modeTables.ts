/** The fixed permission modes, models, effort levels and defaults of each agent family. */
import { UNDECLARED_EFFORT_LEVELS } from "@zanvo/zoda/modelCatalog/reasoningEffort";
import type { ReasoningCapabilities } from "./modelOptions";

/** The platform's own agent; the other families are outside coding agents. */
export const OWN_AGENT_FAMILY = "zanvo-code";

/**
 * Open to any string, so lookups by family need a fallback. The mode and model tables fall back to
 * Claude's, while the effort table falls back to none.
 */
export type AgentFamily = string | null | undefined;
export type Translate = (key: string) => string;

export interface AgentModeOption {
  /** What the session stores and sends. */
  readonly key: string;
  readonly name: string;
  readonly description?: string | null;
}

/**
 * The `as const satisfies` pair checks the shape but keeps the literal types, so `key` has the
 * type "auto" and not string.
 */
export const AUTO_MODEL_OPTION = {
  key: "auto",
  name: "Auto routing",
  description: "Use the behavior configured in Auto settings for each message.",
} as const satisfies AgentModeOption;

function option(key: string, name: string, description: string | null = null): AgentModeOption {
  return { key, name, description };
}

/** `modes` maps each mode's key to the last part of its translation key. */
function translated(translate: Translate, group: string, modes: Record<string, string>) {
  // Options appear in the order in which the keys are written in the table, so reordering a table
  // reorders the choices.
  return Object.entries(modes).map(([key, name]) =>
    option(key, translate(`agentInput.${group}.${name}`)),
  );
}

export function getClaudePermissionModes(translate: Translate): AgentModeOption[] {
  return translated(translate, "permissionMode", {
    default: "default",
    acceptEdits: "acceptEdits",
    plan: "plan",
    dontAsk: "dontAsk",
    bypassPermissions: "bypassPermissions",
  });
}

/**
 * The keys are stored and sent, while the values only find the text: "read-only" is shown as
 * `agentInput.codexPermissionMode.readOnly`. Renaming a key would orphan the modes that sessions
 * have already stored.
 */
export function getCodexPermissionModes(translate: Translate): AgentModeOption[] {
  return translated(translate, "codexPermissionMode", {
    default: "default",
    "read-only": "readOnly",
    "safe-yolo": "safeYolo",
    yolo: "yolo",
  });
}

export function getGeminiPermissionModes(translate: Translate): AgentModeOption[] {
  return translated(translate, "geminiPermissionMode", {
    default: "default",
    auto_edit: "autoEdit",
    yolo: "yolo",
    plan: "plan",
  });
}

export function getOpenClawPermissionModes(translate: Translate): AgentModeOption[] {
  return translated(translate, "permissionMode", {
    default: "default",
    bypassPermissions: "bypassPermissions",
  });
}

/**
 * Takes no translator, because these names and descriptions are fixed English text.
 */
export function getZanvoZodaPermissionModes(): AgentModeOption[] {
  return [
    option(
      "ask",
      "Ask",
      "Ask before file edits or commands. Switch to Accept edits to create writable child sessions.",
    ),
    option("plan", "Plan", "Read code and plan only. Nothing runs until you say go."),
    option(
      "acceptEdits",
      "Accept edits",
      "Auto-accept file edits. Still asks before running shell commands.",
    ),
    option(
      "bypassPermissions",
      "Bypass all",
      "Run anything without asking. Use only in throwaway repos.",
    ),
    option("readOnly", "Read-only", "Look only - no writes, no commands."),
  ];
}

/** Each row allows more than the one before it. */
const MODES_BY_FREEDOM = [
  ["readOnly", "read-only", "plan"],
  ["ask", "default"],
  ["acceptEdits", "auto_edit"],
  ["dontAsk", "safe-yolo"],
  ["bypassPermissions", "yolo"],
];
/** A mode that only its agent knows ranks just below those that allow everything. */
const UNLISTED_FREEDOM = 3;

/**
 * Compares row numbers in MODES_BY_FREEDOM, so modes of different families can be compared. "yolo"
 * (row 4) allows more than "default" (row 1), while "plan" and "read-only" share row 0 and neither
 * allows more than the other. An unlisted mode gets 3 and so ties with "dontAsk".
 */
export function allowsMore(mode: string, other: string): boolean {
  const freedomOf = (key: string): number => {
    const freedom = MODES_BY_FREEDOM.findIndex((modes) => modes.includes(key));
    // findIndex gives -1 for an unlisted key, which without this step would rank below read-only
    // and make an unknown mode look like the strictest one.
    return freedom < 0 ? UNLISTED_FREEDOM : freedom;
  };
  return freedomOf(mode) > freedomOf(other);
}

/**
 * On a tie the first argument wins: stricterOf("ask", "default") gives "ask", and swapping the
 * arguments gives "default".
 */
export function stricterOf(mode: string, other: string): string {
  return allowsMore(mode, other) ? other : mode;
}

export function getHardcodedPermissionModes(
  family: AgentFamily,
  translate: Translate,
): AgentModeOption[] {
  switch (family) {
    case "codex":
      return getCodexPermissionModes(translate);
    case "gemini":
      return getGeminiPermissionModes(translate);
    case "openclaw":
      return getOpenClawPermissionModes(translate);
    case OWN_AGENT_FAMILY:
      return getZanvoZodaPermissionModes();
    // Serves "claude" as well as null, undefined and any family without a table.
    default:
      return getClaudePermissionModes(translate);
  }
}

function defaultModelOnly(): AgentModeOption[] {
  return [option("default", "default model")];
}

/**
 * The three names share one function, so a change to it changes the model list of all three
 * families.
 */
export const getCodexModelModes = defaultModelOnly;
export const getGeminiModelModes = defaultModelOnly;
export const getOpenClawModelModes = defaultModelOnly;

export function getClaudeModelModes(): AgentModeOption[] {
  return [
    ...defaultModelOnly(),
    option("opus", "opus 4.6"),
    option("sonnet", "sonnet 4.6"),
    option("haiku", "haiku 4.5"),
  ];
}

export function getHardcodedModelModes(
  family: AgentFamily,
  _translate?: Translate,
): AgentModeOption[] {
  switch (family) {
    case "codex":
      return getCodexModelModes();
    case "gemini":
      return getGeminiModelModes();
    case "openclaw":
      return getOpenClawModelModes();
    case OWN_AGENT_FAMILY:
      // Empty because this family has no fixed models here, in contrast to the default branch,
      // which would offer Claude's.
      return [];
    default:
      return getClaudeModelModes();
  }
}

function effortOptions(levels: readonly string[]): AgentModeOption[] {
  return levels.map((key) => ({ key, name: key }));
}

export function getClaudeEffortLevels(): AgentModeOption[] {
  return effortOptions(UNDECLARED_EFFORT_LEVELS);
}

export const getCodexEffortLevels = getClaudeEffortLevels;

/**
 * An unknown family gets no levels, unlike the permission and model lookups, which treat it as
 * Claude.
 */
export function getHardcodedEffortLevels(family: AgentFamily): AgentModeOption[] {
  if (family === "claude") return getClaudeEffortLevels();
  return family === "codex" ? getCodexEffortLevels() : [];
}

/** What the model declares, else the family's fixed levels. */
export function getEffortLevelsForModel(
  family: AgentFamily,
  modelKey: string | null | undefined,
  capabilities?: ReasoningCapabilities | null,
): AgentModeOption[] {
  // Declared capabilities win even when they list no levels: an empty object gives an empty list
  // and does not bring back the fixed levels.
  if (capabilities) return effortOptions(capabilities.supportedEffortLevels ?? []);
  // The "default" entry of Claude names no particular model, so no levels are offered for it.
  // Codex keeps its levels under the same key.
  return family === "claude" && modelKey === "default" ? [] : getHardcodedEffortLevels(family);
}

export function getDefaultModelKey(family: AgentFamily): string {
  return family === OWN_AGENT_FAMILY ? "" : "default";
}

/**
 * The result must be a key in the family's own mode table. "ask" exists only in the list of
 * OWN_AGENT_FAMILY, and the other lists all contain "default".
 */
export function getDefaultPermissionModeKey(family: AgentFamily): string {
  return family === OWN_AGENT_FAMILY ? "ask" : "default";
}

/**
 * Null for families without fixed levels, so there is nothing to preselect.
 */
export function getDefaultEffortKey(family: AgentFamily): string | null {
  return family === "claude" || family === "codex" ? "high" : null;
}

/** The highest fixed level, which deliberately differs from the family's default. */
export function getDefaultEffortKeyForModel(
  family: AgentFamily,
  modelKey: string | null | undefined,
): string | null {
  // Relies on the levels being listed from lowest to highest. An empty list, as for Claude's
  // "default" model, gives null. No capabilities are passed, so levels that a model declares
  // itself are not considered.
  return getEffortLevelsForModel(family, modelKey).at(-1)?.key ?? null;
}
