/** Turns one display item into a row of the transcript. */
import {
  type AgentChatMessage,
  AgentDisclosureOwner,
  type AgentDisplayItem,
  AgentMessageBody,
  type AgentMessageRenderArgs,
  AgentMessageRow,
  type AgentMessageRowRenderArgs,
  AgentTimelineEvent,
  agentMessageRowStyles,
  isDisplayGroup,
  isTurnWork,
  turnWorkLeadMessage,
} from "@zanvo/zoda/agentChat";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import { FocusReturn } from "@zanvo/zoda/ui/controls/focusReturn";
import { Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { createContext, memo, type ReactElement, type ReactNode, useContext } from "react";
import { StyleSheet, View } from "react-native";
import { EditedFilesCard } from "./calls/editedFilesCard";
import { RequestOutcome } from "./calls/requestOutcome";
import { endedTurn } from "./endedTurns";
import { renderForkAction, useForkAt } from "./forkAction";
import { MarkdownView } from "./markdown/markdownView";
import { SpeakerFrame } from "./speakerFrame";
import { TRANSCRIPT_MAX_WIDTH } from "./transcriptContext";
import { UserBubble } from "./userBubble";
import { WorkItem } from "./workItems";

/**
 * Picks the row for one item: a group of work goes to `WorkRow`, any other message to
 * `AgentMessageRow` with the renderers below. Both are wrapped in `EndedTurn`, because the
 * renderers get only the row's own arguments and could not learn otherwise which turn ends here.
 */
export function renderMessage({
  message,
  turnWork,
  itemState,
  state,
}: AgentMessageRenderArgs): ReactNode {
  const { messageIsContinuation: isContinuation, messageShowFooter: showFooter } = itemState;
  const item = turnWork ?? message;
  const turn = endedTurn(item, state);
  if (isDisplayGroup(item)) {
    return (
      <EndedTurn value={turn}>
        <WorkRow item={item} isLive={itemState.workIsLive} {...{ isContinuation, showFooter }} />
      </EndedTurn>
    );
  }
  const isBusy = hasOpenTurn(state.session);
  // A text counts as an answer if it shows the footer itself or if the work that belongs to it has
  // taken the footer over. Only answers and the user's messages can get a fork button.
  const isAnswer = item.kind === "agent-text" && (showFooter || itemState.workOwnsFooter);
  const isUser = item.kind === "user-text";
  // An answer has its button either on top or beside the time, never both. The user's last message
  // gets none while the turn it may have started is still open.
  const hasForkOnTop = isAnswer
    ? !hasForkBelow({ isContinuation, showFooter })
    : isUser && !(isBusy && itemState.isLastInList);
  return (
    <EndedTurn value={turn}>
      <AgentMessageRow
        {...MESSAGE_RENDERERS}
        message={item}
        isContinuation={isContinuation}
        showFooter={showFooter || isUser}
        maxWidth={TRANSCRIPT_MAX_WIDTH}
        renderAgentText={isAnswer ? renderAnswer : renderAgentText}
        renderActions={hasForkOnTop ? renderForkAction : undefined}
      />
    </EndedTurn>
  );
}

/** What happened in the turn that ends with this row; empty in all other rows. */
const EndedTurn = createContext<readonly AgentDisplayItem[]>([]);

/**
 * Can stand in every row, as it renders nothing where no turn ends.
 */
function TurnSummary(): ReactNode {
  const items = useContext(EndedTurn);
  return items.length > 0 && <EditedFilesCard items={items} />;
}

/**
 * The flags arrive as separate plain values, so `memo` can compare them one by one. A new
 * `EndedTurn` value still renders the row again, as context passes through `memo`.
 */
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
  const answer = isTurnWork(item) ? item.answer : undefined;
  // The frame speaks for the answer if the group has one, otherwise for the message that leads the
  // work. With an answer the edited files come before the work, without one after it.
  const message = answer ?? turnWorkLeadMessage(item);
  const isBelowFiles = useContext(EndedTurn).length > 0;
  return (
    <View style={agentMessageRowStyles.row}>
      <View style={[agentMessageRowStyles.content, styles.column]}>
        <SpeakerFrame {...frame} message={message}>
          {answer && <TurnSummary />}
          <WorkItem item={item} {...{ isLive, isBelowFiles }} />
          {!answer && <TurnSummary />}
        </SpeakerFrame>
      </View>
    </View>
  );
});

