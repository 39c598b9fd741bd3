/** Hands one display item, with its render state, to the host's message renderer. */
import type { ReactNode } from "react";
import type { AgentChatMetadata, AgentTranscriptSnapshot } from "../runtime/chatTypes";
import { shouldShowAgentThinking } from "./buildDisplayItems";
import { type AgentDisplayItem, type AgentTurnWork, isTurnWork } from "./displayItemTypes";
import { type AgentDisplayItemRenderState, getAgentDisplayItemRenderState } from "./itemState";

export type AgentDisplaySnapshot = AgentTranscriptSnapshot<AgentDisplayItem>;

export interface AgentMessageRenderArgs {
  readonly state: AgentDisplaySnapshot;
  /**
   * Computed from the item's place in the list, not from the item alone.
   */
  readonly itemState: AgentDisplayItemRenderState;
  readonly sessionId: string;
  readonly metadata: AgentChatMetadata | null;
  /** The item itself; for a "turn-work" item, its lead. */
  readonly message: AgentDisplayItem;
  /**
   * Present only for a "turn-work" item. `message` is then just the lead, and the rest of the work
   * is found here.
   */
  readonly turnWork?: AgentTurnWork;
}

export interface AgentDisplayItemRendererProps {
  readonly item: AgentDisplayItem;
  /**
   * The item's position in `state.items`. The render state is looked up by this index but the
   * message is taken from `item`, so the two must refer to the same entry.
   */
  readonly index: number;
  readonly state: AgentDisplaySnapshot;
  /** Undefined means the session's metadata; null is passed on. */
  readonly metadata?: AgentChatMetadata | null;
  /**
   * Not called for an item that is hidden.
   */
  readonly renderMessage: (args: AgentMessageRenderArgs) => ReactNode;
}

export function renderAgentDisplayItem({
  item,
  index,
  state,
  metadata = state.session?.metadata ?? null,
  renderMessage,
}: AgentDisplayItemRendererProps): ReactNode {
  const itemState = getAgentDisplayItemRenderState({
    items: state.items,
    index,
    showThinking: shouldShowAgentThinking(state.settings),
    sessionIsThinking: state.session?.thinking,
    sessionTurnInFlight: state.session?.turnInFlight,
  });
  // A hidden item keeps its place in the list and renders as nothing, so the indexes of the others
  // stay valid.
  if (!itemState.isVisible) return null;
  return renderMessage({
    state,
    itemState,
    sessionId: state.sessionId,
    metadata,
    ...(isTurnWork(item) ? { message: item.lead, turnWork: item } : { message: item }),
  });
}

/**
 * The same rendering as a component, for callers that need an element instead of the finished
 * node.
 */
export function AgentDisplayItemRenderer(props: AgentDisplayItemRendererProps): ReactNode {
  return renderAgentDisplayItem(props);
}
