/** The footer through which the user answers an agent that asks to use a tool. */
import { useAgentUiTheme } from "@zanvo/zoda/agentChat/runtime/agentUiTheme";
import { useExpired } from "@zanvo/zoda/lib/useExpired";
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { FocusReturn } from "@zanvo/zoda/ui/controls/focusReturn";
import { memo, useMemo } from "react";
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from "react-native";
import { isNativeApproval } from "./nativeChoices";
import { type AgentPermissionAction, AgentPermissionActions } from "./permissionActions";
import {
  ACTION_TRAITS,
  denialWithReason,
  offeredAnswers,
  type PermissionAnswer,
} from "./permissionAnswers";
import { blocksAnswers, noticeText } from "./permissionOutcomes";
import { PermissionTicket } from "./permissionTicket";
import {
  AGENT_PERMISSION_REASON_MAX_LENGTH,
  type AgentPermissionActionHandlers,
  type AgentPermissionColors,
  type AgentPermissionLabels,
  type AgentPermissionRequest,
  type AgentUnsentText,
} from "./permissionTypes";
import { ReplyField } from "./replyField";
import type { AgentPermissionTool } from "./toolIdentifier";

const NO_NATIVE_CHOICES =
  "This native request has no supported response. Refresh the session to check it.";
const REASON_HINT =
  "Enter to send, Shift+Enter for a new line, Esc to cancel. This denies the request and is sent to the agent as the reason.";

export interface AgentPermissionFooterProps extends AgentPermissionTool {
  readonly permission: AgentPermissionRequest;
  readonly sessionId: string;
  readonly isCodex?: boolean;
  readonly labels: AgentPermissionLabels;
  readonly colors?: AgentPermissionColors;
  readonly actionsStyle?: StyleProp<ViewStyle>;
  /** The host is settling the request in another way; every button is disabled meanwhile. */
  readonly externallyResolving?: boolean;
  /** The request can only be refused, for example because the user has not seen all of it. */
  readonly holdsApprovals?: boolean;
  /** All that an approval covers. Once it changes, the buttons that approve count as new ones. */
  readonly requestText?: string;
  /** A new key starts afresh. Without `readPermissionStatus`, only that unblocks a failed request. */
  readonly scopeKey?: string;
  /** Without it, a reason that was not sent is lost with the footer. */
  readonly unsentReason?: AgentUnsentText;
  readonly actions: AgentPermissionActionHandlers;
}

