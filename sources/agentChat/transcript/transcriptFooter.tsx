/** What shows below the newest message: the streamed text or the typing pill, and the terminal notice. */
import { isFilledText } from "@zanvo/zoda/lib/records";
import { memo, type ReactNode, useCallback, useMemo } from "react";
import { StyleSheet, Text, View } from "react-native";
import { shouldShowAgentThinking } from "../displayItems/buildDisplayItems";
import { agentMessageFrameStyles } from "../messages/messageFrameStyles";
import { useAgentUiTheme } from "../runtime/agentUiTheme";
import type { AgentChatSession, AgentChatSettings, AgentStreamingText } from "../runtime/chatTypes";
import { AgentTypingIndicator } from "./typingIndicators";

export interface AgentTranscriptFooterInput {
  readonly session?: AgentChatSession | null;
  readonly settings: AgentChatSettings;
  /**
   * Null and a missing value both mean that nothing is being streamed.
   */
  readonly streaming?: AgentStreamingText | null;
}

export interface AgentTranscriptFooterState {
  readonly showThinking: boolean;
  /** Untrimmed; null when it is blank, or reasoning that is not shown. */
  readonly streamingText: string | null;
  readonly hasStreamingText: boolean;
  /**
   * Describes the stream and not the screen: it stays true for reasoning that is hidden, when
   * `streamingText` is null.
   */
  readonly streamingIsThinking: boolean;
  readonly showTypingIndicator: boolean;
  readonly controlledByUser: boolean;
}

/**
 * Streamed text and the typing pill exclude each other, because the pill requires that no text
 * shows. For a thinking session, reasoning "a" gives text "a" and no pill if reasoning is shown,
 * and null with the pill if it is not. A session that is not thinking gets no pill even without
 * text.
 */
export function getAgentTranscriptFooterState({
  session,
  settings,
  streaming,
}: AgentTranscriptFooterInput): AgentTranscriptFooterState {
  const showThinking = shouldShowAgentThinking(settings);
  const streamingIsThinking = streaming?.thinking === true;
  const text = streaming?.text;
  // The display setting matters only for reasoning; an ordinary answer shows whatever it says.
  // Whitespace alone fails the first check, so it cannot replace the pill with an empty bubble.
  const hasStreamingText = isFilledText(text) && (showThinking || !streamingIsThinking);
  return {
    showThinking,
    streamingText: hasStreamingText ? text : null,
    hasStreamingText,
    streamingIsThinking,
    showTypingIndicator: session?.thinking === true && !hasStreamingText,
    controlledByUser: session?.agentState?.controlledByUser === true,
  };
}

export interface AgentStreamingBubbleProps {
  readonly text: string;
  readonly thinking?: boolean;
  readonly maxWidth?: number;
  /**
   * Keep its identity stable between renders, since a new function makes the bubble build its
   * content again even for the same text.
   */
  readonly renderContent: (text: string) => ReactNode;
  readonly bubbleBackgroundColor?: string;
}

export const AgentStreamingBubble = memo(function AgentStreamingBubble({
  text,
  thinking,
  maxWidth,
  renderContent,
  bubbleBackgroundColor,
}: AgentStreamingBubbleProps) {
  const { colors } = useAgentUiTheme();
  // The element is reused when only the width or the colors change, so the streamed text is not
  // rendered anew for those.
  const content = useMemo(() => renderContent(text), [renderContent, text]);
  const backgroundColor = bubbleBackgroundColor ?? colors.surfaceHighest;
  // Pointer events are off for the whole bubble, so links or buttons within the streamed content
  // do not react while it is shown here.
  return (
    <View style={[agentMessageFrameStyles.messageContainer, styles.untouchable]}>
      <View style={[agentMessageFrameStyles.messageContent, { maxWidth }]}>
        <View style={[styles.bubble, { backgroundColor }, thinking && styles.dimmed]}>
          {content}
        </View>
      </View>
    </View>
  );
});

export interface AgentChatFooterProps {
  readonly controlledByUser?: boolean;
  readonly controlledByUserMessage?: string;
  readonly icon?: ReactNode;
  readonly warningBackgroundColor?: string;
  /**
   * Has no fixed default, unlike the background, because it falls back to the theme's warning
   * color, which is known only inside the component.
   */
  readonly warningTextColor?: string;
}

