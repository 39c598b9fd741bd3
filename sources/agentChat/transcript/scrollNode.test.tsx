/*
 * Feeds forced scroll numbers to a bare element and checks which changes `ScrollNode` blames on
 * the reader.
 */
import { expect, test } from "vitest";
import { ScrollNode } from "./scrollNode";

test.each([
  ["a slow scroll up", 999, 1000, "up"],
  ["a scroll up while the content grew", 900, 1200, "up"],
  ["shrunk content", 900, 900, "other"],
  ["another zoom, which rounds the place anew", 999.75, 1200, "other"],
])("%s is told from the list's own moves", (_, top, end, expected) => {
  const element = document.createElement("div");
  const node = new ScrollNode();
  node.attach(element);
  const place = (scrollTop: number, scrollHeight: number) => {
    Object.defineProperties(element, {
      scrollTop: { value: scrollTop, configurable: true },
      scrollHeight: { value: scrollHeight, configurable: true },
    });
  };
  place(1000, 1000);
  // The first reading leaves 1000 as the last top, so a later 999.75 is a rise of 0.25, short of
  // the 1 needed once the end has moved.
  node.readScroll();
  place(top, end);
  expect(node.readScroll()).toBe(expected);
});
