/** The phone's transcript list: virtualised and inverted, so that offset 0 is the newest row. */
import { type ReactElement, useCallback, useImperativeHandle, useMemo, useRef } from "react";
import {
  FlatList,
  type ListRenderItemInfo,
  type NativeScrollEvent,
  type NativeSyntheticEvent,
  type StyleProp,
  StyleSheet,
  View,
  type ViewStyle,
} from "react-native";
import { MemoListRow } from "./listRow";
import type { TranscriptListProps } from "./listTypes";
import {
  AgentTranscriptReaderIntentProvider,
  useAgentTranscriptReaderIntent,
} from "./readerIntent";

const FIRST_ROWS = 10;
const DEFAULT_WINDOW_SCREENS = 21;
/**
 * New rows enter at position 0, before those in view. This setting shifts the offset by their
 * height, so that the visible rows stay where they are.
 */
const ANCHORED = {
  initialNumToRender: FIRST_ROWS,
  maintainVisibleContentPosition: { minIndexForVisible: 0 },
};

/**
 * Turns `items` around for the `FlatList` and translates positions, offsets and paddings between
 * the two directions. Scrolls, drags and size changes go to `scroller`, which decides about
 * following; the only scroll started here makes room for what the reader unfolds.
 */
export function InvertedList<Item>({
  items,
  keyExtractor,
  renderItem,
  header,
  footer,
  contentContainerStyle,
  surfaceStyle,
  smoothContentSizeFollow = false,
  nearBottomPx,
  farFromBottomPx,
  isSettled = false,
  webRenderAll = false,
  keyboardShouldPersistTaps = "handled",
  keyboardDismissMode = "none",
  scrollEventThrottle = 64,
  scroller,
  viewportRef,
  jumpControl,
}: TranscriptListProps<Item>): ReactElement {
  const list = useRef<FlatList<Item>>(null);
  useImperativeHandle(
    viewportRef,
    () => ({
      scrollToOffset: (offset, animated) => list.current?.scrollToOffset({ offset, animated }),
      // `index` already counts from the newest row. Only the place in the view is flipped: 0, the
      // upper edge for the caller, is the lower edge of an inverted list, so it becomes 1.
      scrollToPosition: (index, viewPosition) =>
        list.current?.scrollToIndex({ index, viewPosition: 1 - viewPosition, animated: false }),
    }),
    [],
  );

  // Copied first, since `reverse` works in place and would turn the caller's array around.
  const newestFirst = useMemo(() => [...items].reverse(), [items]);
  const lastIndex = items.length - 1;
  const keyOfRow = useCallback(
    (item: Item, position: number) => keyExtractor(item, lastIndex - position),
    [keyExtractor, lastIndex],
  );
  // A new row raises both `lastIndex` and the position of each older row by one, so their indexes
  // hold and `MemoListRow` can skip them. In a list of five, index 3 is at position 1; with a
  // sixth row it is at position 2, and 5 - 2 is still 3.
  const renderRow = useCallback(
    ({ item, index: position }: ListRenderItemInfo<Item>) => (
      <MemoListRow item={item} index={lastIndex - position} renderItem={renderItem} />
    ),
    [renderItem, lastIndex],
  );
  const contentStyle = useMemo(() => swapPaddings(contentContainerStyle), [contentContainerStyle]);
  // A ref, since the handlers write it on every scroll and nothing drawn depends on it.
  const place = useRef({ offset: 0, contentHeight: 0, isUnfolding: false });
  const onScroll = ({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>): void => {
    // A bounce past the newest row gives a negative offset, which counts as resting at 0.
    place.current.offset = Math.max(0, nativeEvent.contentOffset.y);
    scroller.scrolled(place.current.offset, { nearBottomPx, farFromBottomPx });
    scroller.endMoved(place.current.offset, isSettled);
  };

  // Read outside the provider rendered below, so this is the function of whatever encloses the
  // list, and the signal travels on to it.
  const signalReaderIntent = useAgentTranscriptReaderIntent();
  const onReaderIntent = useCallback(() => {
    place.current.isUnfolding = true;
    signalReaderIntent();
  }, [signalReaderIntent]);

  /** The list keeps its lower end in place, so what the reader unfolds would grow upwards, out of sight. */
  function onContentSizeChange(_width: number, height: number): void {
    const { offset, contentHeight, isUnfolding } = place.current;
    const growth = height - contentHeight;
    // The mark lasts for one size change, even one that shrinks the content; otherwise later
    // output would be taken for unfolded text and move the reader.
    place.current = { offset, contentHeight: height, isUnfolding: false };
    if (isUnfolding && growth > 0)
      list.current?.scrollToOffset({ offset: offset + growth, animated: false });
    // A transcript that fits the screen reports no scroll.
    scroller.endMoved(offset, isSettled);
    scroller.contentSizeChanged(smoothContentSizeFollow);
  }

  // An inverted list draws its header at the bottom, hence `footer` and `header` trade places. The
  // scroll handler also runs when a drag or its momentum ends, as throttling may have skipped the
  // resting offset.
  return (
    <AgentTranscriptReaderIntentProvider value={onReaderIntent}>
      <FlatList
        ref={list}
        inverted
        data={newestFirst}
        keyExtractor={keyOfRow}
        renderItem={renderRow}
        ListHeaderComponent={footer ? <View>{footer}</View> : null}
        ListFooterComponent={header ? <View>{header}</View> : null}
        style={surfaceStyle}
        contentContainerStyle={contentStyle}
        showsVerticalScrollIndicator
        persistentScrollbar={false}
        onScroll={onScroll}
        onScrollEndDrag={onScroll}
        onMomentumScrollEnd={onScroll}
        onScrollBeginDrag={() => scroller.dragStarted()}
        onContentSizeChange={onContentSizeChange}
        onScrollToIndexFailed={({ index, averageItemLength }) =>
          scroller.scrollToPositionFailed(index, averageItemLength)
        }
        {...{ keyboardShouldPersistTaps, keyboardDismissMode, scrollEventThrottle }}
        {...(webRenderAll ? renderAllProps(items.length) : ANCHORED)}
      />
      {jumpControl}
    </AgentTranscriptReaderIntentProvider>
  );
}

/**
 * `windowSize` counts screens, not rows, and does not drop below its usual 21. Five items give 10,
 * 10 and 21; fifty give 50 for all three. These props replace `ANCHORED`, so this mode does not
 * hold the visible rows in place.
 */
function renderAllProps(itemCount: number) {
  const rows = Math.max(FIRST_ROWS, itemCount);
  return {
    initialNumToRender: rows,
    maxToRenderPerBatch: rows,
    windowSize: Math.max(DEFAULT_WINDOW_SCREENS, rows),
    removeClippedSubviews: false,
  };
}

/** The content is upside down, so the caller's top padding belongs at its bottom. */
function swapPaddings(style: StyleProp<ViewStyle>): ViewStyle {
  const flat = StyleSheet.flatten(style) ?? {};
  // A side that is not set takes the more general padding. With `padding: 8` and `paddingTop: 20`,
  // the result is 8 at the top and 20 at the bottom.
  const vertical = flat.paddingVertical ?? flat.padding;
  return {
    ...flat,
    paddingTop: flat.paddingBottom ?? vertical,
    paddingBottom: flat.paddingTop ?? vertical,
  };
}
