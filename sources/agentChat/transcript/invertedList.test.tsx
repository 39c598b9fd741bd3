/*
 * Drives the phone's list without a real layout: a mocked `FlatList` draws one row and stores its
 * props in `list`, and the tests call the stored scroll and size handlers by hand. What they check
 * is the scroll the list asks for and the state its scroller ends in.
 */
import { act, render, screen } from "@testing-library/react";
import { type Ref, useImperativeHandle } from "react";
import type { FlatListProps } from "react-native";
import { expect, test, vi } from "vitest";
import { InvertedList } from "./invertedList";
import { useAgentTranscriptReaderIntent } from "./readerIntent";
import { TranscriptScroller } from "./transcriptScroller";

type Props = FlatListProps<string> & { readonly ref?: Ref<unknown> };
/**
 * `vi.mock` is moved above the imports, so its factory can only use variables that `vi.hoisted`
 * creates as early.
 */
const list = vi.hoisted(() => ({ props: {} as Props, scrollToOffset: vi.fn() }));

vi.mock("react-native", async (load) => ({
  ...(await load<object>()),
  FlatList(props: Props) {
    list.props = props;
    useImperativeHandle(props.ref, () => ({ scrollToOffset: list.scrollToOffset }));
    return props.renderItem?.({ item: "row", index: 0 } as never);
  },
}));

function Row() {
  return <button type="button" onClick={useAgentTranscriptReaderIntent()} />;
}

function openList(isSettled: boolean) {
  // With no viewport the scroller cannot reach the list, so the scrolls counted below are the
  // list's own.
  const scroller = new TranscriptScroller({
    viewport: () => null,
    positionOf: () => null,
    onBeforeScrollToItem() {},
  });
  render(
    <InvertedList
      items={["row"]}
      keyExtractor={String}
      renderItem={() => <Row />}
      nearBottomPx={50}
      farFromBottomPx={100}
      isSettled={isSettled}
      scroller={scroller}
      viewportRef={{ current: null }}
    />,
  );
  const resize = (height: number) => act(() => list.props.onContentSizeChange?.(300, height));
  return { scroller, resize };
}

// The click marks the next growth as unfolding: 1600 - 1000 = 600, added to the offset of 40,
// gives 640. The growth to 1700 finds the mark cleared and scrolls nothing.
test("what the reader unfolds grows downwards, and later output leaves the place alone", () => {
  const { resize } = openList(false);
  resize(1000);
  act(() => list.props.onScroll?.({ nativeEvent: { contentOffset: { y: 40 } } } as never));
  act(() => screen.getByRole("button").click());
  resize(1600);
  expect(list.scrollToOffset).toHaveBeenCalledExactlyOnceWith({ offset: 640, animated: false });
  resize(1700);
  expect(list.scrollToOffset).toHaveBeenCalledTimes(1);
});

// No scroll event is sent, so the size change alone has to report that offset 0 is the end.
test.each([true, false])("a short list rests at its end without any scroll: %s", (isSettled) => {
  const { scroller, resize } = openList(isSettled);
  resize(100);
  expect(scroller.restsAtEnd.getSnapshot()).toBe(isSettled);
});
