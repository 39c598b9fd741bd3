/*
 * Checks the error block in a phone layout, with a short and an overlong message side by side.
 */
import { render, screen } from "@testing-library/react";
import { faultsOnPhones } from "@zanvo/zoda/testing/phoneLayout/phoneWindow";
import { View } from "react-native";
import { expect, test } from "vitest";
import { AgentToolError } from "./toolFrame";

test("an error message scrolls, and is a Tab stop, only if it is too long for its box", async () => {
  render(
    <View>
      <AgentToolError message="No such file" />
      <AgentToolError message={"  at next (queue.js)\n".repeat(20)} />
    </View>,
  );
  expect(await faultsOnPhones()).toEqual([]);
  // `getByRole` throws on more than one match, so this also proves that the short message is no
  // group.
  const scroller = screen.getByRole("group", { name: "Error message" });
  expect(scroller.textContent).toContain("queue.js");
  expect(scroller.tabIndex).toBe(0);
  // The `maxHeight` of `styles.error` in `toolFrame.tsx`.
  expect(scroller.parentElement?.offsetHeight).toBe(115);
});
