/*
 * Answers a request as if by keyboard and follows the fake clock to see when the composer gets the
 * focus. The composer is a bare handle whose focus is a spy, handed to the hook through its
 * context.
 */
import { act, render, screen } from "@testing-library/react";
import type { MultiTextInputHandle } from "@zanvo/zoda/agentChat/composer/composerIndex";
import { createRef, type ReactElement } from "react";
import { View } from "react-native";
import { expect, onTestFinished, test, vi } from "vitest";
import { ComposerInputContext } from "../composer/composerInput";
import { useFocusAfterAnswer } from "./useFocusAfterAnswer";

/**
 * The answer has already succeeded, so only the hook's pause can hold the focus back.
 */
function Request(): ReactElement {
  const [request, passFocus] = useFocusAfterAnswer();
  return (
    <View ref={request}>
      <button type="button" aria-label="Allow" onClick={() => void passFocus(Promise.resolve())} />
    </View>
  );
}

test("the composer does not get the second press of a double Enter on an answer", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const composer = createRef<MultiTextInputHandle>();
  const focus = vi.fn();
  composer.current = { focus } as Partial<MultiTextInputHandle> as MultiTextInputHandle;
  render(
    <ComposerInputContext value={composer}>
      <Request />
    </ComposerInputContext>,
  );
  const allow = screen.getByRole("button");
  allow.focus();
  // jsdom finds nothing for ":focus-visible".
  const find = vi.spyOn(document, "querySelector").mockReturnValue(allow);
  onTestFinished(() => find.mockRestore());
  // A scripted click leaves the focus on the button, inside the request's view, from where the
  // hook may pass it on.
  await act(async () => allow.click());
  await act(() => vi.advanceTimersByTimeAsync(400));
  expect(focus).not.toHaveBeenCalled();
  // 400 + 100 reaches the pause of 500 ms.
  await act(() => vi.advanceTimersByTimeAsync(100));
  expect(focus).toHaveBeenCalledOnce();
});