/** Warns that the session is driven from its terminal. */
export const AgentChatFooter = memo(function AgentChatFooter({
  controlledByUser,
  controlledByUserMessage = "Permissions shown in terminal only. Reset or send a message to control from app.",
  icon,
  warningBackgroundColor = "rgba(251, 191, 36, 0.1)",
  warningTextColor,
}: AgentChatFooterProps) {
  const { colors, typography } = useAgentUiTheme();
  const color = warningTextColor ?? colors.warning;
  // The outer view is rendered even without a warning, but it has only horizontal padding and so
  // takes no height then.
  return (
    <View style={styles.notices}>
      {controlledByUser && (
        <View style={[styles.warning, { backgroundColor: warningBackgroundColor }]}>
          {icon}
          <Text style={[typography.body, styles.warningText, { color }]}>
            {controlledByUserMessage}
          </Text>
        </View>
      )}
    </View>
  );
});

/**
 * `controlledByUser` is left out because it is derived from the session, and the icon comes in as
 * `warningIcon`.
 */
export interface AgentTranscriptFooterProps
  extends AgentTranscriptFooterInput,
    Omit<AgentChatFooterProps, "controlledByUser" | "icon"> {
  readonly sessionId: string;
  readonly maxWidth?: number;
  /**
   * Also receives the session and whether the text is reasoning, so one stable function can serve
   * all sessions and both kinds of text.
   */
  readonly renderStreamingContent: (
    text: string,
    stream: { readonly sessionId: string; readonly thinking: boolean },
  ) => ReactNode;
  readonly warningIcon?: ReactNode;
  /** Leaves the typing pill's room empty while neither the pill nor streamed text shows. */
  readonly keepsTypingRoom?: boolean;
  readonly streamingBubbleBackgroundColor?: string;
  readonly typingDotColor?: string;
  readonly typingBackgroundColor?: string;
  readonly typingBorderColor?: string;
}

/**
 * Whatever is not needed for the state stays in `look` and is only handed on to the three parts
 * below.
 */
export const AgentTranscriptFooter = memo(function AgentTranscriptFooter({
  sessionId,
  session,
  settings,
  streaming,
  maxWidth,
  renderStreamingContent,
  ...look
}: AgentTranscriptFooterProps) {
  const state = useMemo(
    () => getAgentTranscriptFooterState({ session, settings, streaming }),
    [session, settings, streaming],
  );
  // Taken out as a plain boolean so that the callback below depends on its value. The state object
  // is new for each streamed piece and would renew the callback every time.
  const thinking = state.streamingIsThinking;
  // Adapts the host's renderer to the bubble's simpler one. It stays the same from piece to piece
  // as long as the host passes a stable function, which the memoized bubble relies on.
  const renderContent = useCallback(
    (text: string) => renderStreamingContent(text, { sessionId, thinking }),
    [renderStreamingContent, sessionId, thinking],
  );
  // The bubble is mounted only while there is text, whereas the typing indicator stays mounted and
  // is told whether to show. Its room is given up as soon as streamed text appears, so the bubble
  // does not stand above an empty gap.
  return (
    <>
      {state.streamingText !== null && (
        <AgentStreamingBubble
          text={state.streamingText}
          thinking={thinking}
          maxWidth={maxWidth}
          renderContent={renderContent}
          bubbleBackgroundColor={look.streamingBubbleBackgroundColor}
        />
      )}
      <AgentTypingIndicator
        visible={state.showTypingIndicator}
        keepsRoom={look.keepsTypingRoom && !state.hasStreamingText}
        maxWidth={maxWidth}
        dotColor={look.typingDotColor}
        backgroundColor={look.typingBackgroundColor}
        borderColor={look.typingBorderColor}
      />
      <AgentChatFooter
        controlledByUser={state.controlledByUser}
        controlledByUserMessage={look.controlledByUserMessage}
        icon={look.warningIcon}
        warningBackgroundColor={look.warningBackgroundColor}
        warningTextColor={look.warningTextColor}
      />
    </>
  );
});

/**
 * The full maximum width and the text's `flexShrink` work together: React Native does not shrink
 * items by default, so a long warning would run past the edge beside its icon and not wrap.
 */
const styles = StyleSheet.create({
  untouchable: { pointerEvents: "none" },
  bubble: { borderRadius: 8, paddingHorizontal: 16, paddingVertical: 6 },
  dimmed: { opacity: 0.7 },
  notices: { alignItems: "center", paddingHorizontal: 16 },
  warning: {
    flexDirection: "row",
    alignItems: "center",
    gap: 6,
    maxWidth: "100%",
    marginVertical: 8,
    paddingHorizontal: 12,
    paddingVertical: 6,
    borderRadius: 8,
  },
  warningText: { fontSize: 12, flexShrink: 1 },
});
