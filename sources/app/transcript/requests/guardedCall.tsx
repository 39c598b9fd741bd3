/** A tool call that needs permission: the request while it waits, then the call with the answer. */
import {
  AgentPermissionFooter,
  type AgentPermissionResponse,
  renderAgentTool,
  useAgentUiTheme,
} from "@zanvo/zoda/agentChat";
import { PLAN_REVIEW_TOOL } from "@zanvo/zoda/projection/messages/sessionEnvelope";
import type { StoreToolCall, ToolPermission } from "@zanvo/zoda/records/storeMessage";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useMemo, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { toolKindOf } from "../calls/toolKinds";
import { StartsOpen, TOOL_VIEWS } from "../calls/toolViews";
import { useTranscriptContext } from "../transcriptContext";
import { useFocusAfterAnswer } from "../useFocusAfterAnswer";
import { agentsReason, outcomeText, permissionLabels } from "./permissionTexts";
import { requestContent } from "./requestContent";
import { awaitsPermission } from "./requestedCall";
import { RequestFrame } from "./requestFrame";
import { RequestView, useRequestFold } from "./requestView";
import { useUnsentReply } from "./unsentReplies";

/** A longer call does not stay open after the answer: all its diffs at once would freeze the screen. */
const MAX_LINES_LEFT_OPEN = 2000;

/** Mount it anew for another request, so that no press meant for this one answers the next. */
export function GuardedCall({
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
  const content = useMemo(
    () => (isWaiting ? requestContent(tool, runsNatively) : null),
    [isWaiting, tool, runsNatively],
  );
  const [startsOpen] = useState(content !== null && content.lines <= MAX_LINES_LEFT_OPEN);
  const note = isWaiting ? agentsReason(tool) : outcomeText(permission);
  const requestText = useMemo(() => JSON.stringify([content, note]), [content, note]);
  const fold = useRequestFold(content);
  const isWhole = content?.isWhole ?? true;
  const isUnseen = fold.isFolded || !isWhole;
  const unsentReason = useUnsentReply(permission.id);
  const [request, passFocus] = useFocusAfterAnswer();
  const actions = useMemo(
    () => ({
      ...permissions,
      approvePermission: (response: AgentPermissionResponse) =>
        passFocus(unsentReason.follow(permissions.approvePermission(response))),
      denyPermission: (response: AgentPermissionResponse) =>
        passFocus(unsentReason.follow(permissions.denyPermission(response))),
    }),
    [permissions, passFocus, unsentReason],
  );
  return (
    <RequestFrame view={request} label="Permission request" isWaiting={isWaiting}>
      {content ? (
        <RequestView content={content} fold={fold} />
      ) : (
        <StartsOpen value={startsOpen}>{renderAgentTool({ tool }, TOOL_VIEWS)}</StartsOpen>
      )}
      <View style={styles.permission}>
        {note && (
          // A long reason would push the request out of sight.
          <Text
            numberOfLines={2}
            style={[typography.body, styles.note, { color: colors.textSecondary }]}
          >
            {note}
          </Text>
        )}
        {isUnseen && (
          <Text style={[typography.body, styles.note, { color: colors.warning }]}>
            {isWhole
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
          requestText={requestText}
          labels={permissionLabels(tool.name)}
          colors={{
            defaultText: palette.text,
            approvalBackground: palette.buttonFill,
            approvalBackgroundHover: palette.buttonFillHover,
          }}
          unsentReason={unsentReason}
          actions={actions}
        />
      </View>
    </RequestFrame>
  );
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
