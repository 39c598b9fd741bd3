/*
 * Checks where a popover is placed, first through the pure placement function and then through the
 * rendered component. The table covers clamping to the window, the choice between below and above,
 * and matching the anchor's width. The last test drives the two ways a content height arrives,
 * measuring on opening and later layout reports, to show that only reopening lets it shrink.
 */
import { act, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { AnchoredHeaderPopover, popoverPlace } from "./anchoredHeaderPopover";

// Hoisted so that the size is in place before the imported modules run.
vi.hoisted(() => {
  Object.defineProperties(document.documentElement, {
    clientWidth: { value: 400 },
    clientHeight: { value: 800 },
  });
});

type Options = Parameters<typeof popoverPlace>[0];

/**
 * The margins are those the component picks for narrow and wide windows.
 */
const phone = { window: { width: 390, height: 800 }, margin: 8 };
const desktop = { window: { width: 1000, height: 800 }, margin: 12 };
const anchor = { x: 100, y: 100, width: 60, height: 40 };
const known = { ordinaryWidth: 360, contentHeight: 200 };

// Expected values are left, top, width and maximum height. By the anchor's end, left is 100 + 60 -
// 360 = -200, clamped to 12, and top is 100 + 40 + 8 = 148. With the anchor at y 600, 648 + 200
// exceeds 788, so the panel goes above at 600 - 200 - 8 = 392.
test.each<[string, Options, [number, number, number, number]]>([
  ["without an anchor", { ...desktop, ...known }, [628, 12, 360, 560]],
  ["in a narrow window", { ...phone, ...known, maxWidth: 360 }, [22, 8, 360, 560]],
  [
    "wider than its window",
    { ...phone, ...known, window: { width: 360, height: 300 } },
    [8, 8, 344, 284],
  ],
  ["by the anchor's end", { ...desktop, ...known, anchor }, [12, 148, 360, 560]],
  ["by its start", { ...desktop, ...known, anchor, placement: "start" }, [100, 148, 360, 560]],
  [
    "held at the far edge",
    { ...desktop, ...known, anchor: { ...anchor, x: 900 }, placement: "start" },
    [628, 148, 360, 560],
  ],
  [
    "above for want of room",
    { ...desktop, ...known, anchor: { ...anchor, y: 600 }, placement: "start" },
    [100, 392, 360, 560],
  ],
  [
    "of an anchor under the keyboard",
    { ...phone, ...known, anchor: { ...anchor, y: 1000 }, placement: "start" },
    [22, 8, 360, 560],
  ],
  [
    "of unknown height",
    { ...desktop, ...known, contentHeight: 0, anchor: { ...anchor, y: 300 } },
    [12, 12, 360, 560],
  ],
  [
    "as wide as its anchor",
    { ...desktop, ...known, anchor: { ...anchor, x: 4 }, matchAnchorWidth: true },
    [8, 148, 60, 560],
  ],
  [
    "as wide as an anchor without width",
    {
      ...desktop,
      ...known,
      anchor: { ...anchor, width: 0 },
      matchAnchorWidth: true,
      maxWidth: 200,
    },
    [12, 148, 200, 560],
  ],
])("a popover %s", (_, options, place) => {
  const { left, top, width, maxHeight } = popoverPlace(options);
  expect([left, top, width, maxHeight]).toEqual(place);
});

test("content that gets shorter, as in a menu search, keeps its position until reopened", () => {
  const measured = vi.spyOn(HTMLElement.prototype, "getBoundingClientRect");
  measured.mockReturnValue(new DOMRect(0, 0, 360, 500));
  const popover = (visible: boolean) => (
    <AnchoredHeaderPopover visible={visible} onClose={() => {}} anchor={{ ...anchor, y: 600 }} />
  );
  const { rerender } = render(popover(true));
  const top = () => screen.getByTestId("header-popover").style.top;
  // Below would end at 648 + 500, past 792, so top is 600 - 500 - 8.
  expect(top()).toBe("92px");

  // React Native for Web keeps the `onLayout` handler on the element; calling it stands in for a
  // real resize.
  const { __reactLayoutHandler: report } = screen.getByTestId(
    "header-popover-content",
  ) as unknown as { __reactLayoutHandler: (event: object) => void };
  act(() => report({ nativeEvent: { layout: { height: 100 } } }));
  expect(top()).toBe("92px");

  rerender(popover(false));
  measured.mockReturnValue(new DOMRect(0, 0, 360, 100));
  rerender(popover(true));
  // Reopening replaces the kept 500 with 100, and 648 + 100 fits below again.
  expect(top()).toBe("648px");
  measured.mockRestore();
});
