/** Turns one display item into a row of the transcript. */
import {
  type AgentChatMessage,
  AgentDisclosureOwner,
  type AgentDisplayItem,
  type AgentMessageActionArgs,
  AgentMessageBody,
  type AgentMessageRenderArgs,
  AgentMessageRow,
  type AgentMessageRowRenderArgs,
  AgentTimelineDivider,
  AgentTimelineEvent,
  agentMessageRowStyles,
  isDisplayGroup,
  isTurnWork,
  turnWorkLeadMessage,
} from "@zanvo/zoda/agentChat";
import { IconButton, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { byDensity } from "@zanvo/zoda/ui/tokens/phoneDensity";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type KeyboardEvent, memo, type ReactElement, type ReactNode, useRef } from "react";
import { StyleSheet, View } from "react-native";
import { useActionStop } from "./actionStops";
import { MarkdownView } from "./markdownView";
import { SpeakerFrame } from "./speakerFrame";
import { TRANSCRIPT_MAX_WIDTH, useTranscriptContext } from "./transcriptContext";
import type { ForkControl } from "./useFork";
import { UserBubble } from "./userBubble";
import { WorkItem } from "./workItems";

export function renderMessage({
  message,
  turnWork,
  itemState,
  state,
}: AgentMessageRenderArgs): ReactNode {
  const { messageIsContinuation: isContinuation, messageShowFooter: showFooter } = itemState;
  const item = turnWork ?? message;
  if (isDisplayGroup(item)) {
    return (
      <WorkRow item={item} isLive={itemState.workIsLive} {...{ isContinuation, showFooter }} />
    );
  }
  const isBusy = Boolean(state.session?.thinking || state.session?.turnInFlight);
  const isAnswer = item.kind === "agent-text" && (showFooter || itemState.workOwnsFooter);
  const isUser = item.kind === "user-text";
  const isForkPoint = isAnswer || (isUser && !(isBusy && itemState.isLastInList));
  return (
    <AgentMessageRow
      {...MESSAGE_RENDERERS}
      message={item}
      isContinuation={isContinuation}
      showFooter={showFooter || isUser}
      maxWidth={TRANSCRIPT_MAX_WIDTH}
      renderAgentText={isAnswer ? renderAnswer : renderAgentText}
      renderActions={isForkPoint ? renderForkAction : undefined}
    />
  );
}

const WorkRow = memo(function WorkRow({
  item,
  isLive,
  ...frame
}: {
  readonly item: AgentDisplayItem;
  readonly isLive: boolean;
  readonly isContinuation: boolean;
  readonly showFooter: boolean;
}) {
  const message = (isTurnWork(item) && item.answer) || turnWorkLeadMessage(item);
  return (
    <View style={agentMessageRowStyles.row}>
      <View style={[agentMessageRowStyles.content, styles.column]}>
        <SpeakerFrame {...frame} message={message}>
          <WorkItem item={item} isLive={isLive} />
        </SpeakerFrame>
      </View>
    </View>
  );
});

function framed(
  { message, isContinuation, showFooter }: AgentMessageRowRenderArgs,
  content: ReactNode,
): ReactElement {
  return <SpeakerFrame {...{ message, isContinuation, showFooter }}>{content}</SpeakerFrame>;
}

function renderAgentText(
  row: AgentMessageRowRenderArgs,
  leavesRoomForActions = false,
): ReactElement {
  return framed(
    row,
    <AgentMessageBody style={leavesRoomForActions && styles.besideActions}>
      <MarkdownView text={row.message.text ?? ""} />
    </AgentMessageBody>,
  );
}

/** Without a header, the fork button would lie over the answer's first line. */
function renderAnswer(row: AgentMessageRowRenderArgs): ReactElement {
  return renderAgentText(row, row.isContinuation);
}

const MESSAGE_RENDERERS = {
  renderUserText: (row: AgentMessageRowRenderArgs) =>
    framed(
      row,
      <AgentDisclosureOwner value={row.message.id}>
        <UserBubble text={row.message.text ?? ""} />
      </AgentDisclosureOwner>,
    ),
  renderToolCall: (row: AgentMessageRowRenderArgs) => framed(row, <WorkItem item={row.message} />),
  renderAgentEvent: ({ message }: AgentMessageRowRenderArgs) =>
    isWarning(message) ? (
      renderNotice(message, "warning")
    ) : (
      <AgentTimelineEvent>{message.text}</AgentTimelineEvent>
    ),
  renderAgentError: ({ message }: AgentMessageRowRenderArgs) => renderNotice(message, "danger"),
  renderSystem: ({ message: { text } }: AgentMessageRowRenderArgs) =>
    text ? <AgentTimelineDivider label={text} numberOfLines={6} /> : null,
};

function isWarning({ servicePresentation, providerStatus }: AgentChatMessage): boolean {
  return servicePresentation === "warning" || providerStatus !== undefined;
}

function renderNotice({ text }: AgentChatMessage, tone: "warning" | "danger"): ReactElement {
  return (
    <View style={styles.notice}>
      <Notice tone={tone} title={text || "The agent reported a problem."} live={false} />
    </View>
  );
}

function renderForkAction({
  message: { seq, pendingSend, pendingReconciliation },
}: AgentMessageActionArgs): ReactNode {
  const isStored = seq !== null && seq >= 1 && !pendingSend && !pendingReconciliation;
  return isStored ? <ForkAction seq={seq} /> : null;
}

function ForkAction({ seq }: { readonly seq: number }): ReactNode {
  const { fork } = useTranscriptContext();
  return fork && seq < fork.limit ? <ForkButton seq={seq} fork={fork} /> : null;
}

function ForkButton({ seq, fork }: { readonly seq: number; readonly fork: ForkControl }) {
  const { actionStops } = useTranscriptContext();
  const button = useRef<View>(null);
  const isStop = useActionStop(actionStops, seq, button);
  const isDisabled = fork.isBusy || (fork.pendingSeq !== null && fork.pendingSeq !== seq);
  const keys: object = {
    onKeyDown: (event: KeyboardEvent) => actionStops.handleKey(event, seq),
  };
  return (
    <View {...keys} style={styles.actions}>
      <IconButton
        ref={button}
        icon="git-branch"
        variant="ghost"
        size="sm"
        accessibilityLabel="Fork from here"
        title="Fork from here"
        loading={fork.pendingSeq === seq}
        disabled={isDisabled}
        tabIndex={isStop && !isDisabled ? 0 : -1}
        onPress={() => fork.start(seq)}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  column: { maxWidth: TRANSCRIPT_MAX_WIDTH },
  besideActions: { paddingRight: 32 },
  notice: { paddingHorizontal: SPACING.xl, paddingVertical: SPACING.sm },
  actions: { paddingTop: byDensity(SPACING.sm, SPACING.xxs), paddingRight: SPACING.md },
});
