/*
 * Tests the message composer through its rendered controls, and its text mirror as a bare hook.
 * Most tests render the composer with mock callbacks, type or press as a user would, and then
 * check which callback ran and what is shown. The one send button changes its meaning between
 * dictating, sending and stopping, so many checks are about which action a press reaches at a
 * given moment. Tests about timing switch to fake timers.
 */
import { act, fireEvent, renderHook, screen, within } from "@testing-library/react";
import { press } from "@zanvo/zoda/testing/press";
import { requireAimedPresses } from "@zanvo/zoda/ui/controls/aimedPress";
import { afterEach, expect, test, vi } from "vitest";
import { messageInput, pressKey, renderComposer, typeMessage } from "./testing/composerScreen";
import { useTextMirror } from "./useTextMirror";

requireAimedPresses();

const canPress = () => !screen.getByTestId("composer-send").matches(":disabled");

// Restores real timers even after a failed test, so that a frozen clock cannot stall the tests
// that follow.
afterEach(() => void vi.useRealTimers());

test("the button dictates without text and sends with it; Enter never sends", async () => {
  const [onSend, onMicPress] = [vi.fn(), vi.fn()];
  const update = renderComposer({ onSend, onMicPress });
  await press("Send message");
  await typeMessage("hello");
  update({ isMicActive: true });
  await press("Send message");
  // One press came without text and one with text while the microphone was active, so an active
  // microphone takes precedence over sending.
  expect(onMicPress).toHaveBeenCalledTimes(2);
  update({});
  expect(await pressKey("Enter")).toBe(false);
  expect(onSend).not.toHaveBeenCalled();
  await press("Send message");
  expect(onSend).toHaveBeenCalledOnce();
});

test("the reason for blocked sending is the placeholder, and shows under typed text", async () => {
  renderComposer({ blockSend: true, sendBlockedReason: " Offline " });
  // The given reason has spaces around it; both places must show it trimmed.
  expect(messageInput().placeholder).toBe("Offline");
  expect(screen.queryByTestId("composer-send-blocked-reason")).toBeNull();
  await typeMessage("hello");
  expect(screen.getByTestId("composer-send-blocked-reason").textContent).toBe("Offline");
  expect(canPress()).toBe(false);
});

test("the second tap of a double tap on Send does not stop the agent", async () => {
  vi.useFakeTimers();
  const [onSend, onAbort] = [vi.fn(), vi.fn()];
  const update = renderComposer({ value: "hello", onSend, onAbort });
  await press("Send message");
  await typeMessage("");
  update({ showAbortButton: true });
  // Clicks directly, with no time passing on the fake clock since the first tap. The button
  // already reads "Stop generating", but this click must be ignored.
  await act(async () => screen.getByRole("button", { name: "Stop generating" }).click());
  expect([onSend, onAbort].map(({ mock }) => mock.calls.length)).toEqual([1, 0]);
  await press("Stop generating");
  expect(onAbort).toHaveBeenCalledOnce();

  // Sending never waits, also right after the button has changed its meaning.
  await typeMessage("More");
  // Another immediate click, now just after the button turned from stopping back to sending. The
  // guard protects only the stop action, so the message goes out.
  await act(async () => screen.getByRole("button", { name: "Send message" }).click());
  expect(onSend).toHaveBeenCalledTimes(2);
});

test("a stop blocks another for at least 300 ms, unless it fails", async () => {
  vi.useFakeTimers();
  // Resolves at once, so what keeps the button disabled afterwards is the minimum time and not a
  // pending stop.
  const onAbort = vi.fn(async () => {});
  renderComposer({ showAbortButton: true, onAbort });
  // Escape alone does not stop the agent; it takes Ctrl or the Meta key with it.
  expect(await pressKey("Escape")).toBe(false);
  await press("Stop generating");
  expect(canPress()).toBe(false);
  // Tests the limit from both sides: at 299 ms a stop is still refused, and one more millisecond
  // allows it.
  await act(() => vi.advanceTimersByTimeAsync(299));
  expect(await pressKey("Escape", { ctrlKey: true })).toBe(false);
  await act(() => vi.advanceTimersByTimeAsync(1));

  onAbort.mockRejectedValue(new Error("Refused"));
  expect(await pressKey("Escape", { metaKey: true })).toBe(true);
  // The button press and the Meta+Escape count. Plain Escape and the Ctrl+Escape at 299 ms never
  // reached the callback.
  expect(onAbort).toHaveBeenCalledTimes(2);
  // No time has passed since the rejected stop, so a failure must lift the block immediately.
  expect(canPress()).toBe(true);
});

test("a line break moves the button under the input until the text is emptied", async () => {
  renderComposer();
  const input = messageInput();
  const stacked: boolean[] = [];
  for (const text of ["a", "a\nb", "ab", ""]) {
    await typeMessage(text);
    // True when the button is outside the input's row, that is, below the input.
    stacked.push(!screen.getByTestId("composer-send").closest("#agent-composer-input-row"));
  }
  // "ab" has no line break but stays stacked, so the layout does not jump back while text is being
  // edited. Only the empty text resets it.
  expect(stacked).toEqual([false, true, true, false]);
  // The input must be the same element after both moves, because a remounted one would lose its
  // focus and caret.
  expect(messageInput()).toBe(input);
});

