/*
 * Exercises autocomplete at three levels: the rendered composer driven by typing and keys, the
 * suggestion hook driven by changing queries, and the plain functions for applying text, row
 * counts and popup placement. Most composer and hook cases share one small file source that
 * answers with a promise, so pending work is flushed inside `act` before the result is read.
 * Deferred promises let an early query settle after a later one, which is how late answers and
 * failures are provoked. The last test covers the portal and its host on their own.
 */
import { act, fireEvent, render, renderHook, screen } from "@testing-library/react";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { press } from "@zanvo/zoda/testing/press";
import { createRef } from "react";
import { Text, type View } from "react-native";
import { expect, test, vi } from "vitest";
import { findActiveWord } from "../../shared/findActiveWord";
import {
  always,
  measureViews,
  messageInput,
  pressKey,
  renderComposer,
  typeMessage,
} from "../testing/composerScreen";
import {
  agentInputAutocompleteRowCount,
  agentInputSuggestionTestId,
} from "./agentInputAutocomplete";
import { NativeAutocompleteHost, NativeAutocompletePortal } from "./nativeAutocomplete";
import { placePopup } from "./popupPlacement";
import {
  type AgentInputSuggestion,
  applySuggestion,
  type SuggestionSource,
  useActiveSuggestions,
} from "./suggestions";

/**
 * The text doubles as the key, so texts within one list have to differ.
 */
const entry = (text: string): AgentInputSuggestion => ({
  key: text,
  text,
  component: () => <Text>{text}</Text>,
});
const files: SuggestionSource = async (word) =>
  ["@ant", "@ape", "@bee"].filter((text) => text.startsWith(word)).map(entry);
/**
 * `queryByTestId` gives null for a missing element, where `getByTestId` would throw.
 */
const isOpen = () => screen.queryByTestId("native-autocomplete-popup") !== null;

test("the keys move through the suggestions and apply one; a press does too", async () => {
  renderComposer({ autocompleteSuggestions: files });
  await typeMessage("see @");
  // ArrowUp from the first entry wraps around to the last, hence 3 of 3.
  await pressKey("ArrowUp");
  screen.getByText("@bee, suggestion 3 of 3");
  // Shift+Tab has to stay free for moving the focus backwards, so the list does not take it.
  expect(await pressKey("Tab", { shiftKey: true })).toBe(false);
  // Enter during a composition confirms the input method's text and must not apply a suggestion.
  // Browsers may report such a key by `isComposing` or by key code 229, so both are checked.
  expect(await pressKey("Enter", { isComposing: true })).toBe(false);
  expect(await pressKey("Enter", { keyCode: 229 })).toBe(false);
  expect(await pressKey("Enter")).toBe(true);
  expect([messageInput().value, isOpen()]).toEqual(["see @bee ", false]);

  await typeMessage("@a");
  await press("@ape");
  expect(messageInput().value).toBe("@ape ");
});

test("a suggestion inside the text leaves the caret behind it; a selected range gets none", async () => {
  renderComposer({ autocompleteSuggestions: files });
  const target = { value: "@b and more", selectionStart: 2, selectionEnd: 2 };
  await act(async () => void fireEvent.change(messageInput(), { target }));
  await pressKey("Enter");
  expect([messageInput().value, messageInput().selectionEnd]).toEqual(["@bee and more", 4]);
  expect(findActiveWord("@b and", { start: 2, end: 6 }, ["@"])).toBeUndefined();
});

test("Escape dismisses the list before it stops the agent, until the text changes", async () => {
  const onAbort = vi.fn();
  const update = renderComposer({ autocompleteSuggestions: files, showAbortButton: true, onAbort });
  await typeMessage("@");
  // Ctrl+Escape is also the abort shortcut, so this shows that the open list takes the key before
  // the abort is considered.
  await pressKey("Escape", { ctrlKey: true });
  // Rendering with other props leaves text and caret alone, so the dismissal has to hold; only the
  // typing below brings the list back.
  await act(async () => update({ placeholder: "Rendered again" }));
  expect([isOpen(), onAbort.mock.calls.length]).toEqual([false, 0]);
  await typeMessage("@a");
  expect(isOpen()).toBe(true);
});

test("a source that throws at once shows nothing and leaves the composer working", async () => {
  // This source throws during the call itself instead of returning a rejected promise, a path that
  // a handler on the promise alone would miss.
  renderComposer({
    autocompleteSuggestions: () => {
      throw new Error("No index");
    },
  });
  await typeMessage("@a");
  expect([messageInput().value, isOpen()]).toEqual(["@a", false]);
});

test("a response to an earlier query is dropped, and the highlight is clamped", async () => {
  const slow = deferred<AgentInputSuggestion[]>();
  const source: SuggestionSource = (word) => (word === "@x" ? slow.promise : files(word));
  const { result, rerender } = renderHook((query) => useActiveSuggestions(query, source), {
    initialProps: "@",
  });
  await act(async () => {});
  // Index 2 of the result moves up, which wraps the highlight to the last of three entries, index
  // 2.
  act(() => result.current[2]());
  rerender("@x");
  expect(result.current[0]).toEqual([]);
  rerender("@a");
  await act(async () => slow.resolve([entry("@xylophone")]));
  expect([result.current[0].length, result.current[1]]).toEqual([2, 1]);
});

