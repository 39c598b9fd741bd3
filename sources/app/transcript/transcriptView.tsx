/** The transcript of one session of a chat runtime, as this app shows it. */
import {
  AgentChatProvider,
  type AgentChatRuntime,
  type AgentDisplaySnapshot,
  AgentMessageBody,
  AgentReasoningText,
  AgentSessionDisplayTranscript,
  AgentTranscriptFooter,
  isAgentOutput,
} from "@zanvo/zoda/agentChat";
import { useLaidOutWidth } from "@zanvo/zoda/ui/controls/laidOutWidth";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { memo, type ReactElement, useMemo } from "react";
import { StyleSheet, View } from "react-native";
import { MarkdownView } from "./markdownView";
import { renderMessage } from "./rowRenderer";
import { SpeakerFrame } from "./speakerFrame";
import {
  TRANSCRIPT_MAX_WIDTH,
  TranscriptContext,
  type TranscriptContextValue,
} from "./transcriptContext";

const COMPACT_BELOW_WIDTH = 560;

export interface TranscriptViewProps extends Omit<TranscriptContextValue, "isCompact"> {
  /** Lists its messages oldest first. */
  readonly runtime: AgentChatRuntime;
}

export const TranscriptView = memo(function TranscriptView({
  runtime,
  sessionId,
  permissions,
  fork,
  runsNatively,
}: TranscriptViewProps) {
  const { width, measured } = useLaidOutWidth();
  const isCompact = width < COMPACT_BELOW_WIDTH;
  const context = useMemo(
    () => ({ sessionId, permissions, fork, runsNatively, isCompact }),
    [sessionId, permissions, fork, runsNatively, isCompact],
  );
  return (
    <View {...measured} style={styles.fill}>
      <AgentChatProvider runtime={runtime}>
        <TranscriptContext value={context}>
          <AgentSessionDisplayTranscript
            sessionId={sessionId}
            messageOrder="oldest-first"
            renderMessage={renderMessage}
            renderFooter={renderFooter}
            contentContainerStyle={styles.content}
            jumpToLatestBottom={SPACING.md}
          />
        </TranscriptContext>
      </AgentChatProvider>
    </View>
  );
});

/** Streamed text is framed like the message that it will become, so that nothing jumps when it does. */
function renderFooter({
  sessionId,
  session,
  settings,
  streaming,
  items,
}: AgentDisplaySnapshot): ReactElement {
  const isContinuation = endsWithAgentOutput(items);
  return (
    <AgentTranscriptFooter
      {...{ sessionId, session, settings, streaming }}
      maxWidth={TRANSCRIPT_MAX_WIDTH}
      streamingBubbleBackgroundColor="transparent"
      renderStreamingContent={isContinuation ? renderContinuedStream : renderStream}
    />
  );
}

function endsWithAgentOutput(items: AgentDisplaySnapshot["items"]): boolean {
  const last = items.at(-1);
  return last !== undefined && isAgentOutput(last);
}

function streamRenderer(isContinuation: boolean) {
  return (text: string, { thinking }: { readonly thinking: boolean }): ReactElement => (
    <SpeakerFrame isContinuation={isContinuation} style={styles.insideBubble}>
      <AgentMessageBody>
        {thinking ? (
          <AgentReasoningText>{text.trim()}</AgentReasoningText>
        ) : (
          <MarkdownView text={text} />
        )}
      </AgentMessageBody>
    </SpeakerFrame>
  );
}

const renderStream = streamRenderer(false);
const renderContinuedStream = streamRenderer(true);

const styles = StyleSheet.create({
  fill: { flex: 1, minHeight: 0 },
  content: { paddingTop: SPACING.xs, paddingBottom: SPACING.xl },
  // The bubble brings insets of its own.
  insideBubble: { paddingHorizontal: 0, marginTop: -SPACING.s },
});
