/** Picks the host's renderer for a message's kind and attaches the host's actions to the result. */
import { memo, type ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import type { AgentMessageActionArgs, AgentMessageActionsRenderer } from "../runtime/chatTypes";
import { AgentMessageActionSurface } from "./actionSurface";
import { AgentSystemNotice } from "./timelinePieces";

/**
 * What a renderer receives. The flags are required here but optional on the row, which fills in
 * false for those the host omits.
 */
export interface AgentMessageRowRenderArgs extends AgentMessageActionArgs {
  readonly isContinuation: boolean;
  readonly isLastInList: boolean;
  readonly showFooter: boolean;
  readonly isThinking: boolean;
}

type Renderer = (args: AgentMessageRowRenderArgs) => ReactNode;

/**
 * A missing `renderSystem` falls back to the built-in notice, while a missing `renderOther` leaves
 * a message of an unlisted kind without content.
 */
interface Renderers {
  readonly renderUserText: Renderer;
  readonly renderAgentText: Renderer;
  readonly renderToolCall: Renderer;
  readonly renderAgentEvent: Renderer;
  /** Defaults to `renderAgentEvent`. */
  readonly renderAgentError?: Renderer;
  readonly renderSystem?: Renderer;
  readonly renderOther?: Renderer;
}

export interface AgentMessageRowProps
  extends Renderers,
    AgentMessageActionArgs,
    Partial<Omit<AgentMessageRowRenderArgs, keyof AgentMessageActionArgs>> {
  readonly maxWidth?: number;
  readonly renderActions?: AgentMessageActionsRenderer;
}

/**
 * For these kinds `renderActions` is not even called. An unlisted kind does get actions, even if
 * nothing renders its content.
 */
const KINDS_WITHOUT_ACTIONS: ReadonlySet<unknown> = new Set([
  "agent-event",
  "agent-error",
  "system",
]);

/**
 * The `render…` props are gathered by the rest parameter and handed to `rendererFor`. As the row
 * is memoized, a host that creates its renderers anew on each render makes the row render again
 * each time.
 */
export const AgentMessageRow = memo(function AgentMessageRow({
  message,
  metadata,
  sessionId,
  isContinuation = false,
  isLastInList = false,
  showFooter = false,
  isThinking = false,
  maxWidth,
  renderActions,
  ...renderers
}: AgentMessageRowProps) {
  // The actions and the content renderer are given the same message, metadata and session.
  const subject = { message, metadata, sessionId };
  const render = rendererFor(message.kind, renderers);
  const isTool = message.kind === "tool-call";
  const styles = agentMessageRowStyles;
  return (
    <View
      renderToHardwareTextureAndroid
      style={[styles.row, isTool && isContinuation && styles.toolContinuation]}
    >
      <AgentMessageActionSurface
        actions={KINDS_WITHOUT_ACTIONS.has(message.kind) ? null : renderActions?.(subject)}
        placement={isTool ? "tool-row" : "message"}
        style={[styles.content, { maxWidth }]}
      >
        {render?.({ ...subject, isContinuation, isLastInList, showFooter, isThinking })}
      </AgentMessageActionSurface>
    </View>
  );
});

/**
 * A message without a kind takes the default branch, like one of an unlisted kind. The result is
 * undefined only there, when the host has no `renderOther`, and the row then calls nothing.
 */
function rendererFor(kind: string | undefined, renderers: Renderers): Renderer | undefined {
  switch (kind) {
    case "user-text":
      return renderers.renderUserText;
    case "agent-text":
      return renderers.renderAgentText;
    case "tool-call":
      return renderers.renderToolCall;
    case "agent-event":
      return renderers.renderAgentEvent;
    case "agent-error":
      return renderers.renderAgentError ?? renderers.renderAgentEvent;
    case "system":
      return renderers.renderSystem ?? renderSystemNotice;
    default:
      return renderers.renderOther;
  }
}

/**
 * Only a null or undefined `text` gives way to `displayText`. An empty `text` is kept and yields
 * no notice, even when `displayText` has words.
 */
function renderSystemNotice({ message }: AgentMessageRowRenderArgs): ReactNode {
  const text = message.text ?? message.displayText;
  return text ? <AgentSystemNotice>{text}</AgentSystemNotice> : null;
}

/**
 * `content` grows from a zero basis to fill the row until `maxWidth` stops it, and the row then
 * centres it. The negative margin draws a continued tool call 6 units closer to the row above.
 */
export const agentMessageRowStyles = StyleSheet.create({
  row: { flexDirection: "row", justifyContent: "center" },
  toolContinuation: { marginTop: -6 },
  content: { flexGrow: 1, flexBasis: 0, minWidth: 0 },
});
