/*
 * Checks the drawer's logic without rendering anything: the reducer, the store around it, the
 * geometry and focus rules, and the parsing of links. Most cases are table rows fed to pure
 * functions. Reducer cases look at record identity as well as content, because the store decides
 * by identity whether to notify. The tests near the end use the module's shared store and return
 * path, whose values carry over from one test to the next within this file.
 */
import { expect, test, vi } from "vitest";
import {
  askFocusDecision,
  handleTapTarget,
  mobileDrawerGeometry,
  resolveSnap,
  visibleHeightFor,
} from "./drawerGeometry";
import { parseMobileDrawerLink } from "./drawerLinks";
import {
  closeMobileDrawerSheet,
  createMobileDrawerSheetStore,
  mobileDrawerReturnPath,
  mobileDrawerSheetStore,
  openMobileDrawerSheetFromLink,
  rememberMobileDrawerReturnPath,
} from "./drawerSheetStore";
import {
  type MobileDrawerAction,
  type MobileDrawerState,
  mobileDrawerReducer,
} from "./drawerState";

/**
 * The token starts at 2, not 0, so a transition that wrongly reset it would show up in the
 * comparison.
 */
const closed: MobileDrawerState = { height: "closed", tab: "home", askToken: 2 };
const peek: MobileDrawerState = { height: "peek", tab: "tools", askToken: 2 };
const full: MobileDrawerState = { ...peek, height: "full" };

// The third column lists just the fields that differ from the starting state. "Tools" with a
// capital is no known tab, so that row opens at peek on the home tab. Where `closed` is the
// expected change, the tab must fall back to home too.
test.each<[MobileDrawerState, MobileDrawerAction, Partial<MobileDrawerState>]>([
  [closed, { type: "open", options: { tab: "Tools" } }, { height: "peek" }],
  [
    closed,
    { type: "open", options: { tab: "pins", ask: true } },
    { height: "full", tab: "pins", askToken: 3 },
  ],
  [full, { type: "open", options: { tab: "tools" } }, {}],
  [peek, { type: "open", options: { ask: true } }, { askToken: 3 }],
  [closed, { type: "toggle" }, { height: "peek" }],
  [full, { type: "toggle" }, closed],
  [full, { type: "close" }, closed],
  [full, { type: "snap", to: "peek" }, peek],
  [peek, { type: "tab", tab: "tools" }, full],
])("%j with %j makes a new state", (state, action, changes) => {
  const next = mobileDrawerReducer(state, action);
  expect(next).toEqual({ ...state, ...changes });
  // Equal content is not enough: opening "tools" on a full drawer that already shows it changes no
  // field, yet must still give a new record so that listeners run.
  expect(next).not.toBe(state);
});

test.each<[MobileDrawerState, MobileDrawerAction]>([
  [peek, { type: "open" }],
  [closed, { type: "close" }],
  [peek, { type: "snap", to: "peek" }],
  [closed, { type: "tab", tab: "pins" }],
  [full, { type: "tab", tab: "tools" }],
])("%j with %j notifies nobody", (state, action) => {
  const store = createMobileDrawerSheetStore(state);
  const listener = vi.fn();
  store.subscribe(listener);
  store.dispatch(action);
  expect(listener).not.toHaveBeenCalled();
});

test("a listener that is removed during a notification still receives it", () => {
  const store = createMobileDrawerSheetStore();
  const second = vi.fn();
  // The callback names a constant declared on the next line. That works because it first runs at
  // the dispatch, after the constant is set.
  store.subscribe(() => removeSecond());
  const removeSecond = store.subscribe(second);
  store.dispatch({ type: "toggle" });
  // By the second toggle the listener is gone, so one call in total proves that it received the
  // first change and nothing later.
  store.dispatch({ type: "toggle" });
  expect(second).toHaveBeenCalledOnce();
});

