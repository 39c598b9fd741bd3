/*
 * Runs the store hooks and the host provider against test hosts, and checks both what they return
 * and when they render. Each test installs its own host, then changes records through the
 * snapshot's actions or replaces the snapshot with a mock. Hooks wrapped in a mock function count
 * renders, which shows that unrelated changes cause none. The default host is shared by the tests,
 * so it is cleared after each one.
 */
import { act, render, renderHook } from "@testing-library/react";
import {
  clearDefaultZanvoZodaHost,
  getDefaultZanvoZodaHost,
  getOptionalDefaultZanvoZodaHost,
} from "@zanvo/zoda/host/defaultHost";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { type ReactNode, StrictMode } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { useOptionalZanvoZodaHost, ZanvoZodaHostProvider } from "./hostProvider";
import {
  StoreSubscriptionsFrozenProvider,
  useAllMachines,
  useAllSessions,
  useChildSessions,
  useIsDataReady,
  useResourceLoadState,
  useSession,
  useSessionMessages,
  useSessionStreamingText,
  useSessionsSelector,
} from "./storeHooks";

/**
 * Adds the host found by both lookups, the default one and the context one; a set that ends with
 * one member shows that they agreed on every render.
 */
function HostProbe({ seen }: { readonly seen: Set<unknown> }) {
  seen.add(getDefaultZanvoZodaHost()).add(useOptionalZanvoZodaHost());
  return null;
}

afterEach(() => clearDefaultZanvoZodaHost());

test("only a change of the selection re-renders", () => {
  const state = setTestHost().store.getSnapshot();
  state.applySessions([{ id: "old", updatedAt: 1 }]);
  // Two of these selections build a new array or object on each run, so the render count also
  // shows that equal content does not count as a change.
  const useSelections = vi.fn(() => ({
    sessions: useAllSessions(),
    transcript: useSessionMessages("old"),
    ids: useSessionsSelector((sessions) => sessions.map(({ id }) => id)),
  }));
  const { result } = renderHook(useSelections);

  // The message belongs to another session, so neither the session list nor the transcript of
  // "old" changes and the count stays at the first render.
  act(() => state.appendSessionMessage("other", { id: "m", seq: 1, createdAt: 1 }));
  expect(useSelections).toHaveBeenCalledTimes(1);
  act(() => state.applySessions([{ id: "new", updatedAt: 2 }]));
  expect(result.current.sessions.map(({ id }) => id)).toEqual(["new", "old"]);
  expect(result.current.ids).toEqual(["new", "old"]);
});

test("child sessions re-render only when a child changes", () => {
  const state = setTestHost().store.getSnapshot();
  const useChildren = vi.fn(() => useChildSessions("parent"));
  const { result } = renderHook(useChildren);
  act(() => state.applySessions([{ id: "child", parentSessionId: "parent" }]));
  // This makes the selector build a new array with the same child in it. The two expected renders
  // are the first one and the one for "child".
  act(() => state.applySessions([{ id: "other" }]));
  expect(result.current.map(({ id }) => id)).toEqual(["child"]);
  expect(useChildren).toHaveBeenCalledTimes(2);
});

test("a selector that builds nested objects does not render forever", () => {
  setTestHost()
    .store.getSnapshot()
    .applySessions([{ id: "s" }]);
  // Every run returns new objects inside a new array, so a comparison by identity, or of the
  // array's items alone, would see a change each time.
  const { result } = renderHook(() =>
    useSessionsSelector((sessions) => sessions.map(({ id }) => ({ id }))),
  );
  expect(result.current).toEqual([{ id: "s" }]);
});

test.each([
  [true, "ready"],
  [false, "loading"],
])(
  "of a store without load states, data that is ready (%j) counts as %s",
  (isDataReady, status) => {
    const { store } = setTestHost();
    // Dropping resourceStates forces the hook to derive the state from isDataReady.
    const { resourceStates: _, ...snapshot } = store.getSnapshot();
    vi.spyOn(store, "getSnapshot").mockReturnValue({ ...snapshot, isDataReady } as never);
    const { result } = renderHook(() => useResourceLoadState("sessions"));
    expect(result.current).toEqual({
      status,
      error: null,
      epoch: 0,
      readyAt: null,
      requestGeneration: 0,
    });
  },
);

