/** The answers that a permission request offers, by the kind of agent that asks. */
import { trimWritten } from "@zanvo/zoda/drafts/writtenText";
import { cutText } from "@zanvo/zoda/lib/text";
import { isNativeApproval, type NativeApprovalChoice, readNativeChoices } from "./nativeChoices";
import {
  AGENT_PERMISSION_REASON_MAX_LENGTH,
  type AgentPermissionActionName,
  type AgentPermissionAnswerFields,
  type AgentPermissionLabels,
  type AgentPermissionTone,
} from "./permissionTypes";
import { type AgentPermissionTool, getAgentPermissionToolIdentifier } from "./toolIdentifier";

/**
 * Names the answer that is on its way, more coarsely than the action does: `approve` and
 * `codexApprove` share "allow".
 */
export type InFlightKey = "allow" | "for-session" | "all-edits" | "deny" | "abort";

export interface PermissionAnswer {
  readonly action: AgentPermissionActionName;
  readonly fields?: AgentPermissionAnswerFields;
}

export interface OfferedAnswer extends PermissionAnswer {
  readonly id: string;
  readonly label: string;
}

interface ActionTraits {
  readonly tone: AgentPermissionTone;
  /** Buttons with this key show the spinner while the answer is in flight. */
  readonly key: InFlightKey;
}

/**
 * The tone decides more than colour here: the footer treats every action whose tone is not "deny"
 * as an approval. Two buttons with the same key both show the spinner, as two native accept
 * choices would.
 */
export const ACTION_TRAITS: Readonly<Record<AgentPermissionActionName, ActionTraits>> = {
  approve: { tone: "allow", key: "allow" },
  codexApprove: { tone: "allow", key: "allow" },
  approveAllEdits: { tone: "allowAll", key: "all-edits" },
  approveForSession: { tone: "forSession", key: "for-session" },
  codexApproveForSession: { tone: "forSession", key: "for-session" },
  deny: { tone: "deny", key: "deny" },
  codexAbort: { tone: "deny", key: "abort" },
};

/**
 * A native answer travels as one of the ordinary actions, so it shares their tones and keys. The
 * runtime's own wording survives only in `fields.decision`.
 */
const NATIVE_ACTIONS: Readonly<Record<NativeApprovalChoice["kind"], AgentPermissionActionName>> = {
  accept: "approve",
  decline: "deny",
  cancel: "codexAbort",
};

/** These get "allow all edits" instead of "allow for the session". */
const EDIT_TOOLS = new Set([
  "Edit",
  "MultiEdit",
  "Write",
  "NotebookEdit",
  "exit_plan_mode",
  "ExitPlanMode",
]);

/**
 * The native check comes first and overrides `isCodex`. If the native choices are refused, the
 * result is an empty list, without falling back to the standard answers, which the runtime did not
 * list.
 */
export function offeredAnswers(
  tool: AgentPermissionTool,
  isCodex: boolean,
  labels: AgentPermissionLabels,
): OfferedAnswer[] {
  if (isNativeApproval(tool.toolInput)) {
    return readNativeChoices(tool.toolInput).map(({ decision, kind, label }) => ({
      id: `native-${decision}`,
      label,
      action: NATIVE_ACTIONS[kind],
      fields: { decision },
    }));
  }
  if (isCodex) return codexAnswers(labels);
  return [
    { id: "allow", label: labels.yes, action: "approve" },
    ...lastingApproval(tool, labels),
    { id: "deny", label: labels.claudeNoTellClaude, action: "deny" },
  ];
}

function codexAnswers(labels: AgentPermissionLabels): OfferedAnswer[] {
  return [
    {
      id: "codex-allow",
      label: labels.yes,
      action: "codexApprove",
      fields: { decision: "approved" },
    },
    {
      id: "codex-allow-session",
      label: labels.codexYesForSession,
      action: "codexApproveForSession",
      fields: { decision: "approved_for_session" },
    },
    {
      id: "codex-abort",
      label: labels.codexStopAndExplain,
      action: "codexAbort",
      fields: { decision: "abort" },
    },
  ];
}

/**
 * Without a tool name there is nothing to tie a lasting approval to, so only the single approval
 * and the denial remain.
 */
function lastingApproval(
  tool: AgentPermissionTool,
  labels: AgentPermissionLabels,
): OfferedAnswer[] {
  if (!tool.toolName) return [];
  if (EDIT_TOOLS.has(tool.toolName)) {
    const label = labels.claudeYesAllowAllEdits;
    return [
      { id: "allow-all-edits", label, action: "approveAllEdits", fields: { mode: "acceptEdits" } },
    ];
  }
  // The approval covers this identifier rather than the whole tool: Bash with the command `ls`
  // gives `Bash(ls)`.
  const allowedTools = [getAgentPermissionToolIdentifier(tool)];
  return [
    {
      id: "allow-for-session",
      label: labels.claudeYesForTool,
      action: "approveForSession",
      fields: { allowedTools, decision: "approved_for_session" },
    },
  ];
}

/**
 * The first trim keeps leading blanks from using up the permitted length, and the second removes a
 * blank that the cut may have left at the end. " too risky " is sent as "too risky". A draft that
 * is blank still denies, just without a `reason` field.
 */
export function denialWithReason(draft: string, isCodex: boolean): PermissionAnswer {
  const reason = trimWritten(cutText(trimWritten(draft), AGENT_PERMISSION_REASON_MAX_LENGTH));
  const fields = reason ? { reason } : {};
  return isCodex
    ? { action: "codexAbort", fields: { decision: "abort", ...fields } }
    : { action: "deny", fields };
}
