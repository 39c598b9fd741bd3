/**
 * The browser's transcript list. It is not inverted: react-native-web inverts with a mirror transform,
 * which reverses the order of tabbing, selection, paging keys and screen readers, and it can neither
 * anchor visible rows nor report a drag.
 */

import { useStore } from "@zanvo/zoda/lib/useStore";
import { FocusReturn } from "@zanvo/zoda/ui/controls/focusReturn";
import {
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type ReactElement,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { View } from "react-native";
import { MemoListRow } from "./listRow";
import type { TranscriptListProps } from "./listTypes";
import { useRowWindow } from "./rowWindow";
import { ScrollNode } from "./scrollNode";
import { SelectionKeeper } from "./selectionKeeper";

export function BrowserList<Item>({
  items,
  keyExtractor,
  renderItem,
  header,
  footer,
  contentContainerStyle,
  smoothContentSizeFollow = false,
  nearBottomPx,
  farFromBottomPx,
  isSettled = false,
  webRenderAll = false,
  scroller,
  viewportRef,
  jumpControl,
}: TranscriptListProps<Item>): ReactElement {
  const [node] = useState(() => new ScrollNode());
  // Rows that are kept still must also stay in the page, however many follow them.
  const isFollowing = useStore(scroller.stuckToBottom) && scroller.isFollowing;
  // So must selected ones, or they would be missing from what the reader copies.
  const dropsRows = isFollowing && !node.hasSelection;
  const rowWindow = useRowWindow(items, keyExtractor, dropsRows, webRenderAll);
  const { start, end } = rowWindow;
  const showsNewest = end === items.length;
  /** Scrolls to a requested row once that row is in the page. */
  const pendingScroll = useRef<((firstRow: number) => void) | null>(null);

  useImperativeHandle(viewportRef, () => ({
    scrollToOffset(offset, animated) {
      if (showsNewest) return node.scrollToOffset(offset, animated);
      pendingScroll.current = () => node.scrollToOffset(offset, false);
      rowWindow.showAround(items.length - 1);
    },
    scrollToPosition(position, viewPosition) {
      const index = items.length - 1 - position;
      pendingScroll.current = (firstRow) => node.scrollToRow(index - firstRow, viewPosition);
      rowWindow.showAround(index);
    },
  }));

  function keepPlace(): void {
    if (!scroller.isFollowing) {
      // Below a list that is only kept still, the composer grows while the user types.
      if (scroller.stuckToBottom.getSnapshot()) node.followLowerEdge();
      node.restoreAnchor();
    } else if (smoothContentSizeFollow) scroller.contentSizeChanged(true);
    else node.scrollToOffset(0, false);
  }

  function fillViewport(): void {
    if (start > 0 && node.isNearTop) rowWindow.showOlder(node.rowsToScreenBelow);
    else if (!showsNewest && node.isNearBottom) rowWindow.showNewer(node.rowsFromScreenAbove);
  }

  function reportDistance(): void {
    if (showsNewest) scroller.scrolled(node.distanceFromBottom, { nearBottomPx, farFromBottomPx });
  }

  function reportEnd(): void {
    scroller.endMoved(node.distanceFromBottom, isSettled && showsNewest);
  }

  function onScroll(): void {
    if (node.readScroll() === "up") scroller.dragStarted();
    else reportDistance();
    reportEnd();
    fillViewport();
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.target !== event.currentTarget) return;
    if (scrollsUp(event) && !node.isAtTop) scroller.upwardKeyPressed();
    // These keys would only reach the ends of the window.
    if (event.key === "Home" && start > 0) {
      scroller.dragStarted();
      pendingScroll.current = () => node.scrollToTop();
      rowWindow.showAround(0);
    } else if (event.key === "End" && !showsNewest) scroller.jumpToLatest();
    else return;
    event.preventDefault();
  }

  /** A list that follows would move ever more text under the pointer, and into the selection. */
  function onMouseMove({ buttons, currentTarget }: MouseEvent): void {
    const isSelecting = buttons === 1 && !currentTarget.ownerDocument.getSelection()?.isCollapsed;
    if (!isFollowing || !isSelecting) return;
    scroller.dragStarted();
    reportEnd();
  }

  const onResize = useEffectEvent(() => {
    keepPlace();
    reportEnd();
    fillViewport();
  });
  useEffect(() => node.observeSize(onResize), [node]);

  const rows = useMemo(
    () =>
      items.slice(start, end).map((item, offset) => (
        <View key={keyExtractor(item, start + offset)}>
          <MemoListRow item={item} index={start + offset} renderItem={renderItem} />
        </View>
      )),
    [items, start, end, keyExtractor, renderItem],
  );

  // Runs after every render, since rows can leave and arrive without changing the content's size.
  useLayoutEffect(() => {
    const scroll = pendingScroll.current ?? keepPlace;
    pendingScroll.current = null;
    scroll(start);
    if (dropsRows && start > 0 && node.hasRoom) rowWindow.fillView();
  });

  return (
    <section
      ref={node.attach}
      aria-label="Transcript"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll the transcript
      tabIndex={0}
      onScroll={onScroll}
      onKeyDown={onKeyDown}
      onMouseMove={onMouseMove}
      style={scrollerStyle}
    >
      <View style={contentContainerStyle}>
        <SelectionKeeper>
          {start === 0 && header}
          <div ref={node.attachRows}>{rows}</div>
          {showsNewest && footer}
        </SelectionKeeper>
      </View>
      <div style={jumpControlStyle}>{jumpControl && <FocusReturn>{jumpControl}</FocusReturn>}</div>
    </section>
  );
}

function scrollsUp({ key, shiftKey }: KeyboardEvent): boolean {
  return ["ArrowUp", "PageUp", "Home"].includes(key) || (key === " " && shiftKey);
}

const scrollerStyle: CSSProperties = {
  display: "flex",
  flexDirection: "column",
  flex: "1 1 0",
  minHeight: 0,
  overflowX: "hidden",
  overflowY: "auto",
  // Not every browser anchors, and none does at the very top, so the list does it itself.
  overflowAnchor: "none",
  outlineOffset: -2,
};

/** Inside the scroller, since a control beside it would swallow the wheel that turns over it. */
const jumpControlStyle: CSSProperties = {
  position: "sticky",
  bottom: 0,
  marginTop: "auto",
  display: "flex",
  flexDirection: "column",
};
