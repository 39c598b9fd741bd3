import { fireEvent, render, screen } from "@testing-library/react";
import { IconButton } from "@zanvo/zoda/ui/controls/uiKit";
import { View } from "react-native";
import { expect, test, vi } from "vitest";
import { mousePressesRef } from "./mousePresses";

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
