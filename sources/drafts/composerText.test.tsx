/*
 * Runs the composer hooks inside React and checks where a text ends up as its scope changes, its
 * composer closes, its account is removed or an update is due. Most cases go through `mount`,
 * which drives `useQaLocalComposerText`, while the shared draft cases use `openComposer`. The
 * hooks write to one store that lives as long as the module, so texts survive from one test to the
 * next. Tests therefore use targets of their own, and the accounts they remove appear in no other
 * test here.
 */
import { act, renderHook } from "@testing-library/react";
import { StrictMode } from "react";
import { expect, test } from "vitest";
import {
  checkpointQaLocalDrafts,
  useQaLocalComposerText,
  useQaLocalUpdateGuard,
} from "./composerText";
import { DRAFT_SAVE_FAILURE, type DraftScope, draftScopeName } from "./draftStorage";
import { defaultDraftKeeperEnvironment } from "./sharedDraftKeeper";
import { createStorage, openComposer } from "./testing/draftWindows";
import { forgetUnconfirmedSend, keepUnconfirmedSend, readUnconfirmedSend } from "./unconfirmedSend";
import { forgetAccountDrafts } from "./windowDraftMemory";

const scopeOf = (accountId: string, target: string): DraftScope => ({
  serverUrl: "https://code.example",
  accountId,
  target,
});

/**
 * Everything reads `result.current` at the moment of the call, so it sees the latest render.
 * Strict mode also runs effects twice, which puts the counting of visits under test.
 */
function mount(initial: DraftScope | null) {
  const { result, rerender, unmount } = renderHook(
    (scope) => useQaLocalComposerText(true, scope, ""),
    { initialProps: initial, wrapper: StrictMode },
  );
  return {
    read: () => result.current[0].read(),
    type: (text: string) => act(() => result.current[1](text)),
    // Hands the setter out uncalled, so that a test can hold it across a change of scope.
    setter: () => result.current[1],
    moveTo: rerender,
    unmount,
  };
}

test("text typed before the scope is known is kept under it, and outlives the composer", () => {
  const composer = mount(null);
  composer.type("early");
  composer.moveTo(scopeOf("ada", "first"));
  composer.unmount();
  expect(mount(scopeOf("ada", "first")).read()).toBe("early");
});

// The text is carried through the null scope in the binding's fallback. `lastScope` still names
// ada, so `mayCarryInto` accepts her next target and refuses bob's. The row's name is part of the
// target, which keeps the two rows apart.
test.each([
  ["the same account", "ada", "unsent"],
  ["another account", "bob", ""],
])("text kept without a scope, and then a scope of %s", (name, accountId, expected) => {
  const composer = mount(scopeOf("ada", `before ${name}`));
  composer.type("unsent");
  composer.moveTo(null);
  expect(composer.read()).toBe("unsent");
  composer.moveTo(scopeOf(accountId, `after ${name}`));
  expect(composer.read()).toBe(expected);
});

test("text kept without a scope moves neither to another server nor over a stored text", () => {
  mount(scopeOf("ada", "stored text")).type("stored");
  const composer = mount(null);
  composer.type("early");
  composer.moveTo(scopeOf("ada", "stored text"));
  expect(composer.read()).toBe("stored");
  // Without a scope the fallback is now "stored", last bound to the first server. The same account
  // id on another server is a different account, so nothing is carried.
  composer.moveTo(null);
  composer.moveTo({ ...scopeOf("ada", "elsewhere"), serverUrl: "https://other.example" });
  expect(composer.read()).toBe("");
});

test("text does not follow the composer straight from one target to the next", () => {
  const composer = mount(scopeOf("ada", "one"));
  composer.type("for one");
  // This setter belongs to the visit of "one". Once the binding has moved on, it returns without
  // writing, so "late" reaches neither target.
  const lateSetter = composer.setter();
  composer.moveTo(scopeOf("ada", "two"));
  act(() => lateSetter("late"));
  expect(composer.read()).toBe("");
  composer.moveTo(scopeOf("ada", "one"));
  expect(composer.read()).toBe("for one");
});

test("an emptied text does not come back", () => {
  const composer = mount(scopeOf("ada", "emptied"));
  for (const text of ["sent", ""]) composer.type(text);
  composer.unmount();
  expect(mount(scopeOf("ada", "emptied")).read()).toBe("");
});

test("a checkpoint fails while a shared draft cannot be saved", () => {
  const storage = createStorage();
  storage.setItem = () => {
    throw new Error("Quota exceeded");
  };
  const composer = openComposer({ storage });
  composer.type("text");
  // The save failure of the shared drafts is thrown before the store's own checkpoint runs.
  expect(checkpointQaLocalDrafts).toThrow(DRAFT_SAVE_FAILURE);
  composer.close();
  // A closed composer's unsaved text no longer counts. If it did, the checkpoints of later tests
  // would fail too.
  checkpointQaLocalDrafts();
});

test("an unconfirmed send is kept per draft, and not for a removed account", () => {
  const nameOf = (accountId: string) => draftScopeName(scopeOf(accountId, "send"));
  const send = { text: "hello", localId: "l" };
  // Contains mallory's full scope name, so `namesAccount` matches it, but it has no draft prefix
  // and has to survive the removal.
  const otherKey = `other:${nameOf("mallory")}`;
  localStorage.setItem(otherKey, "not a draft");
  for (const accountId of ["mallory", "bob"]) keepUnconfirmedSend(nameOf(accountId), send);
  forgetAccountDrafts("mallory");
  // A send that is kept after the removal must be dropped, or the account's text would return.
  keepUnconfirmedSend(nameOf("mallory"), send);
  expect(["mallory", "bob"].map(nameOf).map(readUnconfirmedSend)).toEqual([null, send]);
  expect(localStorage.getItem(otherKey)).toBe("not a draft");
  forgetUnconfirmedSend(nameOf("bob"));
  expect(readUnconfirmedSend(nameOf("bob"))).toBeNull();
});

test("a guard vetoes an update only while it is enabled and mounted", () => {
  const veto = () => {
    throw new Error("Not now.");
  };
  // Without a third argument the guard follows `QA_LOCAL_BUILD_ENABLED`, which is false, so it is
  // not registered.
  renderHook(() => useQaLocalUpdateGuard("default", veto));
  checkpointQaLocalDrafts();
  const { unmount } = renderHook(() => useQaLocalUpdateGuard("enabled", veto, true));
  expect(checkpointQaLocalDrafts).toThrow("Not now.");
  unmount();
  checkpointQaLocalDrafts();
});

test("a pending save is written when the page hides, and removed with its account", () => {
  const open = (accountId: string) =>
    openComposer(
      { ...defaultDraftKeeperEnvironment(true), channel: () => null },
      "",
      draftScopeName(scopeOf(accountId, "stored")),
    );
  for (const composer of [open("eve"), open("bob")])
    for (const text of ["a", "ab"]) composer.type(text);
  // Eve's account goes while her text is still open, so the page's last save must write bob's "ab"
  // and not bring hers back.
  forgetAccountDrafts("eve");
  window.dispatchEvent(new Event("pagehide"));
  expect([open("eve").text(), open("bob").text()]).toEqual(["", "ab"]);
});
