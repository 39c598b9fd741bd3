/*
 * Turns a partial message into the props of a message frame: name, emblem, model, time, tokens and
 * workflow labels. The kind "user-text" selects the user's look, and anything else, even an absent
 * message, is drawn as an agent. The two helpers at the end each reduce the workflow fields to one
 * text or null, for the title and for the footer. Compact layout comes from the transcript context
 * and colours from the theme, so the component has to be rendered within both.
 */
import {
  type AgentChatMessage,
  AgentMessageFrame,
  type AgentMessageFrameProps,
  AgentMessageLabelChip,
  AgentProviderEmblem,
  getAgentZodaRoleMeta,
  getDefaultAgentZodaRoleMeta,
} from "@zanvo/zoda/agentChat";
import { trimmedOrNull } from "@zanvo/zoda/lib/records";
import {
  workflowCompletionText,
  workflowRoundText,
  workflowStartText,
} from "@zanvo/zoda/projection/messages/workflowRail";
import { ControlGlyph } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet } from "react-native";
import { useTranscriptContext } from "./transcriptContext";

/**
 * The picked props pass through to the frame, but isContinuation and showFooter are also read
 * here, for the top padding and for the footer note.
 */
export interface SpeakerFrameProps
  extends Pick<
    AgentMessageFrameProps,
    "isContinuation" | "showFooter" | "footerAccessory" | "style" | "children"
  > {
  /** Gives the speaker, the time and the tokens. Streamed text has no message yet. */
  readonly message?: Partial<AgentChatMessage>;
}

/** The message frame, filled in for the user or the agent who speaks. */
export function SpeakerFrame({ message = {}, style, ...frame }: SpeakerFrameProps): ReactElement {
  const { isCompact } = useTranscriptContext();
  const palette = useZodaTheme();
  const isUser = message.kind === "user-text";
  const agentId = trimmedOrNull(message.agent);
  // An agent without a role entry of its own gets the default one, tinted with the theme's accent.
  // The lookup also runs for the user, whose name and tint then replace its result.
  const { name, color } =
    getAgentZodaRoleMeta(agentId) ??
    getDefaultAgentZodaRoleMeta(agentId, { accentColor: palette.accentText });
  const tint = isUser ? palette.muted : color;
  const glyph = <ControlGlyph name={isUser ? "user" : "sparkles"} size={13} color={tint} />;
  const workflow = workflowLabel(message);
  return (
    <AgentMessageFrame
      {...frame}
      presentation={isCompact ? "compact" : "default"}
      name={isUser ? "You" : name}
      avatar={<AgentProviderEmblem tintColor={tint} mark={glyph} />}
      subtitle={isUser ? null : trimmedOrNull(message.turnModel)}
      inlineSubtitle
      titleAccessory={workflow && <AgentMessageLabelChip>{workflow}</AgentMessageLabelChip>}
      timestamp={message.createdAt}
      footerTokens={isUser ? null : message.turnTokens}
      footerMetadata={frame.showFooter ? footerNote(message) : null}
      style={[frame.isContinuation ? styles.continuation : styles.first, style]}
    />
  );
}

/**
 * A round text wins over a start text, so a message that carries both shows its round.
 */
function workflowLabel({
  workflowRound,
  workflowRoundCount,
  workflowStart,
}: Partial<AgentChatMessage>): string | null {
  return (
    workflowRoundText(workflowRound, workflowRoundCount) ??
    (workflowStart ? workflowStartText(workflowStart) : null)
  );
}

/**
 * A message still waiting to be sent says so even if it also completes a workflow.
 */
function footerNote({ pendingSend, workflowCompletion }: Partial<AgentChatMessage>): string | null {
  if (pendingSend) return "Not confirmed yet";
  return workflowCompletion ? workflowCompletionText(workflowCompletion) : null;
}

const styles = StyleSheet.create({
  first: { paddingTop: SPACING.md },
  continuation: { paddingTop: SPACING.s },
});
