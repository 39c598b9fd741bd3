/** What a permission request says besides the call itself. */
import type { AgentPermissionLabels } from "@zanvo/zoda/agentChat";
import { lookUp, trimmedOrNull } from "@zanvo/zoda/lib/records";
import { collapseWhitespace } from "@zanvo/zoda/lib/text";
import { LEFT_TO_RIGHT_MARK } from "@zanvo/zoda/lib/textDirection";
import { spellOutHidden } from "@zanvo/zoda/lib/visibleText";
import type { StoreToolCall, ToolPermission } from "@zanvo/zoda/records/storeMessage";
import { EXPIRED_ZODA_PLAN_REVIEW_GUIDANCE } from "@zanvo/zoda/store/planReviews";
import { toolTitle } from "../calls/callTitle";
import { toolKindOf } from "../calls/toolKinds";

/** With blanks or quotation marks, a name could add words of its own to the button that quotes it. */
const QUOTABLE_NAME = /^[^\s“”]{1,40}$/;

const LABELS: Omit<AgentPermissionLabels, "claudeYesForTool" | "codexYesForSession"> = {
  yes: "Allow",
  claudeYesAllowAllEdits: "Allow all edits",
  claudeNoTellClaude: "Deny",
  codexStopAndExplain: "Stop",
};

const CALLS = {
  command: "command",
  read: "file read",
  edit: "edit",
  search: "search",
  list: "folder listing",
};

const OUTCOMES: Readonly<Record<string, string>> = {
  once: "Allowed once",
  session: "Allowed for this session",
  run: "Allowed for this run",
  approved: "Allowed",
  expired: "The request expired",
  canceled: EXPIRED_ZODA_PLAN_REVIEW_GUIDANCE,
  cancelled: "The request was cancelled",
};

/** An approval for the session covers the tool, whatever it is called with next. */
export function permissionLabels(toolName: string): AgentPermissionLabels {
  const kind = toolKindOf(toolName);
  const name = spellOutHidden(toolName);
  const calls = kind
    ? CALLS[kind]
    : QUOTABLE_NAME.test(name)
      ? `use of “${name}”`
      : "use of this tool";
  const forSession = `Allow every ${calls} for this session`;
  return { ...LABELS, claudeYesForTool: forSession, codexYesForSession: forSession };
}

/** The agent's own claim, which the approval does not cover. */
export function agentsReason(tool: StoreToolCall): string | null {
  const reason = trimmedOrNull(tool.permission?.description);
  if (!reason || reason === toolTitle(tool).replaceAll(LEFT_TO_RIGHT_MARK, "")) return null;
  return `The agent’s reason: ${spellOutHidden(collapseWhitespace(reason))}`;
}

export function outcomeText({ status, scope, mode }: ToolPermission): string | undefined {
  if (status === "approved" && mode === "acceptEdits") return "Allowed, with all further edits";
  return lookUp(OUTCOMES, scope ?? status ?? "");
}