function framed(
  { message, isContinuation, showFooter }: AgentMessageRowRenderArgs,
  content: ReactNode,
  footerAccessory?: ReactNode,
): ReactElement {
  return (
    <SpeakerFrame {...{ message, isContinuation, showFooter, footerAccessory }}>
      {content}
    </SpeakerFrame>
  );
}

function renderAgentText(row: AgentMessageRowRenderArgs): ReactElement {
  return framed(row, <AgentText message={row.message} />);
}

/** Beside the time, the fork button takes no room from an answer without a header. */
function hasForkBelow(
  row: Pick<AgentMessageRowRenderArgs, "isContinuation" | "showFooter">,
): boolean {
  return row.isContinuation && row.showFooter;
}

/** Without a header, the fork button on top would lie over the answer's first line. */
function renderAnswer(row: AgentMessageRowRenderArgs): ReactElement {
  // With `isContinuation` and `showFooter` both set, the button goes beside the time and the text
  // keeps its full width. With only `isContinuation` set, the button lies on top and the text
  // makes room for it. Without `isContinuation`, neither is needed.
  const isBelow = hasForkBelow(row);
  return framed(
    row,
    <AgentText message={row.message} isBesideFork={row.isContinuation && !isBelow} />,
    isBelow && <FocusReturn style={styles.besideTime}>{renderForkAction(row)}</FocusReturn>,
  );
}

function AgentText({
  message: { text, seq },
  isBesideFork = false,
}: {
  readonly message: AgentChatMessage;
  readonly isBesideFork?: boolean;
}): ReactElement {
  // Room is left only if this message can be forked at all. The summary stands outside the padded
  // body, so it keeps the full width either way.
  const offersFork = useForkAt(seq) !== null;
  return (
    <>
      <AgentMessageBody style={isBesideFork && offersFork && styles.besideActions}>
        <MarkdownView text={text ?? ""} />
      </AgentMessageBody>
      <TurnSummary />
    </>
  );
}

/**
 * Built once, so each row is handed the same functions at every render. The renderer for agent
 * text is missing here because `renderMessage` chooses it per message.
 */
const MESSAGE_RENDERERS = {
  renderUserText: (row: AgentMessageRowRenderArgs) =>
    framed(
      row,
      <AgentDisclosureOwner value={row.message.id}>
        <UserBubble text={row.message.text ?? ""} />
      </AgentDisclosureOwner>,
    ),
  renderToolCall: (row: AgentMessageRowRenderArgs) =>
    framed(
      row,
      <>
        <WorkItem item={row.message} />
        <TurnSummary />
      </>,
    ),
  renderAgentEvent: ({ message }: AgentMessageRowRenderArgs) =>
    isWarning(message) ? (
      renderNotice(message, "warning")
    ) : (
      <AgentTimelineEvent>{message.text}</AgentTimelineEvent>
    ),
  renderAgentError: ({ message }: AgentMessageRowRenderArgs) => renderNotice(message, "danger"),
  // A system message without text leaves no row content, not even an empty frame.
  renderSystem: ({ message: { id, text, content } }: AgentMessageRowRenderArgs) =>
    text ? (
      <AgentDisclosureOwner value={id}>
        <RequestOutcome text={text} content={content} />
      </AgentDisclosureOwner>
    ) : null,
};

/**
 * Any provider status makes a warning, even `null`, since only `undefined` is let through as a
 * plain event.
 */
function isWarning({ servicePresentation, providerStatus }: AgentChatMessage): boolean {
  return servicePresentation === "warning" || providerStatus !== undefined;
}

/**
 * An empty text gets the general sentence too, which `??` would not do.
 */
function renderNotice({ text }: AgentChatMessage, tone: "warning" | "danger"): ReactElement {
  return (
    <View style={styles.notice}>
      <Notice tone={tone} title={text || "The agent reported a problem."} live={false} />
    </View>
  );
}

const styles = StyleSheet.create({
  column: { maxWidth: TRANSCRIPT_MAX_WIDTH },
  besideActions: { paddingRight: 32 },
  // In line with the buttons on top of other messages, and no higher than the time.
  besideTime: { marginTop: -SPACING.xl, marginBottom: -SPACING.sm, marginRight: -SPACING.xl },
  notice: { paddingHorizontal: SPACING.xl, paddingVertical: SPACING.sm },
});