test("the compact layout shows its controls in use, and expands long text", async () => {
  renderComposer({ layout: "compact" });
  expect(screen.queryByTestId("compact-composer-controls")).toBeNull();
  // 160 characters are the most that do not offer expanding; 161 do.
  await typeMessage("x".repeat(160));
  screen.getByTestId("compact-composer-controls");
  expect(screen.queryByLabelText("Expand input")).toBeNull();
  await typeMessage("x".repeat(161));
  await press("Expand input");
  await typeMessage("");
  // Emptying the text does not collapse an expanded input.
  screen.getByLabelText("Collapse input");
  expect(document.activeElement).toBe(messageInput());
});

test("a late echo leaves the caret alone; the host's own value moves it to the end", () => {
  const { result, rerender } = renderHook((value) => useTextMirror(value, () => {}), {
    initialProps: "",
  });
  // For "he" this caret is not at the end, so a wrong move to the end would show.
  const caret = { start: 1, end: 1 };
  for (const text of ["h", "he"]) {
    act(() => {
      result.current.onChangeText(text);
      result.current.onStateChange({ text, selection: caret });
    });
  }
  const typed = result.current.state;
  // The host repeats both typed values late, the first when "he" is already in the input. Neither
  // may undo the typing.
  rerender("h");
  rerender("he");
  act(() => result.current.onStateChange({ text: "he", selection: { ...caret } }));
  // Compares identity: even an equal selection in a new object must not produce a new state.
  expect(result.current.state).toBe(typed);
  rerender("h");
  rerender("restored");
  // "restored" was never typed, so it counts as the host's own value, and the caret goes to 8, its
  // length.
  expect(result.current.state).toEqual({ text: "restored", selection: { start: 8, end: 8 } });
});

test("a restored draft is continued at its end", () => {
  renderComposer({ value: "draft" });
  expect(messageInput().selectionStart).toBe("draft".length);
});

test("an image opens in a preview that zooms in steps; other files open in the host", async () => {
  const [onAttachmentPress, onRemoveAttachment] = [vi.fn(), vi.fn()];
  const drawing = { filename: "plan.svg", url: "file:plan", contentType: "image/svg+xml" };
  // The upper-case type checks that images are recognised regardless of case. The SVG above goes
  // to the host although its type also begins with "image/".
  const photo = { filename: "photo.png", url: "file:photo", contentType: "IMAGE/PNG" };
  renderComposer({ attachments: [photo, drawing], onAttachmentPress, onRemoveAttachment });
  await press("Open plan.svg", "link");
  await press("Remove plan.svg");
  // Both callbacks receive 1, the drawing's position in the list, and opening passes the
  // attachment as well.
  expect([onAttachmentPress.mock.calls, onRemoveAttachment.mock.calls]).toEqual([
    [[drawing, 1]],
    [[1]],
  ]);

  await press("Preview photo.png");
  for (let count = 0; count < 3; count += 1) await press("Zoom out");
  screen.getByText("50%");
  fireEvent.keyDown(document.body, { key: "Escape" });
  await press("Preview photo.png");
  // Opened again, the preview is back at 100%, so the zoom does not outlive it.
  within(screen.getByRole("dialog")).getByText("100%");
});

test("only a retryable failure can be retried, and a run chip reports its presses", async () => {
  const [onRetryAttachmentFailure, onUpdatesPress] = [vi.fn(), vi.fn()];
  renderComposer({
    attachmentFailures: ["a", "b"].map((id) => ({
      id,
      filename: id,
      message: "Failed",
      retryable: id === "b",
    })),
    onRetryAttachmentFailure,
    activeFlags: [{ key: "run", label: "/loop", updatesCount: 1, onUpdatesPress }],
  });
  await press(/^Retry/);
  await press("Show 1 run update");
  screen.getByText("Starting run…");
  // Both failures are shown, but only "b" is retryable, and the callback gets its id.
  expect(onRetryAttachmentFailure).toHaveBeenCalledWith("b");
  expect(onUpdatesPress).toHaveBeenCalledOnce();
});

test("the loop flag takes the input into its chip", () => {
  renderComposer({
    selectedFlags: [{ key: "zanvo:/loop", label: "/loop", owner: "zanvo" }],
    loopEditor: { count: "0", onCountChange: () => {}, error: "Too few" },
  });
  // The element id is the flag's key with ":" and "/" each turned into "-", so "zanvo:/loop" ends
  // in "zanvo--loop".
  expect(messageInput().closest("#agent-selected-flag-zanvo--loop")).not.toBeNull();
  expect(screen.getByRole("alert").textContent).toBe("Too few");
});
