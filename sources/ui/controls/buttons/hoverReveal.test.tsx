/*
 * Checks when hover-revealed controls are visible, in a bare area, a navigation group and a list
 * card. A fake `matchMedia` stands in for the browser's hover query, and the tests drive it along
 * with pointer and focus events, then read the inline opacity. The fake is shared by the whole
 * module, so a test that disconnects the mouse must connect it again before it ends.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import type { ReactNode } from "react";
import { View } from "react-native";
import { expect, test, vi } from "vitest";
import { ListCard } from "../lists/listCard";
import { NavigationDisclosure } from "../lists/navigationRows";
import { HoverReveal, useHoverRevealState } from "./hoverReveal";
import { PriorityActions } from "./priorityActions";

/** A fake mouse that tests can connect and disconnect. */
const mouse = vi.hoisted(() => {
  const listeners = new Set<() => void>();
  // `plug` must mutate this same object, because the code under test holds a reference to it and
  // reads `matches` afresh.
  const query = {
    matches: true,
    addEventListener: (_: string, listener: () => void) => listeners.add(listener),
    removeEventListener: (_: string, listener: () => void) => listeners.delete(listener),
  };
  // Answers all other media queries. The spread copies `matches`, so it stays false whatever
  // `plug` does.
  const none = { ...query, matches: false };
  Object.assign(globalThis, {
    matchMedia: (text: string) => (text === "(hover: hover)" ? query : none),
  });
  return {
    plug(isThere: boolean) {
      // Set before the listeners run, since they cause the new value to be read.
      query.matches = isThere;
      for (const listener of listeners) listener();
    },
  };
});

function Area({ children }: { readonly children?: ReactNode }) {
  const { revealed, bind } = useHoverRevealState();
  return (
    <View {...bind} testID="area">
      <HoverReveal revealed={revealed} testID="hidden">
        <button type="button" aria-label="More" />
        {children}
      </HoverReveal>
    </View>
  );
}

/**
 * Hidden content stays mounted, so finding the element proves nothing; the opacity tells the two
 * states apart.
 */
const isShown = (id: string) => screen.getByTestId(id).style.opacity === "1";

test("hover-revealed content shows on hover, on focus, and always on devices without hover", () => {
  render(<Area />);
  const area = screen.getByTestId("area");
  expect(isShown("hidden")).toBe(false);
  fireEvent.pointerEnter(area);
  expect(isShown("hidden")).toBe(true);
  fireEvent.pointerLeave(area);
  expect(isShown("hidden")).toBe(false);
  fireEvent.focus(screen.getByRole("button"));
  expect(isShown("hidden")).toBe(true);
  fireEvent.blur(screen.getByRole("button"));
  expect(isShown("hidden")).toBe(false);
  // `plug` calls the store's listeners directly, so `act` is needed to flush the resulting render
  // before the assertion.
  act(() => mouse.plug(false));
  expect(isShown("hidden")).toBe(true);
  act(() => mouse.plug(true));
});

// The disabled button keeps the key "read", so React updates the focused element in place. That
// covers an element still in the document, while null covers one taken out of it.
test.each([
  ["removed", null],
  ["disabled", <button key="read" type="button" aria-label="Mark read" disabled />],
])("content hides again after its focused control was %s", (_, afterwards) => {
  const { rerender } = render(
    <Area>
      <button key="read" type="button" aria-label="Mark read" />
    </Area>,
  );
  // Moves real focus, unlike `fireEvent.focus`, so the button is the active element when it is
  // removed or disabled.
  act(() => screen.getByRole("button", { name: "Mark read" }).focus());
  expect(isShown("hidden")).toBe(true);
  rerender(<Area>{afterwards}</Area>);
  expect(isShown("hidden")).toBe(false);
});

test("a separate chevron is hover-revealed only while the group is open", () => {
  const toggle = vi.fn();
  const group = (open: boolean) => (
    <NavigationDisclosure
      label="Machines"
      chevron="reveal"
      open={open}
      onToggle={toggle}
      testID="group"
    />
  );
  const { rerender } = render(group(true));
  expect(isShown("group-chevron")).toBe(false);
  fireEvent.pointerEnter(screen.getByTestId("group-row"));
  expect(isShown("group-chevron")).toBe(true);
  fireEvent.click(screen.getByRole("button", { name: "Fold Machines" }));
  fireEvent.click(screen.getByRole("button", { name: "Machines" }));
  // One call came from the chevron and one from the row's label. `open` is a prop, so the group
  // stays open until the rerender below.
  expect(toggle).toHaveBeenCalledTimes(2);
  fireEvent.pointerLeave(screen.getByTestId("group-row"));
  rerender(group(false));
  expect(isShown("group-chevron")).toBe(true);
  expect(screen.getByRole("button", { name: "Unfold Machines" })).toBeTruthy();
});

test("the arrows appear on header hover inside a list card, and always show outside one", () => {
  const arrows = (
    <PriorityActions label="Build" index={1} count={3} onMoveUp={vi.fn()} onMoveDown={vi.fn()} />
  );
  const { rerender } = render(arrows);
  // Looks the button up on each call, because the rerender into a card may replace the element.
  const opacity = () =>
    screen.getByRole("button", { name: "Move Build up" }).parentElement?.style.opacity;
  expect(opacity()).toBe("1");
  rerender(<ListCard title="Build" trailing={arrows} testID="card" />);
  expect(opacity()).toBe("0");
  fireEvent.pointerEnter(screen.getByTestId("card").firstElementChild as Element);
  expect(opacity()).toBe("1");
});
