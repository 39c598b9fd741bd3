/*
 * Checks that unsent texts survive the end of the app through the encrypted snapshot. The
 * in-memory documents play the phone's disk, fake timers play the clock, and a mocked app state
 * plays the move to the background. Each test types into the window's memory, lets a save happen,
 * and calls `restart` to see what was really stored.
 */
import { encodeBase64Url } from "@zanvo/zoda/lib/bytes";
import { cryptoReady } from "@zanvo/zoda/platform/crypto";
import { memoryDocuments } from "@zanvo/zoda/platform/documents/index.memory";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openKeptTexts } from "./keptTexts";
import { DRAFT_NAME, openComposer } from "./testing/draftWindows";
import { windowDraftMemory } from "./windowDraftMemory";

/**
 * `vi.mock` is hoisted above the imports, so the state its factory uses has to be hoisted with it.
 */
const app = vi.hoisted(() => ({ isActive: true, goToBackground: (): void => undefined }));

vi.mock("@zanvo/zoda/platform/appState", () => ({
  isAppActive: () => app.isActive,
  onAppActiveChange(listener: (isActive: boolean) => void) {
    // The flag changes before the listener runs, so edits made afterwards also take the background
    // path, which saves in a microtask.
    app.goToBackground = () => {
      app.isActive = false;
      listener(false);
    };
    return () => undefined;
  },
}));

const OWNER = {
  profileId: "profile",
  accountId: "ada",
  cacheEncryptionKey: encodeBase64Url(new Uint8Array(32).fill(7)),
};
const openDraft = () => openComposer({ storage: windowDraftMemory });

let close: () => void;

/** Begins anew with what the phone has stored at this moment, as after Android has ended the app. */
async function restart(owner = OWNER): Promise<void> {
  // Closing saves whatever is left, which a killed app never does. Copying the documents first and
  // putting them back discards that save, so a missing one cannot go unnoticed.
  const stored = new Map(memoryDocuments);
  close();
  memoryDocuments.clear();
  for (const [name, content] of stored) memoryDocuments.set(name, content);
  close = await openKeptTexts(owner);
}

beforeEach(async () => {
  await cryptoReady();
  app.isActive = true;
  vi.useFakeTimers();
  memoryDocuments.clear();
  close = await openKeptTexts(OWNER);
});

// Closing clears a timer of the fake clock, so it comes before the real timers return.
afterEach(() => {
  close();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test("a draft outlives the app within a second, or at once when the app leaves the screen", async () => {
  const draft = openDraft();
  for (const text of ["One", "One two"]) draft.type(text);
  // Covers two delays in a row: the composer's late write into the window's memory, then the save
  // timer.
  await vi.advanceTimersByTimeAsync(1000);
  await restart();
  expect(openDraft().text()).toBe("One two");

  const next = openDraft();
  for (const text of ["One", "One, three"]) next.type(text);
  app.goToBackground();
  // Lets the write's promises settle without giving a save interval time to pass.
  await vi.advanceTimersByTimeAsync(0);
  await restart();
  expect(openDraft().text()).toBe("One, three");
});

test("a message that is sent while the app is in the background does not come back", async () => {
  const draft = openDraft();
  draft.type("Sent");
  app.goToBackground();
  // Android fires no timer there.
  draft.type("");
  await vi.advanceTimersByTimeAsync(0);
  await restart();
  expect(openDraft().text()).toBe("");
});

test("a closed account's text is readable with its own profile and key only", async () => {
  windowDraftMemory.setItem(DRAFT_NAME, "private words");
  close();
  await vi.advanceTimersByTimeAsync(0);
  expect(windowDraftMemory.getItem(DRAFT_NAME)).toBeNull();
  // Looks at the stored bytes themselves, where the plain words must not appear.
  const [stored] = [...memoryDocuments.values()].map((content) => Buffer.from(content));
  expect(stored?.length).toBeGreaterThan(0);
  expect(stored?.includes("private")).toBe(false);

  const otherKey = encodeBase64Url(new Uint8Array(32));
  // The right owner comes last, which shows that the two failed openings left the snapshot
  // readable.
  for (const [owner, text] of [
    [{ ...OWNER, profileId: "other" }, null],
    [{ ...OWNER, cacheEncryptionKey: otherKey }, null],
    [OWNER, "private words"],
  ] as const) {
    await restart(owner);
    expect(windowDraftMemory.getItem(DRAFT_NAME)).toBe(text);
  }
});

test("a text that the disk refuses counts as unsaved until a later write succeeds", async () => {
  vi.spyOn(memoryDocuments, "set").mockImplementationOnce(() => {
    throw new Error("No space is left on the device.");
  });
  openDraft().type("One");
  await vi.advanceTimersByTimeAsync(1000);
  expect(windowDraftMemory.isUnsaved.getSnapshot()).toBe(true);
  // Nothing was typed since the failure. The save runs again only because the rejected write
  // marked the texts as unsaved.
  app.goToBackground();
  await vi.advanceTimersByTimeAsync(0);
  expect(windowDraftMemory.isUnsaved.getSnapshot()).toBe(false);
  await restart();
  expect(openDraft().text()).toBe("One");
});

test("typing causes at most two writes a second", async () => {
  const write = vi.spyOn(memoryDocuments, "set");
  const draft = openDraft();
  // 100 edits at 100 ms apart take 10 seconds, so two writes a second allow 20.
  for (let length = 1; length <= 100; length += 1) {
    draft.type("x".repeat(length));
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(write.mock.calls.length).toBeLessThanOrEqual(20);
});