export const AgentPermissionFooter = memo(function AgentPermissionFooter({
  permission,
  sessionId,
  toolName,
  toolInput,
  isCodex = false,
  labels,
  colors,
  actionsStyle,
  externallyResolving = false,
  holdsApprovals = false,
  requestText = "",
  scopeKey,
  unsentReason,
  actions: handlers,
}: AgentPermissionFooterProps) {
  const theme = useAgentUiTheme();
  const requestId = permission.id;
  // The ticket holds the draft, the notice and the state of the answer, so a change in any of
  // these dependencies resets them all at once. `unsentReason` must keep its identity between
  // renders; a new object each time would create a new ticket and lose an answer's progress.
  const ticket = useMemo(
    () => new PermissionTicket({ sessionId, requestId, scopeKey }, unsentReason),
    [sessionId, requestId, scopeKey, unsentReason],
  );
  const latestTicket = useLatest(ticket);
  const { inFlight, isConfirmed, notice, reasonDraft } = useStore(ticket.state);
  const isExpired = useExpired(permission.expiresAt);

  // `isConfirmed` hides the buttons as soon as the answer is accepted, even while the host still
  // passes the status "pending".
  const isAnswerable = permission.status === "pending" && !isConfirmed && !isExpired;
  // A failed mode update is the one notice that outlives the request, since the user has to learn
  // of it after the approval succeeded. All hooks must stay above this return.
  if (!isAnswerable && notice?.kind !== "permission-mode") return null;

  // Busy means something is under way; locked also covers a notice that forbids another answer.
  // Cancelling the reason and checking the status depend only on busy, so they still work after a
  // failed answer.
  const isBusy = externallyResolving || inFlight !== null;
  const isLocked = isBusy || blocksAnswers(notice);
  const canCheckStatus = handlers.readPermissionStatus !== undefined;
  // `isLatest` compares the ticket of this render with the newest one, so an answer that arrives
  // late can tell whether another request has taken its place.
  const context = { handlers, toolName, isLatest: () => latestTicket.current === ticket };
  // Every answer passes here, including Enter in the reason field, which no disabled button would
  // stop. The values are those of the last render, so the ticket must itself refuse a second tap
  // before the next one.
  const send = (answer: PermissionAnswer): void => {
    if (!isLocked) void ticket.answer(answer, context);
  };
  const sendReason = () => send(denialWithReason(reasonDraft ?? "", isCodex));
  const closeReason = () => ticket.setReasonDraft(null);

  // `holdsApprovals` disables only the answers that allow something; refusing stays possible.
  // `aimedAt` joins the request id and its text, so a change in either makes an approval count as
  // new, while denials have none and need no wait.
  const answers = offeredAnswers({ toolName, toolInput }, isCodex, labels).map(
    (answer): AgentPermissionAction => {
      const { tone, key } = ACTION_TRAITS[answer.action];
      const allows = tone !== "deny";
      return {
        id: answer.id,
        label: answer.label,
        tone,
        loading: inFlight === key,
        disabled: isLocked || (allows && holdsApprovals),
        aimedAt: allows ? `${requestId} ${requestText}` : undefined,
        onPress: () => send(answer),
      };
    },
  );
  // A native runtime accepts just the decisions it listed, so a free reason is not offered there.
  if (!isNativeApproval(toolInput)) {
    answers.push({
      id: "deny-with-reason",
      label: labels.denyWithReason ?? "No, tell the agent…",
      disabled: isLocked,
      // An empty string opens the reason field and null closes it, so the two must not be treated
      // alike.
      onPress: () => ticket.setReasonDraft(""),
    });
  }
  // The spinner watches both keys because the reason goes out as `deny` or, for Codex, as
  // `codexAbort`.
  const reasonActions: AgentPermissionAction[] = [
    {
      id: "deny-reason-send",
      label: labels.denyReasonSend ?? "Send",
      tone: "deny",
      loading: inFlight === "deny" || inFlight === "abort",
      disabled: isLocked,
      onPress: sendReason,
    },
    {
      id: "deny-reason-cancel",
      label: labels.denyReasonCancel ?? "Cancel",
      disabled: isBusy,
      onPress: closeReason,
    },
  ];
  // Depends on `isBusy` rather than `isLocked`: this button appears only while a notice locks the
  // answers, and would otherwise be disabled whenever it is shown.
  const checkStatus: AgentPermissionAction = {
    id: "check-status",
    label: "Check status",
    loading: inFlight === "check",
    disabled: isBusy,
    onPress: () => void ticket.checkStatus(context),
  };

  const note = [
    theme.typography.label,
    styles.note,
    { color: colors?.defaultText ?? theme.colors.textSecondary },
  ];
  // The answer row and the reason field replace each other, depending on whether a draft exists.
  // The notice stands apart from both, so it can remain alone once the request is confirmed.
  // `answers` can be empty only for a native request, since others get at least the reason button.
  return (
    <View style={styles.footer}>
      {isAnswerable && answers.length === 0 && (
        <Text role="alert" style={note}>
          {NO_NATIVE_CHOICES}
        </Text>
      )}
      {isAnswerable && reasonDraft === null && (
        <AgentPermissionActions actions={answers} colors={colors} style={actionsStyle} />
      )}
      {isAnswerable && reasonDraft !== null && (
        <FocusReturn style={styles.reply}>
          <ReplyField
            label="Reason for denying this request"
            value={reasonDraft}
            placeholder={
              labels.denyReasonPlaceholder ?? "Tell the agent why, or what to do instead"
            }
            editable={!isBusy}
            maxLength={AGENT_PERMISSION_REASON_MAX_LENGTH}
            onChangeText={ticket.setReasonDraft}
            onSend={sendReason}
            onCancel={closeReason}
          />
          <Text style={note}>{REASON_HINT}</Text>
          <AgentPermissionActions actions={reasonActions} colors={colors} />
        </FocusReturn>
      )}
      {notice && (
        <Text
          aria-live="polite"
          accessibilityRole={notice.kind === "pending" ? "text" : "alert"}
          style={note}
        >
          {noticeText(notice, canCheckStatus)}
        </Text>
      )}
      {blocksAnswers(notice) && canCheckStatus && (
        <AgentPermissionActions actions={[checkStatus]} colors={colors} />
      )}
    </View>
  );
});

const styles = StyleSheet.create({
  footer: { width: "100%", gap: 4 },
  reply: { gap: 4 },
  note: { fontSize: 12, lineHeight: 17 },
});
