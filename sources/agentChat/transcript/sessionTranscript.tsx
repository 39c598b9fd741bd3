/**
 * Binds the transcript list to one session of the chat runtime. Streaming text changes many times a
 * second and reaches only the header and the footer; the rows never see it change.
 */
import {
  memo,
  type ReactElement,
  type ReactNode,
  useCallback,
  useEffect,
  useMemo,
  useReducer,
  useRef,
  useState,
} from "react";
import {
  type AgentMessageOrder,
  buildAgentDisplayItems,
  shareUnchangedDisplayItems,
  shouldShowAgentThinking,
} from "../displayItems/buildDisplayItems";
import {
  type AgentDisplaySnapshot,
  type AgentMessageRenderArgs,
  renderAgentDisplayItem,
} from "../displayItems/displayItemRenderer";
import type { AgentDisplayItem } from "../displayItems/displayItemTypes";
import { turnWorkLeadMessage } from "../displayItems/itemTraits";
import { useAgentChatRuntime } from "../runtime/chatRuntime";
import type {
  AgentChatMetadata,
  AgentTranscriptSnapshot,
  AgentTranscriptSource,
} from "../runtime/chatTypes";
import { AgentTranscript, type AgentTranscriptProps } from "./agentTranscript";
import { createExplanationKeeper } from "./explanations";
import type { TranscriptRow } from "./listTypes";

type SessionRow<Item> = TranscriptRow<Item> & { readonly state: AgentTranscriptSnapshot<Item> };

export interface AgentSessionTranscriptProps<Item>
  extends Omit<
    AgentTranscriptProps<Item>,
    "initialScrollKey" | "items" | "renderItem" | "header" | "footer"
  > {
  readonly sessionId: string;
  readonly mapItems: (source: AgentTranscriptSource) => readonly Item[];
  readonly renderItem: (row: SessionRow<Item>) => ReactNode;
  readonly renderHeader?: (state: AgentTranscriptSnapshot<Item>) => ReactNode;
  readonly renderFooter?: (state: AgentTranscriptSnapshot<Item>) => ReactNode;
}

/** `memo` drops the type parameter. */
const MemoTranscript = memo(AgentTranscript) as typeof AgentTranscript;

export function AgentSessionTranscript<Item>({
  sessionId,
  mapItems,
  renderItem,
  renderHeader,
  renderFooter,
  ...list
}: AgentSessionTranscriptProps<Item>): ReactElement {
  const { messages, isLoaded, session, settings, streaming } = useTranscriptSource(sessionId);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a streamed piece must not rebuild the rows
  const rowSource = useMemo(
    () => ({ sessionId, session, messages, isLoaded, settings, streaming }),
    [sessionId, session, messages, isLoaded, settings],
  );
  const rowState = useMemo(
    () => ({ ...rowSource, items: mapItems(rowSource) }),
    [rowSource, mapItems],
  );
  const chromeState = useMemo(() => ({ ...rowState, streaming }), [rowState, streaming]);
  const renderRow = useCallback(
    (row: TranscriptRow<Item>) => renderItem({ ...row, state: rowState }),
    [renderItem, rowState],
  );

  const header = useMemo(() => renderHeader?.(chromeState), [renderHeader, chromeState]);
  const footer = useMemo(() => renderFooter?.(chromeState), [renderFooter, chromeState]);

  // The runtime also announces the changes of other sessions, and those end here.
  return (
    <MemoTranscript
      {...list}
      initialScrollKey={sessionId}
      items={rowState.items}
      renderItem={renderRow}
      header={header}
      footer={footer}
    />
  );
}

/** A notification only raises a counter, so any number of them between two renders cost one read. */
function useTranscriptSource(sessionId: string): Omit<AgentTranscriptSource, "sessionId"> {
  const runtime = useAgentChatRuntime();
  const [changes, countChange] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const unsubscribe = runtime.subscribe?.(countChange);
    // The data may have changed between the render and this subscription.
    if (unsubscribe) countChange();
    return unsubscribe;
  }, [runtime]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the counter stands for the runtime's data
  return useMemo(
    () => ({
      ...runtime.getMessages(sessionId),
      session: runtime.getSession(sessionId) ?? null,
      settings: runtime.getLocalSettings(),
      streaming: runtime.getStreamingText(sessionId),
    }),
    [runtime, sessionId, changes],
  );
}

export interface AgentSessionDisplayTranscriptProps
  extends Omit<
    AgentSessionTranscriptProps<AgentDisplayItem>,
    "mapItems" | "keyExtractor" | "renderItem"
  > {
  /** The order in which the runtime lists its messages. */
  readonly messageOrder?: AgentMessageOrder;
  readonly getMetadata?: (state: AgentDisplaySnapshot) => AgentChatMetadata | null;
  readonly renderMessage: (args: AgentMessageRenderArgs) => ReactNode;
}

/** The complete transcript of a session: the host supplies only the message renderer. */
export function AgentSessionDisplayTranscript({
  messageOrder = "newest-first",
  getMetadata,
  renderMessage,
  onStuckToBottomChange,
  ...transcript
}: AgentSessionDisplayTranscriptProps): ReactElement {
  const previousItems = useRef<readonly AgentDisplayItem[]>(null);
  const [keepExplanations] = useState(createExplanationKeeper);
  const isFollowing = useRef(true);
  /** A finished turn is rearranged only while the list follows, since the reader may be in its middle. */
  const keepsArrangement = useRef(false);
  const [arrangements, rearrange] = useReducer((count: number) => count + 1, 0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the counter asks for a new arrangement
  const mapItems = useCallback(
    ({ messages, settings, session }: AgentTranscriptSource) => {
      const isBusy = session?.turnInFlight === true || session?.thinking === true;
      keepsArrangement.current = isBusy || (keepsArrangement.current && !isFollowing.current);
      const items = buildAgentDisplayItems({
        messages,
        order: messageOrder,
        showThinking: shouldShowAgentThinking(settings),
        turnInFlight: keepsArrangement.current,
      });
      previousItems.current = shareUnchangedDisplayItems(
        previousItems.current,
        keepExplanations(items),
      );
      return previousItems.current;
    },
    [messageOrder, arrangements, keepExplanations],
  );
  const followingChanged = useCallback(
    (follows: boolean) => {
      isFollowing.current = follows;
      if (follows && keepsArrangement.current) rearrange();
      onStuckToBottomChange?.(follows);
    },
    [onStuckToBottomChange],
  );
  const renderItem = useCallback(
    (row: SessionRow<AgentDisplayItem>) =>
      renderAgentDisplayItem({ ...row, metadata: getMetadata?.(row.state), renderMessage }),
    [getMetadata, renderMessage],
  );
  return (
    <AgentSessionTranscript
      {...transcript}
      mapItems={mapItems}
      keyExtractor={firstMessageId}
      onStuckToBottomChange={followingChanged}
      renderItem={renderItem}
    />
  );
}

/** Unlike the item's own id, it stays the same while a turn's calls are grouped anew. */
function firstMessageId(item: AgentDisplayItem): string {
  return turnWorkLeadMessage(item)?.id ?? item.id;
}
