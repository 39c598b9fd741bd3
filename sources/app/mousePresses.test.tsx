/*
 * Clicks a real button inside a view that carries `mousePressesRef` and counts the presses that
 * reach it. The click's `detail`, the browser's count of clicks in quick succession, is what tells
 * a double click from two separate ones.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { requireAimedPresses } from "@zanvo/zoda/ui/controls/aimedPress";
import { IconButton } from "@zanvo/zoda/ui/controls/uiKit";
import { View } from "react-native";
import { expect, onTestFinished, test, vi } from "vitest";
import { mousePressesRef } from "./mousePresses";

requireAimedPresses();

test.each([
  { input: "a double click", counts: [1, 2], presses: 1 },
  { input: "two separate clicks", counts: [1, 1], presses: 2 },
  { input: "a double click on a disclosure", counts: [1, 2], expanded: false, presses: 2 },
])("$input presses $presses time(s)", ({ counts, expanded, presses }) => {
  const onPress = vi.fn();
  render(
    <View ref={mousePressesRef}>
      <IconButton icon="x" accessibilityLabel="Press" expanded={expanded} onPress={onPress} />
    </View>,
  );
  for (const detail of counts) fireEvent.click(screen.getByRole("button"), { detail });
  expect(onPress).toHaveBeenCalledTimes(presses);
});

test("clicks in quick succession press a button once it takes presses", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const onPress = vi.fn();
  render(
    <View ref={mousePressesRef}>
      <IconButton icon="x" accessibilityLabel="Remove" aimedAt="it" onPress={onPress} />
    </View>,
  );
  // The clicks come 300 ms apart. The first two meet a button that still waits, so the third
  // counts although its `detail` is 3. That press makes the last two repeats, which are dropped.
  const presses = [1, 2, 3, 3, 3].map((detail) => {
    fireEvent.click(screen.getByRole("button"), { detail });
    vi.advanceTimersByTime(300);
    return onPress.mock.calls.length;
  });
  expect(presses).toEqual([0, 0, 1, 1, 1]);
});
