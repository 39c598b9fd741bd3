/** The transcript of one session of a chat runtime, as this app shows it. */
import {
  AgentChatProvider,
  type AgentChatRuntime,
  type AgentDisplaySnapshot,
  AgentJumpToLatestPill,
  AgentMessageBody,
  AgentSessionDisplayTranscript,
  AgentTranscriptFooter,
  isAgentOutput,
  isDisplayGroup,
  type TranscriptScrollRequest,
} from "@zanvo/zoda/agentChat";
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { useLaidOutWidth } from "@zanvo/zoda/ui/controls/laidOutWidth";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import {
  memo,
  type ReactElement,
  type RefObject,
  useCallback,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from "react";
import { StyleSheet, View } from "react-native";
import { ActionStops } from "./actionStops";
import { MarkdownView } from "./markdown/markdownView";
import { ReasoningText } from "./reasoningText";
import { isOpenRequest, useIsSettled } from "./requests/openRequests";
import { useRescuedReplies } from "./requests/unsentReplies";
import { useStillRequests } from "./requests/useStillRequests";
import { WaitingNotice } from "./requests/waitingNotice";
import { renderMessage } from "./rowRenderer";
import { SpeakerFrame } from "./speakerFrame";
import {
  type RequestViews,
  TRANSCRIPT_MAX_WIDTH,
  TranscriptContext,
  type TranscriptContextValue,
} from "./transcriptContext";
import { TurnStatus } from "./turnStatus";

const COMPACT_BELOW_WIDTH = 560;

export interface TranscriptViewProps
  extends Pick<TranscriptContextValue, "sessionId" | "permissions" | "fork" | "runsNatively"> {
  /** Lists its messages oldest first. */
  readonly runtime: AgentChatRuntime;
  readonly jumpToLatest?: JumpToLatestRef;
}

/** Does what the button that jumps to the latest row does. Null while there is no such button. */
export type JumpToLatestRef = RefObject<(() => void) | null>;

export const TranscriptView = memo(function TranscriptView({
  runtime,
  sessionId,
  permissions,
  fork,
  runsNatively,
  jumpToLatest: givenJumpToLatest,
}: TranscriptViewProps) {
  const { width, measured } = useLaidOutWidth();
  const isCompact = width < COMPACT_BELOW_WIDTH;
  const isSettled = useIsSettled(runtime, sessionId);
  const { keepsStill, letFollow, onCheck } = useStillRequests(runtime, sessionId, width);
  useRescuedReplies(runtime, sessionId);
  /** The rows enter themselves here. */
  const [registers] = useState(() => ({
    requestViews: new Set() as RequestViews,
    actionStops: new ActionStops(),
  }));
  const [scrollRequest, setScrollRequest] = useState<TranscriptScrollRequest | null>(null);
  const ownJumpToLatest: JumpToLatestRef = useRef(null);
  const jumpToLatest = givenJumpToLatest ?? ownJumpToLatest;
  const renderJumpToLatest = useCallback(
    ({ onPress }: { readonly onPress: () => void }) => (
      <JumpToLatest onPress={onPress} actionRef={jumpToLatest} />
    ),
    [jumpToLatest],
  );

  const isLast = (messageId: string) =>
    runtime.getMessages(sessionId).messages.at(-1)?.id === messageId;

  /** At the end, the list has to follow what the agent does after the answer. */
  function scrollTo(messageId: string): void {
    if (isLast(messageId) && jumpToLatest.current) jumpToLatest.current();
    else {
      const requestId = Number(scrollRequest?.requestId ?? 0) + 1;
      setScrollRequest({ requestId, key: messageId, viewPosition: 0 });
    }
  }

  /** What to do next appears below the request's buttons, where a list that keeps still may not show it. */
  const showFailure = useLatest((messageId: string) => {
    if (isLast(messageId)) letFollow();
    else if (keepsStill()) scrollTo(messageId);
  });
  const onAnswerFailed = useCallback(
    (messageId: string) => showFailure.current(messageId),
    [showFailure],
  );

  const context = useMemo(
    () => ({ sessionId, permissions, fork, runsNatively, ...registers, onAnswerFailed, isCompact }),
    [sessionId, permissions, fork, runsNatively, registers, onAnswerFailed, isCompact],
  );
  return (
    <View style={styles.fill}>
      <View {...measured} style={styles.fill}>
        <AgentChatProvider runtime={runtime}>
          <TranscriptContext value={context}>
            <AgentSessionDisplayTranscript
              sessionId={sessionId}
              messageOrder="oldest-first"
              renderMessage={renderMessage}
              renderFooter={renderFooter}
              contentContainerStyle={styles.content}
              renderJumpToLatest={renderJumpToLatest}
              scrollToItemRequest={scrollRequest}
              isSettled={isSettled}
              keepsStill={keepsStill}
            />
          </TranscriptContext>
        </AgentChatProvider>
      </View>
      <TurnStatus runtime={runtime} sessionId={sessionId} />
      <WaitingNotice
        runtime={runtime}
        sessionId={sessionId}
        frame={measured.ref}
        requestViews={registers.requestViews}
        onScrollTo={scrollTo}
        onCheck={onCheck}
      />
    </View>
  );
});

/** `actionRef` lets other parts of the screen do what a press does. */
function JumpToLatest({
  onPress,
  actionRef,
}: {
  readonly onPress: () => void;
  readonly actionRef: JumpToLatestRef;
}): ReactElement {
  useImperativeHandle(actionRef, () => onPress, [onPress]);
  return (
    <AgentJumpToLatestPill onPress={onPress} bottom={SPACING.md} style={styles.besideButtons} />
  );
}

/** Streamed text is framed like the message that it will become, so that nothing jumps when it does. */
function renderFooter({
  sessionId,
  session,
  settings,
  streaming,
  items,
}: AgentDisplaySnapshot): ReactElement {
  const last = items.at(-1);
  const isContinuation = last !== undefined && isAgentOutput(last);
  // The agent goes on before the transcript has the user's answer, which then takes the request's place.
  const waits = last !== undefined && !isDisplayGroup(last) && isOpenRequest(last);
  return (
    <AgentTranscriptFooter
      {...{ sessionId, settings, streaming }}
      session={waits ? { ...session, thinking: false } : session}
      keepsTypingRoom={!waits && session?.turnInFlight}
      maxWidth={TRANSCRIPT_MAX_WIDTH}
      streamingBubbleBackgroundColor="transparent"
      renderStreamingContent={isContinuation ? renderContinuedStream : renderStream}
    />
  );
}

function streamRenderer(isContinuation: boolean) {
  return (text: string, { thinking }: { readonly thinking: boolean }): ReactElement => (
    <SpeakerFrame isContinuation={isContinuation} style={styles.insideBubble}>
      <AgentMessageBody>
        {thinking ? <ReasoningText text={text} /> : <MarkdownView text={text} />}
      </AgentMessageBody>
    </SpeakerFrame>
  );
}

const renderStream = streamRenderer(false);
const renderContinuedStream = streamRenderer(true);

const styles = StyleSheet.create({
  fill: { flex: 1, minHeight: 0 },
  content: { paddingTop: SPACING.xs, paddingBottom: SPACING.xl },
  // A request's buttons can be at the list's lower end, and they begin at its left.
  besideButtons: { right: SPACING.xl },
  // The bubble brings insets of its own.
  insideBubble: { paddingHorizontal: 0, marginTop: -SPACING.s },
});