// Row two leaves 500 - 24 - 56 = 420, whose half, 210, is raised to the minimum of 300. Row three
// counts the negative inset as 0, and its peek is capped at the full 200. Row four rounds 350.5 up
// to 351, and the last row's negative space becomes 0.
test.each([
  [800, 40, 60, 700, 350],
  [500, 24, 56, 420, 300],
  [300, -5, 100, 200, 200],
  [701, 0, 0, 701, 351],
  [100, 150, 0, 0, 0],
])(
  "window %i, inset %i, dock %i: full %i, peek %i",
  (windowHeight, topInset, dockHeight, fullHeight, peekHeight) => {
    expect(mobileDrawerGeometry({ windowHeight, topInset, dockHeight })).toEqual({
      fullHeight,
      peekHeight,
    });
  },
);

test.each([
  [400, 2.5, "closed"],
  [400, -1, "full"],
  [150, 0, "peek"],
  [500, 0, "peek"],
])("a drag released at %i with velocity %d settles at %s", (visibleHeight, velocityY, height) => {
  // These heights put the limits at 150 and 500. A release at 400 with velocity 2.5 projects to
  // 400 - 300 = 100 and closes; with -1 it projects to 520 and goes full. Exactly 150 or 500 stays
  // at peek.
  const geometry = { peekHeight: 300, fullHeight: 700 };
  expect(resolveSnap({ geometry, visibleHeight, velocityY })).toBe(height);
});

test.each([
  ["peek", 700],
  ["full", 300],
  ["closed", 0],
] as const)("a tap on the handle at %s leaves the drawer %i high", (height, visible) => {
  expect(visibleHeightFor(handleTapTarget(height), { peekHeight: 300, fullHeight: 700 })).toBe(
    visible,
  );
});

test("an Ask request focuses the field once the drawer is open, and only once", () => {
  const waiting = askFocusDecision({ isOpen: false, askToken: 3, handledToken: 2 });
  // Spreading the previous decision hands its handledToken on, as a caller must between calls.
  // While the drawer was closed it stayed at 2, so request 3 is still due here.
  const opened = askFocusDecision({ ...waiting, isOpen: true, askToken: 3 });
  const again = askFocusDecision({ ...opened, isOpen: true, askToken: 3 });
  expect([waiting.focus, opened.focus, again.focus]).toEqual([false, true, false]);
});

// The accepted links cover outer spaces, letter case, a missing "//", an empty host and a
// fragment. The rejected ones each break one rule, such as an extra path segment, a port, a user
// name or a foreign scheme.
test.each([
  [" zanvo://DRAWER/ ", { tab: null, ask: false }],
  ["zanvocode:drawer?tab=settings&ask=yes", { tab: null, ask: false }],
  ["zanvocode:///drawer/?tab=Pins&ask=TRUE#x", { tab: "pins", ask: true }],
  ["zanvocode://drawer/drawer", null],
  ["zanvocode://drawer:8080", null],
  ["zanvocode://user@drawer", null],
  ["https://drawer", null],
  ["drawer", null],
  [7, null],
])("the link %j parses as %j", (link, options) => {
  expect(parseMobileDrawerLink(link)).toEqual(options);
});

test("only a drawer link opens the drawer", () => {
  closeMobileDrawerSheet();
  expect(openMobileDrawerSheetFromLink("zanvocode://drawer/tools")).toBe(false);
  expect(mobileDrawerSheetStore.getState().height).toBe("closed");
  expect(openMobileDrawerSheetFromLink("zanvocode://drawer?tab=activity&ask=1")).toBe(true);
  // The token is 1 because no earlier test in this file sends an Ask request to the shared store.
  // Closing it above does not reset the count, so a new test that does so earlier would change
  // this number.
  expect(mobileDrawerSheetStore.getState()).toEqual({
    height: "full",
    tab: "activity",
    askToken: 1,
  });
});

test("anything but a path clears the return path", () => {
  rememberMobileDrawerReturnPath("/projects/abc");
  expect(mobileDrawerReturnPath()).toBe("/projects/abc");
  rememberMobileDrawerReturnPath("projects");
  expect(mobileDrawerReturnPath()).toBeNull();
});
