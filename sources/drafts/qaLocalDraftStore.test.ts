/*
 * Tests the QA store's revisions, its conflict check against other windows, and the checkpoint
 * that must pass before an update. Each `openWindow` makes a store with its own visits, so two of
 * them on one storage behave like two windows. Reopening on the same storage shows what was really
 * saved, as opposed to what a visit still holds in `text`.
 */
import { expect, test, vi } from "vitest";
import { DRAFT_SAVE_FAILURE } from "./draftStorage";
import { QaLocalDraftStore, qaLocalDraftScopeKey } from "./qaLocalDraftStore";
import { createStorage } from "./testing/draftWindows";
import { WindowComposerTextStore } from "./windowComposerTextStore";
import { WindowDraftMemory } from "./windowDraftMemory";

const scope = { serverUrl: "https://code.example", accountId: "ada", target: "start" };
const KEY = qaLocalDraftScopeKey(scope);

function openWindow(storage = createStorage()) {
  const store = new QaLocalDraftStore(() => storage);
  const visit = store.open(scope, "start");
  // A checkpoint skips visits that nobody uses, so the visit has to be counted in.
  store.registerVisit(visit);
  return { storage, store, visit };
}

test.each([
  [{ target: "" }, "draft identity"],
  [{ accountId: "a\nb" }, "draft identity"],
  [{ serverUrl: "https://user@code.example" }, "server identity"],
  [{ serverUrl: "file:///tmp" }, "server identity"],
])("the scope with %j has no key", (fields, message) => {
  expect(() => qaLocalDraftScopeKey({ ...scope, ...fields })).toThrow(message);
});

// The revisions run 1, 2, 0, 1, 2: the empty text removes the entry, and "c" starts again at 1.
test("each write raises the revision, and the empty text resets it", () => {
  const { storage, store, visit } = openWindow();
  for (const text of ["a", "ab", "", "c", "cd"]) store.write(visit, text);
  expect(openWindow(storage).visit).toMatchObject({ text: "cd", revision: 2, error: null });
});

test("a write from another window blocks this one instead of being overwritten", () => {
  const first = openWindow();
  const second = openWindow(first.storage);
  second.store.write(second.visit, "theirs");
  // This visit last saw an empty key, but the storage now holds "theirs". The mismatch blocks the
  // visit, which keeps "mine" on screen only.
  first.store.write(first.visit, "mine");
  expect(first.visit).toMatchObject({ text: "mine", blocked: true });
  expect(() => first.store.checkpoint()).toThrow("This draft changed in another view.");
  expect(openWindow(first.storage).visit.text).toBe("theirs");
});

// In turn: an unknown field, an unknown version, an entry of another account under this key, and a
// revision below the minimum of 1.
test.each([{ extra: 1 }, { version: 2 }, { accountId: "bob" }, { revision: 0 }])(
  "a stored entry with %j is neither shown nor overwritten",
  (fields) => {
    const storage = createStorage();
    const stored = JSON.stringify({ version: 1, ...scope, revision: 1, text: "old", ...fields });
    storage.setItem(KEY, stored);
    const { store, visit } = openWindow(storage);
    expect(visit).toMatchObject({ text: "start", blocked: true, error: DRAFT_SAVE_FAILURE });
    store.write(visit, "new");
    expect(storage.getItem(KEY)).toBe(stored);
  },
);

// The first text is one character over the limit of 131,072. The second is within it, but each
// line break takes two characters in JSON, and 200,000 exceeds the 139,264 allowed for an entry.
// Both are refused before the storage is touched.
test.each([
  ["is too long", "x".repeat(131_073)],
  ["could not be read back once escaped", "\n".repeat(100_000)],
])("a text that %s leaves the last good one stored", (_, text) => {
  const { storage, store, visit } = openWindow();
  store.write(visit, "good");
  store.write(visit, text);
  expect(() => store.checkpoint()).toThrow("too long to preserve");
  expect(openWindow(storage).visit.text).toBe("good");
});

test("a checkpoint stores the starting text, then asks the guards", () => {
  const { storage, store } = openWindow();
  const remove = store.registerGuard("upload", () => {
    throw new Error("An upload is running.");
  });
  expect(() => store.checkpoint()).toThrow("An upload is running.");
  // The guard's veto comes after the texts are stored, so "start" is saved even though the
  // checkpoint throws.
  expect(storage.getItem(KEY)).toContain("start");
  remove();
  store.checkpoint();
});

test("the window store shows a remembered text unless a starting text replaces it", () => {
  const store = new WindowComposerTextStore(new WindowDraftMemory());
  function visitWith(startingText: string, typed?: string): string {
    const visit = store.open(scope, startingText);
    const leave = store.registerVisit(visit);
    if (typed) store.write(visit, typed);
    leave();
    return visit.text;
  }
  visitWith("", "typed");
  // A given starting text replaces the remembered one for good, so the last visit, which starts
  // empty, shows "given" and not "typed".
  expect([visitWith(""), visitWith("given"), visitWith("")]).toEqual(["typed", "given", "given"]);
});

test("a write that does not read back fails the checkpoint until it can be repeated", () => {
  const { storage, store, visit } = openWindow();
  store.write(visit, "old");
  // The write seems to succeed, and only reading it back reveals the loss. The visit keeps the raw
  // string of "old", which still matches the storage, so the checkpoint can repeat the write
  // without a conflict.
  const forgetful = vi.spyOn(storage, "setItem").mockImplementation(() => undefined);
  store.write(visit, "new");
  expect(() => store.checkpoint()).toThrow(DRAFT_SAVE_FAILURE);
  forgetful.mockRestore();
  store.checkpoint();
  expect(openWindow(storage).visit.text).toBe("new");
});

test("a checkpoint finds another window's write, and the visit stays blocked", () => {
  const { storage, store, visit } = openWindow();
  store.write(visit, "mine");
  const mine = storage.getItem(KEY) ?? "";
  storage.removeItem(KEY);
  expect(() => store.checkpoint()).toThrow("changed in another view");
  // Even the exact string put back does not lift the block, so "more" is not stored.
  storage.setItem(KEY, mine);
  store.write(visit, "more");
  expect(storage.getItem(KEY)).toBe(mine);
});

test("two composers of one window share a visit until the last one leaves", () => {
  const { store, visit } = openWindow();
  const leave = store.registerVisit(store.open(scope, "ignored"));
  leave();
  // The second call does nothing. If it counted again, the visit would be dropped while the first
  // composer still uses it.
  leave();
  expect(store.open(scope, "ignored")).toBe(visit);
  expect(visit.activeCount).toBe(1);
});
