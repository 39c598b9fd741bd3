/*
 * Drives the hook without a rendered button, on a mocked native build and with a fake clock, so
 * that the test itself decides how much time lies between two presses.
 */
import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { AgentInputProps } from "./composerTypes";
import { useSendControl } from "./useSendControl";

vi.mock("@zanvo/zoda/platform/target", async (original) => ({
  ...(await original<object>()),
  isNativeBuild: true,
}));

test("the second tap of a double tap on Send does not stop the agent on the phone", async () => {
  vi.useFakeTimers();
  const [onSend, onAbort] = [vi.fn(), vi.fn()];
  const input: AgentInputProps = { value: "hello", onChangeText: vi.fn(), onSend, onAbort };
  const { result, rerender } = renderHook(useSendControl, { initialProps: input });
  // Reads `result.current` anew for each press, so a press after the rerender uses the functions
  // of the latest render.
  const press = () => act(async () => result.current.press());
  await press();
  rerender({ ...input, value: "", showAbortButton: true });
  await press();
  expect([onSend, onAbort].map(({ mock }) => mock.calls.length)).toEqual([1, 0]);
  vi.advanceTimersByTime(500);
  await press();
  expect(onAbort).toHaveBeenCalledOnce();
});
