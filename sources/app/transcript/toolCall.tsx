/** One tool call, with the permission request that guards it. */
import {
  AgentPermissionFooter,
  type AgentPermissionLabels,
  type AgentPermissionResponse,
  renderAgentTool,
  useAgentUiTheme,
} from "@zanvo/zoda/agentChat";
import { useCountedMoves } from "@zanvo/zoda/agentTools/permission/approvalPause";
import { useExpired } from "@zanvo/zoda/agentTools/permission/useExpired";
import { lookUp, stringifyJson, trimmedOrNull } from "@zanvo/zoda/lib/records";
import { collapseWhitespace } from "@zanvo/zoda/lib/text";
import { spellOutHidden } from "@zanvo/zoda/lib/visibleText";
import { PLAN_REVIEW_TOOL } from "@zanvo/zoda/projection/messages/sessionEnvelope";
import {
  type StructuredQuestion,
  structuredQuestionFromMessage,
} from "@zanvo/zoda/projection/turns/structuredQuestion";
import type { StoreToolCall, ToolPermission } from "@zanvo/zoda/records/storeMessage";
import { panelFocusStyle } from "@zanvo/zoda/ui/overlays/overlayFocus";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { memo, type ReactElement, type ReactNode, useMemo, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { QuestionView } from "./questionView";
import { requestContent } from "./requestContent";
import { RequestView, useRequestFold } from "./requestView";
import {
  awaitsPermission,
  requestedInput,
  shownCall,
  toolKindOf,
  toolTitle,
} from "./toolCallValues";
import { ToolRail } from "./toolRail";
import { StartsOpen, TOOL_VIEWS } from "./toolViews";
import { APPROVAL_PAUSE_MS, useListedRequest, useTranscriptContext } from "./transcriptContext";
import { useFocusAfterAnswer } from "./useFocusAfterAnswer";

const LONGEST_NAME = 40;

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

const SETTLED_TEXTS: Readonly<Record<string, string>> = {
  once: "Allowed once",
  session: "Allowed for this session",
  run: "Allowed for this run",
  approved: "Allowed",
  denied: "Denied",
  expired: "The request expired",
  canceled: "The request was cancelled",
  cancelled: "The request was cancelled",
};

export const ToolCall = memo(function ToolCall(props: { readonly tool: StoreToolCall }) {
  const tool = useMemo(() => shownCall(props.tool), [props.tool]);
  const { permission } = tool;
  const request = useMemo(() => requestKey(props.tool), [props.tool]);
  const question = useMemo(() => questionOf(props.tool), [props.tool]);
  if (question) {
    return (
      <ToolRail status={QUESTION_MARKS[question.state]}>
        <QuestionView key={questionKey(question)} question={question} />
      </ToolRail>
    );
  }
  return (
    <ToolRail status={awaitsPermission(tool) ? "waiting" : tool.state}>
      {permission ? (
        <GuardedCall key={request} tool={tool} permission={permission} />
      ) : (
        renderAgentTool({ tool }, TOOL_VIEWS)
      )}
    </ToolRail>
  );
});

const QUESTION_MARKS = {
  pending: "asking",
  answered: "completed",
  cancelled: "stopped",
  stale: "stopped",
};

/** Null also for the question of another conversation that a fork has copied. */
function questionOf(tool: StoreToolCall): StructuredQuestion | null {
  return tool.outcomeUnrecorded ? null : structuredQuestionFromMessage({ tool });
}

/** A request that changes under its id is another one. */
function requestKey(tool: StoreToolCall): string {
  return [tool.permission?.id, tool.name, stringifyJson(requestedInput(tool))].join();
}

/** Like a request, a question that changes under its id is another one. */
function questionKey({ requestId, header, question, choices }: StructuredQuestion): string {
  return JSON.stringify([requestId, header, question, choices]);
}

function GuardedCall({
  tool,
  permission,
}: {
  readonly tool: StoreToolCall;
  readonly permission: ToolPermission;
}): ReactElement {
  const { sessionId, permissions, runsNatively = false } = useTranscriptContext();
  const palette = useZodaTheme();
  const { colors, typography } = useAgentUiTheme();
  const isWaiting = awaitsPermission(tool);
  const [wasWaiting] = useState(isWaiting);
  const content = useMemo(
    () => (isWaiting ? requestContent(tool, runsNatively) : null),
    [isWaiting, tool, runsNatively],
  );
  const fold = useRequestFold(content);
  const isWritten = content?.fields?.every(({ text }) => text !== null) ?? true;
  const isUnseen = fold.isFolded || !isWritten;
  const [request, moveFocus] = useFocusAfterAnswer();
  useListedRequest(request, isWaiting);
  // An answered request loses its buttons at once, but folds only when the transcript has the answer.
  useCountedMoves(isWaiting);
  const actions = useMemo(
    () => ({
      ...permissions,
      approvePermission: (response: AgentPermissionResponse) =>
        permissions.approvePermission(response).then(moveFocus),
      denyPermission: (response: AgentPermissionResponse) =>
        permissions.denyPermission(response).then(moveFocus),
    }),
    [permissions, moveFocus],
  );
  return (
    <View
      ref={request}
      collapsable={false}
      role="group"
      aria-label="Permission request"
      tabIndex={-1}
      style={panelFocusStyle}
    >
      {content ? (
        <RequestView content={content} fold={fold} />
      ) : (
        <StartsOpen value={wasWaiting}>{renderAgentTool({ tool }, TOOL_VIEWS)}</StartsOpen>
      )}
      <View style={styles.permission}>
        <PermissionNote tool={tool} permission={permission} />
        {isUnseen && (
          <Text style={[typography.body, styles.note, { color: colors.warning }]}>
            {isWritten
              ? "You can allow this once you have seen all of it."
              : "This cannot be shown as a whole, so it can only be refused."}
          </Text>
        )}
        <AgentPermissionFooter
          permission={permission}
          sessionId={sessionId}
          toolName={footerToolName(tool.name)}
          // In other sessions the agent writes the input, and with it what the buttons would say.
          toolInput={runsNatively ? tool.input : undefined}
          holdsApprovals={isUnseen}
          approvalPauseMs={APPROVAL_PAUSE_MS}
          labels={permissionLabels(tool.name)}
          colors={{
            defaultText: palette.text,
            approvalBackground: palette.buttonFill,
            approvalBackgroundHover: palette.buttonFillHover,
          }}
          actions={actions}
        />
      </View>
    </View>
  );
}

/** An approval for the session covers the tool, whatever it is called with next. */
export function permissionLabels(toolName: string): AgentPermissionLabels {
  const kind = toolKindOf(toolName);
  const name = spellOutHidden(toolName);
  const calls = kind
    ? CALLS[kind]
    : name.length > LONGEST_NAME
      ? "use of this tool"
      : `use of “${name}”`;
  const forSession = `Allow every ${calls} for this session`;
  return { ...LABELS, claudeYesForTool: forSession, codexYesForSession: forSession };
}

function PermissionNote({
  tool,
  permission,
}: {
  readonly tool: StoreToolCall;
  readonly permission: ToolPermission;
}): ReactNode {
  const { colors, typography } = useAgentUiTheme();
  const hasLapsed = useExpired(permission.expiresAt) && permission.status === "pending";
  const isPending = permission.status === "pending" && !hasLapsed;
  const text = isPending
    ? agentsReason(tool)
    : settledText(hasLapsed ? { ...permission, status: "expired" } : permission);
  if (!text) return null;
  return (
    // A long reason would push the request out of sight.
    <Text numberOfLines={2} style={[typography.body, styles.note, { color: colors.textSecondary }]}>
      {text}
    </Text>
  );
}

/** The agent's own claim, which the approval does not cover. */
function agentsReason(tool: StoreToolCall): string | null {
  const reason = trimmedOrNull(tool.permission?.description);
  if (!reason || reason === toolTitle(tool)) return null;
  return `The agent’s reason: ${spellOutHidden(collapseWhitespace(reason))}`;
}

function settledText({ status, scope, mode }: ToolPermission): string | undefined {
  if (status === "approved" && mode === "acceptEdits") return "Allowed, with all further edits";
  return lookUp(SETTLED_TEXTS, scope ?? status ?? "");
}

/** The footer offers "allow all edits" by tool name and does not know the built-in agent's names. */
function footerToolName(toolName: string): string {
  if (toolName === PLAN_REVIEW_TOOL) return "ExitPlanMode";
  return toolKindOf(toolName) === "edit" ? "Edit" : toolName;
}

const styles = StyleSheet.create({
  permission: { gap: SPACING.sm, paddingHorizontal: SPACING.m, paddingBottom: SPACING.sm },
  note: { fontSize: 12, lineHeight: 17 },
});
