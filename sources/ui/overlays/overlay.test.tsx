/*
 * Checks popover geometry as plain arithmetic, then renders overlays to check their presses,
 * roles, Escape order and focus. An overlay only reports a request to close, so a test that needs
 * one gone rerenders without it or changes the state that shows it. The Escape and Tab helpers
 * send keys to the focused element, so their results depend on where the focus is at that moment.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { Pressable, Text, TextInput, View } from "react-native";
import { expect, test, vi } from "vitest";
import { nativePopoverGeometry, Overlay, type OverlayProps } from "./overlay";
import { useOverlayAboveDialogs } from "./overlayFocus";

/**
 * With the default margin of 8, popovers may use 8 to 392 across and 24 + 8 = 32 to 800 - 16 - 8 =
 * 776 down.
 */
const phone = {
  viewportWidth: 400,
  viewportHeight: 800,
  remainingInsets: { top: 24, right: 0, bottom: 16, left: 0 },
};
const anchor = { x: 300, y: 100, width: 80, height: 30 };

// Each row expects left, width, position and maximum height. For "below", the top is 100 + 30 + 4
// = 134, which leaves 776 - 134 = 642, and the left edge moves from 300 to 392 - 240 = 152. For
// "above", the bottom is 800 - 700 + 4 = 104, which leaves 800 - 104 - 32 = 664.
test.each([
  ["below", { anchorLocal: anchor }, [152, 240, { top: 134 }, 642]],
  ["by its end", { anchorLocal: anchor, align: "end" }, [140, 240, { top: 134 }, 642]],
  [
    "above",
    { anchorLocal: { ...anchor, x: 20, y: 700 }, placement: "above" },
    [20, 240, { bottom: 104 }, 664],
  ],
  [
    "above without room",
    { anchorLocal: anchor, placement: "above" },
    [152, 240, { bottom: 704 }, 64],
  ],
  ["beyond the end", { anchorLocal: { ...anchor, y: 780 } }, [152, 240, { top: 776 }, 0]],
  ["lower than asked", { anchorLocal: anchor, maxHeight: 900 }, [152, 240, { top: 134 }, 642]],
  ["as low as asked", { anchorLocal: anchor, maxHeight: 300 }, [152, 240, { top: 134 }, 300]],
  [
    "with numbers that are none",
    { anchorLocal: anchor, width: Number.NaN, gap: Number.POSITIVE_INFINITY },
    [152, 240, { top: 134 }, 642],
  ],
  ["in a narrow window", { viewportWidth: 200, anchorLocal: anchor }, [8, 184, { top: 134 }, 642]],
  [
    "in no window to speak of",
    { viewportWidth: 10, viewportHeight: 10, remainingInsets: undefined },
    [8, 0, { top: 8 }, 0],
  ],
] as const)("a popover %s", (_, input, [left, width, position, maxHeight]) => {
  // The row's input comes last so that it can replace the phone's values; an explicit `undefined`
  // removes the insets.
  expect(nativePopoverGeometry({ ...phone, ...input })).toEqual({
    left,
    width,
    position,
    maxHeight,
  });
});

const focused = () => document.activeElement?.getAttribute("data-testid");
const pressEscape = () =>
  fireEvent.keyDown(document.activeElement ?? document.body, { key: "Escape" });

/**
 * The queries throw if nothing is rendered, so this suits only overlays that start visible.
 */
function renderOverlay(props: OverlayProps) {
  const close = vi.fn();
  render(<Overlay onRequestClose={close} backdropTestID="backdrop" testID="panel" {...props} />);
  return { close, backdrop: screen.getByTestId("backdrop"), panel: screen.getByTestId("panel") };
}

test("a press outside the panel requests closing, unless that is disabled", () => {
  const { close, backdrop, panel } = renderOverlay({ anchor });
  fireEvent.click(panel);
  expect(close).not.toHaveBeenCalled();
  fireEvent.click(backdrop);
  expect(close).toHaveBeenCalledTimes(1);
});

test("a backdrop can ignore presses or hide from assistive technology", () => {
  const { close, backdrop } = renderOverlay({ closeOnBackdrop: false, backdropLabel: null });
  fireEvent.click(backdrop);
  expect(close).not.toHaveBeenCalled();
  expect(backdrop.getAttribute("aria-hidden")).toBe("true");
  // Ignoring backdrop presses leaves Escape working, as the two are disabled separately.
  pressEscape();
  expect(close).toHaveBeenCalledTimes(1);
});

test("the variant follows from what is given, and decides the look", () => {
  const look = (props: OverlayProps) => {
    const { unmount } = render(<Overlay {...props} testID="panel" backdropTestID="backdrop" />);
    const panel = screen.getByTestId("panel");
    const layer = getComputedStyle(panel.parentElement as HTMLElement);
    // 4 is `DOCUMENT_POSITION_FOLLOWING`: the backdrop comes after the panel. In a row, that order
    // is what docks a drawer to the left.
    const isFirst = panel.compareDocumentPosition(screen.getByTestId("backdrop")) === 4;
    const rendered = [
      layer.flexDirection,
      layer.backgroundColor,
      panel.getAttribute("aria-modal"),
      isFirst,
    ];
    // Styles must be read before this, and the next call needs it, because `getByTestId` throws
    // when two panels match.
    unmount();
    return rendered;
  };
  const scrim = "rgba(0, 0, 0, 0.5)";
  // An anchor takes precedence over a side, so this is a popover: not dimmed and not modal.
  expect(look({ anchor, side: "left" })).toEqual(["column", "rgba(0, 0, 0, 0)", null, false]);
  expect(look({ side: "left" })).toEqual(["row", scrim, "true", true]);
  expect(look({ side: "right" })).toEqual(["row", scrim, "true", false]);
  expect(look({})).toEqual(["column", scrim, "true", false]);
});

