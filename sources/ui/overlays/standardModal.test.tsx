/*
 * Checks panel sizing as a pure function, and the rest by rendering real modals and reading
 * buttons, roles, colours and focus from the page. `renderModal` supplies a titled, visible modal
 * with a mock for `onClose`, and the tables feed it props to vary one behaviour at a time. The
 * mock never hides the modal, so one rendering can be tried in several ways in a row.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { layOut } from "@zanvo/zoda/testing/testPage";
import { Text } from "react-native";
import { expect, test, vi } from "vitest";
import { Dialog, StandardModal, type StandardModalProps } from "./standardModal";
import {
  ModalLayerActiveContext,
  STANDARD_MODAL_WIDTH,
  standardModalSizes,
} from "./standardModalFrame";

// Columns: window width, size, available height, further options, then the expected width, height
// and corner radius. Width 719 gives a sheet and 720 a windowed panel. There "xl" shrinks to 688,
// which is the window less its margins, and an undefined height leaves the panel to its content.
// In the last two rows the maximum is 777 * 0.84 = 652.68, rounded to 653, so 900 is cut to 653
// while 300 stays.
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
    const computed = standardModalSizes(room).panel;
    expect([computed.width, computed.height, computed.borderRadius]).toEqual(panel);
  },
);

/**
 * `isTopLayer` false stands for a host that shows another layer above this modal.
 */
function renderModal(props: Partial<StandardModalProps>, isTopLayer = true) {
  const close = vi.fn();
  render(
    <ModalLayerActiveContext value={isTopLayer}>
      <StandardModal visible title="Rename" testID="modal" onClose={close} {...props} />
    </ModalLayerActiveContext>,
  );
  return {
    close,
    /** Tries the backdrop and Escape, and returns how many of them closed the modal. */
    tryToLeave() {
      // The backdrop click leaves the modal mounted, so Escape still has something to close and
      // the default case counts 2.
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
])("a modal with %j has %i ways to close besides its buttons", (props, ways) => {
  expect(renderModal(props).tryToLeave()).toBe(ways);
});

test("beneath another layer a modal cannot be closed and is hidden from screen readers", () => {
  // The role query skips elements inside an `aria-hidden` subtree, so the dialog is not found
  // although it is still mounted.
  expect(renderModal({}, false).tryToLeave()).toBe(0);
  expect(screen.queryByRole("dialog")).toBeNull();
});

const primary = { label: "Save" };

// While busy, the header loses its close button because it gets no `onClose`, but the cancel
// button stays in place, disabled. An own `footer` replaces the standard one, so "Cancel" and
// "Save" both go.
test.each([
  [{}, ["Close Rename"]],
  [{ primary }, ["Close Rename", "Cancel", "Save"]],
  [{ footerStart: <Text>Step 1</Text> }, ["Close Rename", "Close"]],
  [{ primary, cancelLabel: "Back" }, ["Close Rename", "Back", "Save"]],
  [{ primary, busy: true }, ["Cancel", "Save"]],
  [{ primary, headerless: true }, ["Cancel", "Save"]],
  [{ primary, footer: <Text>Own</Text> }, ["Close Rename"]],
])("buttons of case %#", (props, labels) => {
  renderModal(props);
  expect(buttons()).toEqual(labels);
});

test("an action of an unknown tone looks primary", () => {
  // The three modals stay mounted together, so the buttons are found in the order of the tones.
  for (const tone of [undefined, "danger", "success"])
    renderModal({ primary: { ...primary, tone } });
  const [plain, danger, unknown] = screen
    .getAllByTestId("modal-confirm")
    .map((button) => getComputedStyle(button).backgroundColor);
  expect(unknown).toBe(plain);
  expect(danger).not.toBe(plain);
});

test("the cancel button closes the modal, or calls onCancel instead", () => {
  const cancel = vi.fn();
  // `dismissible: false` takes `onClose` away from the button, which shows that `onCancel` works
  // independently of it.
  const { close } = renderModal({ primary, dismissible: false, onCancel: cancel });
  fireEvent.click(screen.getByTestId("modal-cancel"));
  expect([cancel.mock.calls.length, close.mock.calls.length]).toEqual([1, 0]);
});

test.each([
  ["longer", 300, "Terms"],
  ["shorter", 50, ""],
])(
  "text is a Tab stop only if it needs scrolling: %s than its container",
  async (_, height, stop) => {
    // Fake timers let the test run the delayed layout reports to their end before it looks at Tab
    // stops.
    vi.useFakeTimers();
    // The text is in a scroll view that is 100 high.
    layOut((element) => (getComputedStyle(element).overflowY === "auto" ? 100 : height));
    renderModal({ children: <Text>Terms</Text> });
    // The heights are reported in several steps.
    await act(() => vi.runAllTimersAsync());
    vi.useRealTimers();
    const close = screen.getByRole("button", { name: "Close Rename" });
    close.focus();
    // Shift+Tab on the first stop wraps to the last one. With 300 of text in 100 of room that is
    // the scroll view, whose text is "Terms". With 50 the close button is the sole stop and keeps
    // the focus, and it has no text.
    fireEvent.keyDown(close, { key: "Tab", shiftKey: true });
    expect(document.activeElement?.textContent).toBe(stop);
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  },
);

test("a modal is a named dialog that reports whether it is busy", () => {
  renderModal({ busy: false });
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
  // Without `onConfirm` the label alone gives no confirm button, and the remaining button reads
  // "Close" instead of "Cancel".
  render(<Dialog visible title="Sure?" onClose={() => {}} {...props} />);
  expect(buttons()).toEqual(labels);
});
