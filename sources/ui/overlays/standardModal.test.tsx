import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { layOut } from "@zanvo/zoda/testing/testPage";
import { Text } from "react-native";
import { expect, test, vi } from "vitest";
import { Dialog, StandardModal, type StandardModalProps } from "./standardModal";
import {
  ModalLayerActiveContext,
  STANDARD_MODAL_WIDTH,
  standardModalSizes,
} from "./standardModalFrame";

test.each([
  [719, "md", 1000, {}, [719, 1000, 0]],
  [720, "md", 1000, {}, [560, undefined, 14]],
  [720, "xl", 1000, {}, [688, undefined, 14]],
  [1280, "xl", 1000, { fill: true }, [1100, 840, 14]],
  [1280, "sm", 777, { height: 900 }, [480, 653, 14]],
  [1280, "sm", 777, { height: 300 }, [480, 300, 14]],
] as const)(
  "a window %i wide shows a panel of size %s",
  (windowWidth, size, available, more, panel) => {
    const width = STANDARD_MODAL_WIDTH[size];
    const room = { windowWidth, available, width, maxHeightPct: 0.84, fill: false, ...more };
    const drawn = standardModalSizes(room).panel;
    expect([drawn.width, drawn.height, drawn.borderRadius]).toEqual(panel);
  },
);

function draw(props: Partial<StandardModalProps>, isTopLayer = true) {
  const close = vi.fn();
  render(
    <ModalLayerActiveContext value={isTopLayer}>
      <StandardModal visible title="Rename" testID="modal" onClose={close} {...props} />
    </ModalLayerActiveContext>,
  );
  return {
    close,
    /** Every way out that the frame offers, tried once. */
    tryToLeave() {
      fireEvent.click(screen.getByTestId("modal-backdrop"));
      fireEvent.keyDown(document.body, { key: "Escape" });
      return close.mock.calls.length;
    },
  };
}

const buttons = () =>
  screen.queryAllByRole("button").map((button) => button.getAttribute("aria-label"));

test.each([
  [{}, 2],
  [{ closeOnBackdrop: false }, 1],
  [{ dismissible: false }, 0],
  [{ busy: true }, 0],
])("a modal with %j has %i ways out beside its buttons", (props, ways) => {
  expect(draw(props).tryToLeave()).toBe(ways);
});

test("beneath another layer a modal cannot be closed and is not read", () => {
  expect(draw({}, false).tryToLeave()).toBe(0);
  expect(screen.queryByRole("dialog")).toBeNull();
});

const primary = { label: "Save" };

test.each([
  [{}, ["Close Rename"]],
  [{ primary }, ["Close Rename", "Cancel", "Save"]],
  [{ footerStart: <Text>Step 1</Text> }, ["Close Rename", "Close"]],
  [{ primary, cancelLabel: "Back" }, ["Close Rename", "Back", "Save"]],
  [{ primary, busy: true }, ["Cancel", "Save"]],
  [{ primary, headerless: true }, ["Cancel", "Save"]],
  [{ primary, footer: <Text>Own</Text> }, ["Close Rename"]],
])("buttons of case %#", (props, labels) => {
  draw(props);
  expect(buttons()).toEqual(labels);
});

test("the cancel button closes, or does what it is told instead", () => {
  const cancel = vi.fn();
  const { close } = draw({ primary, dismissible: false, onCancel: cancel });
  fireEvent.click(screen.getByTestId("modal-cancel"));
  expect([cancel.mock.calls.length, close.mock.calls.length]).toEqual([1, 0]);
});

test.each([
  ["longer", 300, "Terms"],
  ["shorter", 50, ""],
])(
  "the keyboard reaches a text to scroll it when it is %s than its room",
  async (_, height, stop) => {
    // The text is in a room that is 100 high and scrolls.
    layOut((element) => (getComputedStyle(element).overflowY === "auto" ? 100 : height));
    draw({ children: <Text>Terms</Text> });
    // Heights are told in several steps.
    await act(() => new Promise((resolve) => setTimeout(resolve, 50)));
    await waitFor(() => {
      const close = screen.getByRole("button", { name: "Close Rename" });
      close.focus();
      fireEvent.keyDown(close, { key: "Tab", shiftKey: true });
      expect(document.activeElement?.textContent).toBe(stop);
    });
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  },
);

test("a modal is a named dialog that tells whether it is busy", () => {
  draw({ busy: false });
  const dialog = screen.getByRole("dialog", { name: "Rename" });
  expect(dialog).toBe(screen.getByTestId("modal"));
  expect(dialog.getAttribute("aria-modal")).toBe("true");
  expect(dialog.getAttribute("aria-busy")).toBe("false");
});

test.each([
  [{ confirmLabel: "Delete", onConfirm: () => {} }, ["Close Sure?", "Cancel", "Delete"]],
  [{ confirmLabel: "Delete" }, ["Close Sure?", "Close"]],
  [{ confirmLabel: "Delete", onConfirm: () => {}, hideFooter: true }, ["Close Sure?"]],
])("buttons of dialog %#", (props, labels) => {
  render(<Dialog visible title="Sure?" onClose={() => {}} {...props} />);
  expect(buttons()).toEqual(labels);
});
