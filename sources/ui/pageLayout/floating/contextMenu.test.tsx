/*
 * Checks how the context menu moves between levels, which side of its point it opens on, where the
 * focus goes, and what happens when entries change while it is open. The helpers read and press
 * rows by their accessible names.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { resizeWindow } from "../testing/layoutWidth";
import { ContextMenu, type ContextMenuEntry, type ContextMenuProps } from "./contextMenu";

/**
 * The Back row is a menu item as well, so inside a submenu the parent's label comes first.
 */
const labels = () => screen.getAllByRole("menuitem").map((item) => item.getAttribute("aria-label"));
const press = (name: string) => fireEvent.click(screen.getByRole("menuitem", { name }));

test("the menu walks into submenus, closes before it runs an entry, and reopens at the top", () => {
  const calls: string[] = [];
  const leaf = { id: "leaf", label: "Leaf", onPress: () => calls.push("leaf") };
  const entries: ContextMenuEntry[] = [
    "divider",
    {
      id: "a",
      label: "A",
      // Must not appear among the calls, because the entry has a submenu.
      onPress: () => calls.push("a"),
      submenu: [{ id: "b", label: "B", submenu: [leaf] }],
    },
  ];
  const menu = (at: ContextMenuProps["at"]) => (
    <ContextMenu at={at} entries={entries} onClose={() => calls.push("close")} />
  );
  const { rerender } = render(menu({ x: 0, y: 0 }));
  press("A");
  press("B");
  expect(labels()).toEqual(["B", "Leaf"]);
  press("Leaf");
  expect(calls).toEqual(["close", "leaf"]);
  // B is now the Back row, so this goes up one level, to the submenu whose own Back row reads A.
  press("B");
  expect(labels()).toEqual(["A", "B"]);
  // Without a point the open menu unmounts and loses its path, which is why the next one starts at
  // the top.
  rerender(menu(null));
  rerender(menu({ x: 0, y: 0 }));
  expect(labels()).toEqual(["A"]);
});

// At 780 only 20 are left below the point, so the menu is held by its bottom edge instead, at 800
// − 780 = 20.
test.each([
  [100, { top: "100px", bottom: "" }],
  [780, { top: "", bottom: "20px" }],
])("a menu opened at %i of 800 is placed at %o", (y, place) => {
  resizeWindow(1000, 800);
  render(<ContextMenu at={{ x: 10, y }} entries={[{ id: "a", label: "A" }]} onClose={vi.fn()} />);
  const { top, bottom } = screen.getByRole("menu").parentElement?.style ?? {};
  expect({ top, bottom }).toEqual(place);
});

const folder = (id: string): ContextMenuEntry => ({
  id,
  label: id,
  submenu: [{ id: "inner", label: `In ${id}` }],
});
const openMenu = (...entries: ContextMenuEntry[]) => (
  <ContextMenu at={{ x: 0, y: 0 }} entries={entries} onClose={vi.fn()} />
);

test("the arrow keys work as soon as the menu or a submenu opens", () => {
  // Sends the key to whatever has the focus, as a browser does. If the menu had not taken the
  // focus, the key would go to the body and miss it.
  const focusAfter = (key: string) => {
    fireEvent.keyDown(document.activeElement ?? document.body, { key });
    return document.activeElement?.getAttribute("aria-label");
  };
  render(openMenu(folder("A"), folder("B")));
  expect(focusAfter("ArrowDown")).toBe("A");
  press("A");
  expect(focusAfter("ArrowUp")).toBe("In A");
});

test("a submenu still opens after the one that was open has been removed", () => {
  const { rerender } = render(openMenu(folder("A"), folder("B")));
  press("A");
  // The stored path still names A, which no longer exists. Pressing B must not build on that id.
  rerender(openMenu(folder("B")));
  press("B");
  expect(labels()).toEqual(["B", "In B"]);
});