test.each([
  [{}, "dialog", "true"],
  [{ anchor, accessibilityLabel: "Hint" }, "dialog", "false"],
  [{ anchor, accessibilityRole: "menu" }, "menu", null],
])("only a dialog reports whether it is modal: %j", (props, role, modal) => {
  const { panel } = renderOverlay(props);
  expect([panel.getAttribute("role"), panel.getAttribute("aria-modal")]).toEqual([role, modal]);
});

test("a press inside an overlay does not press what it was opened from", () => {
  const press = vi.fn();
  render(
    <Pressable onPress={press}>
      <Overlay>
        <Text>Inside</Text>
      </Overlay>
    </Pressable>,
  );
  fireEvent.click(screen.getByText("Inside"));
  // React passes events from a portal on to the opener's `Pressable`, where Enter would count as a
  // press just as a click would.
  fireEvent.keyDown(screen.getByText("Inside"), { key: "Enter" });
  fireEvent.keyUp(screen.getByText("Inside"), { key: "Enter" });
  expect(press).not.toHaveBeenCalled();
});

/**
 * Renders nothing, but joins the same Escape order as the overlays.
 */
function Menu({ onDismiss }: { readonly onDismiss: () => void }) {
  useOverlayAboveDialogs(true, onDismiss);
  return null;
}

test("Escape goes to the topmost overlay, even from a text field", () => {
  const close = vi.fn();
  const stack = (inner: boolean, menu: boolean) => (
    <Overlay testID="outer" onRequestClose={() => close("outer")}>
      <Overlay visible={inner} onRequestClose={() => close("inner")}>
        <TextInput autoFocus />
        {menu && <Menu onDismiss={() => close("menu")} />}
      </Overlay>
    </Overlay>
  );
  // `close` only records the name, so each rerender removes the layer that has just been dismissed
  // before the next Escape.
  const { rerender } = render(stack(true, true));
  expect(document.activeElement?.tagName).toBe("INPUT");
  pressEscape();
  rerender(stack(true, false));
  pressEscape();
  rerender(stack(false, false));
  expect(focused()).toBe("outer");
  pressEscape();
  expect(close.mock.calls).toEqual([["menu"], ["inner"], ["outer"]]);
  // A held key must not close one layer after another, and Escape during text composition belongs
  // to the input method, so the count stays at 3.
  fireEvent.keyDown(document.body, { key: "Escape", repeat: true });
  fireEvent.keyDown(document.body, { key: "Escape", isComposing: true });
  expect(close).toHaveBeenCalledTimes(3);
});

// The inner overlay has no dismiss action but still counts as the topmost, so the outer one is not
// asked either.
test("an overlay that does not close on Escape blocks it for those beneath", () => {
  const close = vi.fn();
  render(
    <Overlay onRequestClose={close}>
      <Overlay onRequestClose={close} closeOnEscape={false} />
    </Overlay>,
  );
  pressEscape();
  expect(close).not.toHaveBeenCalled();
});

/**
 * One state value selects the overlay, so opening the dialog hides the menu, and the button that
 * had the focus, in the same update.
 */
function FocusStory() {
  const [open, setOpen] = useState("");
  return (
    <>
      <Pressable role="button" testID="opener" onPress={() => setOpen("menu")} />
      <Overlay visible={open === "menu"} testID="menu" anchor={anchor}>
        <Pressable role="button" testID="entry" onPress={() => setOpen("dialog")} />
      </Overlay>
      <Overlay visible={open === "dialog"} onRequestClose={() => setOpen("")}>
        <TextInput testID="first" autoFocus />
        <Pressable role="button" disabled />
        <Pressable role="button" testID="last" />
      </Overlay>
    </>
  );
}

/**
 * Returns false if the key's default action was prevented. A simulated Tab moves no focus by
 * itself, so each move comes from the overlay's own handling.
 */
const tab = (shiftKey = false) =>
  fireEvent.keyDown(document.activeElement as Element, { key: "Tab", shiftKey });

test("Tab stays in an overlay without controls", () => {
  // A `tabIndex` of -1 accepts focus from code but is no Tab stop, so the panel is the only place
  // left for the focus.
  const { panel } = renderOverlay({ children: <View tabIndex={-1} testID="inside" /> });
  screen.getByTestId("inside").focus();
  expect(focused()).toBe("inside");
  expect(tab()).toBe(false);
  expect(document.activeElement).toBe(panel);
});

test("the focus moves into an overlay, cycles inside it, and returns to the opener", () => {
  render(<FocusStory />);
  const opener = screen.getByTestId("opener");
  opener.focus();
  fireEvent.click(opener);
  expect(focused()).toBe("menu");
  tab();
  expect(focused()).toBe("entry");

  // The menu closes as the dialog opens, and the dialog's field takes the focus itself.
  fireEvent.click(screen.getByTestId("entry"));
  expect(focused()).toBe("first");
  tab(true);
  expect(focused()).toBe("last");
  tab();
  expect(focused()).toBe("first");
  // Even focus set by code cannot settle behind the open dialog.
  opener.focus();
  expect(focused()).not.toBe("opener");

  // The menu entry that opened the dialog no longer exists, so the focus goes back past it to the
  // menu's own opener.
  pressEscape();
  expect(focused()).toBe("opener");
});
