import { act, renderHook } from "@testing-library/react";
import { StrictMode } from "react";
import { expect, test } from "vitest";
import {
  checkpointQaLocalDrafts,
  useQaLocalComposerText,
  useQaLocalUpdateGuard,
} from "./composerText";
import { type DraftScope, draftScopeName } from "./draftStorage";
import { defaultDraftKeeperEnvironment } from "./sharedDraftKeeper";
import { openComposer } from "./testing/draftWindows";
import { forgetAccountDrafts } from "./windowDraftMemory";

const scopeOf = (accountId: string, target: string): DraftScope => ({
  serverUrl: "https://code.example",
  accountId,
  target,
});

function mount(initial: DraftScope | null) {
  const { result, rerender, unmount } = renderHook(
    (scope) => useQaLocalComposerText(true, scope, ""),
    { initialProps: initial, wrapper: StrictMode },
  );
  return {
    read: () => result.current[0].read(),
    type: (text: string) => act(() => result.current[1](text)),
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

test("a guard vetoes an update only while it is enabled and mounted", () => {
  const veto = () => {
    throw new Error("Not now.");
  };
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
  forgetAccountDrafts("eve");
  window.dispatchEvent(new Event("pagehide"));
  expect([open("eve").text(), open("bob").text()]).toEqual(["", "ab"]);
});
