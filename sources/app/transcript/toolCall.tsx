/** One tool call, with the permission request that guards it. */
import {
  AgentPermissionFooter,
  type AgentPermissionLabels,
  renderAgentTool,
  useAgentUiTheme,
} from "@zanvo/zoda/agentChat";
import { useExpired } from "@zanvo/zoda/agentTools/permission/useExpired";
import { lookUp, trimmedOrNull } from "@zanvo/zoda/lib/records";
import { PLAN_REVIEW_TOOL } from "@zanvo/zoda/projection/messages/sessionEnvelope";
import type { StoreToolCall, ToolPermission } from "@zanvo/zoda/records/storeMessage";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { Fragment, memo, type ReactElement, type ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { spellOutReordering, spellOutReorderingInCall } from "./reorderingCharacters";
import { awaitsPermission, fileEdits, shownCall, toolKindOf, toolTitle } from "./toolCallValues";
import { ToolRail } from "./toolRail";
import { TOOL_VIEWS } from "./toolViews";
import { useTranscriptContext } from "./transcriptContext";

export const PERMISSION_LABELS: AgentPermissionLabels = {
  yes: "Allow",
  claudeYesAllowAllEdits: "Allow all edits",
  claudeYesForTool: "Allow for this session",
  claudeNoTellClaude: "Deny",
  codexYesForSession: "Allow for this session",
  codexStopAndExplain: "Stop",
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
  const tool = shownCall(props.tool);
  const { permission } = tool;
  const readable = awaitsPermission(tool) ? spellOutReorderingInCall(tool) : tool;
  return (
    <ToolRail status={awaitsPermission(tool) ? "waiting" : tool.state}>
      {/* A gate arrives after its call. The new key remounts the disclosure, which then starts open. */}
      <Fragment key={permission?.id}>{renderAgentTool({ tool: readable }, TOOL_VIEWS)}</Fragment>
      {permission && <Permission tool={tool} permission={permission} />}
    </ToolRail>
  );
});

interface PermissionProps {
  readonly tool: StoreToolCall;
  readonly permission: ToolPermission;
}

function Permission({ tool, permission }: PermissionProps): ReactElement {
  const { sessionId, permissions } = useTranscriptContext();
  const palette = useZodaTheme();
  return (
    <View role="group" aria-label="Permission request" style={styles.permission}>
      <PermissionNote tool={tool} permission={permission} />
      <AgentPermissionFooter
        permission={permission}
        sessionId={sessionId}
        toolName={footerToolName(tool.name)}
        toolInput={tool.input}
        labels={PERMISSION_LABELS}
        colors={{
          defaultText: palette.text,
          approvalBackground: palette.buttonFill,
          approvalBackgroundHover: palette.buttonFillHover,
        }}
        actions={permissions}
      />
    </View>
  );
}

function PermissionNote({ tool, permission }: PermissionProps): ReactNode {
  const { colors, typography } = useAgentUiTheme();
  const hasLapsed = useExpired(permission.expiresAt) && permission.status === "pending";
  const isPending = permission.status === "pending" && !hasLapsed;
  const text = isPending
    ? spellOutReordering(requestText(tool))
    : settledText(hasLapsed ? { ...permission, status: "expired" } : permission);
  if (!text) return null;
  return (
    <Text
      style={[
        typography.body,
        styles.note,
        { color: isPending ? colors.warning : colors.textSecondary },
      ]}
    >
      {text}
    </Text>
  );
}

/** The gate's description is the agent's own claim, so it only ever follows our sentence. */
function requestText(tool: StoreToolCall): string {
  // The header of a diff cuts a long path short.
  const [edit] = toolKindOf(tool.name) === "edit" ? fileEdits(tool.input) : [];
  const request = edit
    ? `The agent asks for your permission to change ${edit.filePath}`
    : "The agent asks for your permission.";
  const description = trimmedOrNull(tool.permission?.description);
  return description && description !== toolTitle(tool) ? `${request}\n${description}` : request;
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
