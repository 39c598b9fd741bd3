/** The scrolling list of a transcript. It follows new output for as long as the reader stays at the bottom. */
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import {
  type ReactElement,
  type ReactNode,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { StyleSheet, View } from "react-native";
import { BrowserList } from "./browserList";
import { InvertedList } from "./invertedList";
import { AgentJumpToLatestPill } from "./jumpToLatestPill";
import type { TranscriptContentProps } from "./listTypes";
import { AgentTranscriptReaderIntentProvider } from "./readerIntent";
import { findTranscriptItemIndex } from "./scrollRules";
import { AgentOpenedParts, TranscriptReaderContext } from "./transcriptReader";
import {
  TranscriptScroller,
  type TranscriptScrollRequest,
  type TranscriptViewport,
} from "./transcriptScroller";

export interface AgentTranscriptProps<Item> extends TranscriptContentProps<Item> {
  /** The identity of the content: a change rebuilds the list and makes it follow again. */
  readonly initialScrollKey?: string | number;
  /** Called at the start and after every change. */
  readonly onStuckToBottomChange?: (stuckToBottom: boolean) => void;
  readonly onReaderIntent?: () => void;
  readonly scrollToItemRequest?: TranscriptScrollRequest | null;
  readonly onBeforeScrollToItem?: () => void;
  /** While it returns true, new output moves nothing that is in sight. */
  readonly keepsStill?: () => boolean;
  /** Replaces the pill that shows while the list does not follow, or cannot because of `keepsStill`. */
  readonly renderJumpToLatest?: (control: {
    readonly onPress: () => void;
    readonly stuckToBottom: boolean;
  }) => ReactNode;
  readonly jumpToLatestBottom?: number;
}

const List = isNativeBuild ? InvertedList : BrowserList;

export function AgentTranscript<Item>({
  initialScrollKey = "__initial__",
  ...props
}: AgentTranscriptProps<Item>): ReactElement {
  return <FollowingList key={`${typeof initialScrollKey}:${initialScrollKey}`} {...props} />;
}

function FollowingList<Item>(props: AgentTranscriptProps<Item>): ReactElement {
  const { items, keyExtractor, scrollToItemRequest, renderJumpToLatest } = props;
  const latest = useLatest(props);
  const viewport = useRef<TranscriptViewport>(null);
  const [scroller] = useState(
    () =>
      new TranscriptScroller({
        viewport: () => viewport.current,
        positionOf: (key) => positionFromNewest(latest.current, key),
        onBeforeScrollToItem: () => latest.current.onBeforeScrollToItem?.(),
        keepsStill: () => latest.current.keepsStill?.() ?? false,
      }),
  );
  const stuckToBottom = useStore(scroller.stuckToBottom);
  const restsAtEnd = useStore(scroller.restsAtEnd);
  const isHeldBack = useStore(scroller.isHeldBack);
  const [reader] = useState(() => ({
    isFollowing: scroller.stuckToBottom,
    openedParts: new AgentOpenedParts(),
  }));

  useEffect(() => {
    scroller.reset();
    return () => scroller.stop();
  }, [scroller]);

  // Runs before the browser reports the new size, which moves the end away from the reader.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new last item or count is the trigger
  useLayoutEffect(() => {
    scroller.newestItemChanged(latest.current.smoothContentSizeFollow ?? false);
  }, [scroller, items.at(-1), items.length]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: later items may bring the requested key
  useEffect(() => {
    if (scrollToItemRequest) scroller.scrollToItem(scrollToItemRequest);
  }, [scroller, scrollToItemRequest, items, keyExtractor]);

  useEffect(() => {
    latest.current.onStuckToBottomChange?.(stuckToBottom);
  }, [latest, stuckToBottom]);

  const signalReaderIntent = useCallback(() => {
    scroller.signalReaderIntent();
    latest.current.onReaderIntent?.();
  }, [scroller, latest]);

  const onPress = scroller.jumpToLatest;
  const renderJumpControl = () =>
    renderJumpToLatest ? (
      renderJumpToLatest({ onPress, stuckToBottom })
    ) : (
      <AgentJumpToLatestPill onPress={onPress} bottom={props.jumpToLatestBottom} />
    );

  return (
    <View style={[styles.surface, props.surfaceStyle]}>
      <TranscriptReaderContext value={reader}>
        <AgentTranscriptReaderIntentProvider value={signalReaderIntent}>
          <List
            {...props}
            scroller={scroller}
            viewportRef={viewport}
            jumpControl={(stuckToBottom ? isHeldBack : !restsAtEnd) && renderJumpControl()}
          />
        </AgentTranscriptReaderIntentProvider>
      </TranscriptReaderContext>
    </View>
  );
}

function positionFromNewest<Item>(
  { items, keyExtractor }: TranscriptContentProps<Item>,
  key: string,
): number | null {
  const index = findTranscriptItemIndex(items, keyExtractor, key);
  return index === -1 ? null : items.length - 1 - index;
}

const styles = StyleSheet.create({ surface: { flex: 1, minHeight: 0 } });
