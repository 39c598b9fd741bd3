/*
 * Renders the session mark, the row indicators, the project glyph and the runtime seal, and checks
 * what reaches the screen or a screen reader: labels, text, the ring's fill and stroke, and
 * whether the arc is there. Input arrives as props, through context providers, or through shared
 * state such as read markers, the host's store, the theme and the reduced-motion setting. Changes
 * to shared state after mounting are wrapped in act, so that the components have updated before
 * the next assertion.
 */
import { act, render, screen } from "@testing-library/react";
import { clearDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { setMemoryReducedMotion } from "@zanvo/zoda/platform/accessibility/index.memory";
import {
  RowIndicatorContext,
  type RowIndicatorValue,
} from "@zanvo/zoda/ui/controls/lists/rowIndicators";
import { ListRow } from "@zanvo/zoda/ui/controls/uiKit";
import { setActiveZodaTheme } from "@zanvo/zoda/ui/theme/zodaTheme";
import { Animated } from "react-native";
import { afterEach, expect, test, vi } from "vitest";
import { ProjectFolderGlyph } from "./projectGlyph";
import { markSessionRead, SessionUnreadContext } from "./readMarkers";
import { ROW_INDICATOR_MARKS } from "./rowIndicatorMarks";
import {
  SessionIdentityGlyph,
  SessionIdentityIcon,
  SessionRuntimeSealProvider,
  useSessionRuntimeSeal,
} from "./sessionIdentityGlyphs";
import { SessionMark, type SessionMarkProps } from "./sessionMark";

// A host or a mocked Animated.loop left behind would reach the next test. Read markers, theme and
// reduced motion are not reset by this hook.
afterEach(() => {
  clearDefaultZanvoZodaHost();
  vi.restoreAllMocks();
});

/**
 * Takes the first circle, which is the ring even in a running mark, because the arc is rendered
 * after it. The query throws if several marks are on screen.
 */
const ring = () => screen.getByTestId("session-mark").querySelector("circle");

// The last value tells whether the ring is filled. Running beats unread and leaves the ring
// hollow.
test.each<[SessionMarkProps, string, boolean]>([
  [{ session: {} }, "Read", false],
  [{ session: {}, unread: true }, "Unread", true],
  [{ session: { attention: "awaiting" } }, "Needs your attention", true],
  [{ session: { thinking: true }, unread: true }, "Running", false],
  [{ session: {}, running: true }, "Running", false],
])("a mark of %j is labelled %s", async (props, label, filled) => {
  render(<SessionMark {...props} />);
  // Waiting for the label leaves room for the promise with which a running arc asks for the motion
  // setting.
  await screen.findByRole("img", { name: label });
  expect(ring()?.getAttribute("fill") !== "none").toBe(filled);
  expect(screen.queryByTestId("session-mark-arc") !== null).toBe(label === "Running");
});

test("a mark follows the read markers and the store's colours", () => {
  const { store } = setTestHost();
  // Marker 1 is older than updatedAt 2, so the session starts out unread.
  markSessionRead("l", 1);
  render(<SessionMark session={{ id: "l", updatedAt: 2 }} />);
  screen.getByTestId("session-unread-l");
  act(() => markSessionRead("l", 2));
  screen.getByRole("img", { name: "Read" });

  const ownColor = ring()?.getAttribute("stroke");
  // Both keys hash to the same colour. Since a was created first, l has to move to another one.
  act(() =>
    store.getSnapshot().applySessions([
      { id: "a", createdAt: 1 },
      { id: "l", createdAt: 2 },
    ]),
  );
  expect(ring()?.getAttribute("stroke")).not.toBe(ownColor);
});

test("a screen can force a session to be unread, unless the mark is told otherwise", () => {
  render(
    <SessionUnreadContext value={() => true}>
      <SessionMark session={{ id: "x" }} />
      <SessionMark session={{ id: "y" }} unread={false} />
    </SessionUnreadContext>,
  );
  // The explicit false beats a context that calls each session unread.
  expect(screen.getAllByRole("img").map((mark) => mark.getAttribute("aria-label"))).toEqual([
    "Unread",
    "Read",
  ]);
});

test("the arc turns only while reduced motion is known to be off", async () => {
  const loop = { start: vi.fn(), stop: vi.fn(), reset: vi.fn() };
  vi.spyOn(Animated, "loop").mockReturnValue(loop);
  render(<SessionMark session={{}} running />);
  // The setting's promise is still pending here, and until it settles motion counts as reduced.
  expect(loop.start).not.toHaveBeenCalled();
  // An empty async act lets that promise and its state update finish.
  await act(async () => {});
  expect(loop.start).toHaveBeenCalledOnce();
  act(() => setMemoryReducedMotion(true));
  // The effect's cleanup stops the loop, and the effect then returns before it builds another.
  expect(loop.stop).toHaveBeenCalledOnce();
  expect(loop.start).toHaveBeenCalledOnce();
});

// Error and warning add a second image beside the ring. Project initials precede the title, and a
// machine's status follows it.
test.each<[RowIndicatorValue, string[], string]>([
  [{ session: {} }, ["Read"], "Title"],
  [{ session: { attention: "error" } }, ["Read", "Failed"], "Title"],
  [{ session: { attention: "warning" } }, ["Read", "Session warning"], "Title"],
  [{ project: { id: "p", title: "Mobile App" } }, [], "MATitle"],
  [{ machine: { kind: "server", offline: true, status: "Offline" } }, [], "TitleOffline"],
])("a kit row renders the indicator %j", (indicator, labels, text) => {
  const { container } = render(
    <RowIndicatorContext value={ROW_INDICATOR_MARKS}>
      <ListRow title="Title" leading={indicator} />
    </RowIndicatorContext>,
  );
  expect(screen.queryAllByRole("img").map((mark) => mark.getAttribute("aria-label"))).toEqual(
    labels,
  );
  expect(container.textContent).toBe(text);
});

test("a project's initials darken when the theme turns light", () => {
  setActiveZodaTheme("dark");
  render(<ProjectFolderGlyph projectId="" title="api" />);
  // The theme changes after mounting, so the glyph has to follow it and not read it just once.
  act(() => setActiveZodaTheme("light"));
  expect(screen.getByText("AP").style.color).toBe("rgb(46, 74, 108)");
});

test("an identity icon shows the session's state, and a glyph only its colour", () => {
  const { rerender } = render(<SessionIdentityIcon session={{ attention: "awaiting" }} />);
  screen.getByRole("img", { name: "Needs your attention" });
  rerender(<SessionIdentityGlyph kind="group" color="#123456" />);
  screen.getByRole("img", { name: "Read" });
  expect(ring()?.getAttribute("stroke")).toBe("#123456");
});

/**
 * Hooks run only inside components, so this one renders the hook's result as its text.
 */
function Seal({ runtimeId }: { readonly runtimeId: string }) {
  return useSessionRuntimeSeal(runtimeId);
}

test("a runtime seal needs both a provider and a runtime", () => {
  const { container } = render(
    <>
      <Seal runtimeId="outside" />
      <SessionRuntimeSealProvider resolve={(id) => `[${id}]`}>
        <Seal runtimeId="" />
        <Seal runtimeId="inside" />
      </SessionRuntimeSealProvider>
    </>,
  );
  // Only the third seal has both a provider and a runtime ID; output from the others would show up
  // here.
  expect(container.textContent).toBe("[inside]");
});