test("a store may lack load states, streaming texts, the data's state and times", () => {
  const { store } = setTestHost();
  // Inserted in the reverse of the expected order, so an unsorted result fails. The record without
  // times counts as 0 and comes last, after 2 and 1.
  const records = new Map<string, object>([
    ["none", { id: "none" }],
    ["old", { id: "old", createdAt: 1, updatedAt: 1 }],
    ["new", { id: "new", createdAt: 2, updatedAt: 2 }],
  ]);
  // Loaded but without a load state, which the hook must report as "ready".
  const sessionMessages = new Map([["s", { messages: [], isLoaded: true }]]);
  const snapshot = { sessions: records, machines: records, sessionMessages };
  vi.spyOn(store, "getSnapshot").mockReturnValue(snapshot as never);
  const { result } = renderHook(() => ({
    sessions: useAllSessions().map(({ id }) => id),
    machines: useAllMachines({ includeOffline: true }).map(({ id }) => id),
    loadState: useSessionMessages("s").loadState,
    streamingText: useSessionStreamingText("s"),
    isDataReady: useIsDataReady(),
  }));
  expect(result.current).toEqual({
    sessions: ["new", "old", "none"],
    machines: ["new", "old", "none"],
    loadState: { status: "ready", error: null },
    streamingText: null,
    isDataReady: false,
  });
});

// "reserved" has the lowest number, 0, yet comes last because the role is compared before the
// priority. "none" has no priority and follows 2.
test("machines are ordered by role and priority, and offline ones are hidden by default", () => {
  setTestHost()
    .store.getSnapshot()
    .applyMachines([
      { id: "reserved", priority: 0, metadata: { lineRole: "build" } },
      { id: "second", priority: 2 },
      { id: "none" },
      { id: "first", priority: 1, active: false },
    ]);
  const ids = (includeOffline?: boolean) =>
    renderHook(() => useAllMachines({ includeOffline })).result.current.map(({ id }) => id);
  expect(ids(true)).toEqual(["first", "second", "none", "reserved"]);
  expect(ids()).toEqual(["second", "none", "reserved"]);
});

test("a frozen hook keeps its value until it is unfrozen", () => {
  const state = setTestHost().store.getSnapshot();
  state.applySessions([{ id: "s", draft: "before" }]);
  let frozen = true;
  const wrapper = ({ children }: { children: ReactNode }) => (
    <StoreSubscriptionsFrozenProvider value={frozen}>{children}</StoreSubscriptionsFrozenProvider>
  );
  const { result, rerender } = renderHook(() => useSession("s")?.draft, { wrapper });

  // The store changes while the hook is frozen, and the forced render after it must still give the
  // old draft.
  act(() => state.applySessions([{ id: "s", draft: "after" }]));
  rerender();
  expect(result.current).toBe("before");
  // The wrapper reads this variable when it renders, so the new value takes effect with the next
  // rerender.
  frozen = false;
  rerender();
  expect(result.current).toBe("after");
});

test("a provider's host is the default from its children's first render until it unmounts", () => {
  const provided = setTestHost();
  // Set after the other one, this is the explicit default that the provider's host must override
  // while mounted.
  const explicit = setTestHost();
  const seen = new Set<unknown>();
  const { unmount } = render(
    <StrictMode>
      <ZanvoZodaHostProvider host={provided}>
        <HostProbe seen={seen} />
      </ZanvoZodaHostProvider>
    </StrictMode>,
  );
  expect([...seen].map((host) => host === provided)).toEqual([true]);
  expect(getDefaultZanvoZodaHost()).toBe(provided);
  unmount();
  expect(getOptionalDefaultZanvoZodaHost()).toBe(explicit);
});