test("the failure of an earlier query leaves the current suggestions", async () => {
  const slow = deferred<AgentInputSuggestion[]>();
  const source: SuggestionSource = (word) => (word === "@x" ? slow.promise : files(word));
  const { result, rerender } = renderHook((query) => useActiveSuggestions(query, source), {
    initialProps: "@x",
  });
  await act(async () => rerender("@a"));
  await act(async () => slow.reject(new Error("Offline")));
  expect(result.current[0]).toHaveLength(2);
});

test("the highlight can follow its entry and stop at the ends of the list", async () => {
  // Makes one entry per letter, so the query itself spells out the list.
  const source: SuggestionSource = async (letters) => [...letters].map(entry);
  const { result, rerender } = renderHook(
    (query) => useActiveSuggestions(query, source, { clampSelection: false, wrapAround: false }),
    { initialProps: "ab" },
  );
  await act(async () => {});
  const moveDown = () => act(() => result.current[3]());
  moveDown();
  moveDown();
  // The second move finds no further entry in a list of two, so the highlight stays at 1 rather
  // than wrapping to 0.
  expect(result.current[1]).toBe(1);
  await act(async () => rerender("xyb"));
  // "b" was highlighted at index 1 and is at index 2 in the new list; the highlight went with it.
  expect(result.current[1]).toBe(2);
});

test("grouped suggestions show their heading and the key legend", async () => {
  // Only the first of the two entries carries the heading, which is enough to group the list and
  // show the legend.
  const heading = { title: "Commands", count: 2 };
  renderComposer({
    autocompleteSuggestions: async () => [{ ...entry("/loop"), heading }, entry("/review")],
  });
  await typeMessage("/");
  screen.getByText("Commands");
  screen.getByTestId("agent-input-autocomplete-legend");
  await pressKey("ArrowDown");
  await pressKey("Tab");
  expect(messageInput().value).toBe("/review ");
});

// The bar marks the caret before and after. A space is added unless one already follows, also in
// front of a line break. In "a@b" the prefix is in the middle of a word, so nothing is replaced
// and X goes in at the caret.
test.each([
  ["a @b| d", "a X| d"],
  ["a @b|kept d", "a X |kept d"],
  ["a @b|\nd", "a X |\nd"],
  ["a@b| c", "a@bX | c"],
])("a suggestion applied at %j gives %j", (before, after) => {
  const caret = before.indexOf("|");
  expect(applySuggestion(before.replace("|", ""), { start: caret, end: caret }, "X")).toEqual({
    text: after.replace("|", ""),
    cursorPosition: after.indexOf("|"),
  });
});

test("any key gives an id, and headings count toward the list's height", () => {
  // The key holds half a surrogate pair followed by a whole emoji: the half turns into the
  // replacement character and the emoji is kept.
  expect(agentInputSuggestionTestId("a/ \uD83D😀")).toMatch(/option-a%2F%20%EF%BF%BD%F0%9F%98%80$/);
  expect(agentInputAutocompleteRowCount(2, 48, [undefined, { title: "More" }], [64])).toBe(3);
});

// The results are relative to the host. The anchor's top, 700 - 20 = 680, leaves a gap of 8 below
// a popup ending at 622 + 50 = 672. With the keyboard at 500 the limit is 480, and the popup ends
// at 232 + 240 = 472. An anchor wider than the host is cut to the host's width; too little room or
// a keyboard position that is not a number gives no popup.
test.each([
  [{}, { x: 8, y: 622, width: 384, height: 50 }],
  [
    { rows: 5, keyboardTop: 500 },
    { x: 8, y: 232, width: 384, height: 240 },
  ],
  [
    { anchor: { x: -50, y: 700, width: 600, height: 40 } },
    { x: 0, y: 622, width: 400, height: 50 },
  ],
  [{ topInset: 690 }, null],
  [{ keyboardTop: Number.NaN }, null],
])("the popup's place with %j", (overrides, rect) => {
  const host = { x: 0, y: 20, width: 400, height: 780 };
  const anchor = { x: 0, y: 700, width: 400, height: 40 };
  const constraints = { host, anchor, rows: 1, horizontalInset: 8, keyboardTop: null, topInset: 0 };
  expect(placePopup({ ...constraints, ...overrides })).toEqual(rect);
});

test("the latest portal wins, and no popup outlives its host's turn", async () => {
  measureViews();
  const anchorRef = createRef<View & Text>();
  const currency = new Map<string, () => boolean>();
  // `Map.set` returns the map, which is truthy, so each renderer records its `isCurrent` and then
  // renders its name.
  const [first, second] = ["first", "second"].map((name) => (
    <NativeAutocompletePortal key={name} anchorRef={anchorRef} rows={1} horizontalInset={0}>
      {(_height, isCurrent) => currency.set(name, isCurrent) && <Text>{name}</Text>}
    </NativeAutocompletePortal>
  ));
  const host = (portals: React.ReactNode[], active = true) => (
    <NativeAutocompleteHost ownerKey="a" active={active} isCurrentOwner={always} keyboardTop={null}>
      <Text ref={anchorRef} />
      {portals}
    </NativeAutocompleteHost>
  );
  const { rerender } = render(host([first, second]));
  await screen.findByText("second");
  await act(async () => rerender(host([second])));
  // "first" was never recorded: with both portals mounted, only the latest one's renderer ran.
  expect([isOpen(), currency.has("first"), currency.get("second")?.()]).toEqual([
    true,
    false,
    true,
  ]);
  await act(async () => rerender(host([second], false)));
  // The recorded check now answers false, so a press that arrives after the host turned inactive
  // can be told from a current one.
  expect([isOpen(), currency.get("second")?.()]).toEqual([false, false]);
  expect(() => render(first)).toThrow("requires NativeAutocompleteHost");
});
