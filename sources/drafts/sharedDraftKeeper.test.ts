/*
 * Runs several composers against each other, each with a keeper that ties its text to a shared
 * draft, and checks what they show, store and remember. Composers meet through a simulated
 * channel, a common storage or a common window memory. Channel messages wait until a test delivers
 * them, so a test decides what each window knows when it acts. Time is simulated too, because
 * saving depends on both the clock and a timer. To see what was really kept, many checks open a
 * fresh composer on the same storage or memory.
 */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { seededRandom } from "@zanvo/zoda/testing/seededRandom";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DRAFT_SAVE_FAILURE, SHARED_DRAFT_KEY_PREFIX } from "./draftStorage";
import { saveSharedDraftsNow } from "./sharedDraftKeeper";
import { createNetwork, createStorage, DRAFT_NAME, openComposer } from "./testing/draftWindows";
import { WindowDraftMemory } from "./windowDraftMemory";

/**
 * The key under which the keeper looks for this draft, so a record planted here is what it
 * restores.
 */
const KEY = SHARED_DRAFT_KEY_PREFIX + DRAFT_NAME;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("windows that edit at once end with the same text, in whatever order changes arrive", () => {
  for (let seed = 1; seed <= 200; seed += 1) {
    const random = seededRandom(seed);
    const { open, inFlight, deliverAll } = createNetwork();
    // Two windows start from the same "ab" and derive the same ids for it, so the merged draft
    // holds it once.
    const windows = ["ab", "ab", ""].map((text) => openComposer({ channel: open }, text));
    const typed = new Set("ab");
    const deleted = new Set<string>();

    for (let step = 0; step < 80; step += 1) {
      if (inFlight.length > 0 && random.next() < 0.6) {
        // One message in four stays in flight, and so arrives twice.
        const index = random.below(inFlight.length);
        inFlight[index]?.();
        if (random.next() < 0.75) inFlight.splice(index, 1);
        continue;
      }
      const window = random.pick(windows);
      const characters = Array.from(window.text());
      const fresh = Array.from({ length: random.below(4) }, () => {
        // The set grows with each character, so no code point is used twice. That lets the end
        // result be checked by plain set difference.
        const character = String.fromCodePoint(0x1f300 + typed.size);
        typed.add(character);
        return character;
      });
      const at = random.below(characters.length + 1);
      for (const gone of characters.splice(at, random.below(3), ...fresh)) deleted.add(gone);
      window.type(characters.join(""));
    }
    deliverAll();

    const [first = "", ...others] = windows.map((window) => window.text());
    expect(others, `seed ${seed}`).toEqual([first, first]);
    // A character deleted in any window must be gone everywhere, and every other one must survive
    // exactly once. Sorting leaves the order to the comparison between windows above.
    const survivors = [...typed].filter((character) => !deleted.has(character));
    expect(Array.from(first).sort(), `seed ${seed}`).toEqual(survivors.sort());
  }
}, 60_000);

test("a window that opens later gets the draft, and another draft's window does not", () => {
  const { open, deliverAll } = createNetwork();
  const other = openComposer({ channel: open }, "", DRAFT_NAME.replace("ada", "bob"));
  openComposer({ channel: open }).type("hello");
  // Its greeting makes the first window answer with the whole draft. The window under the other
  // name ignores both messages.
  const late = openComposer({ channel: open });
  deliverAll();
  expect([late.text(), other.text()]).toEqual(["hello", ""]);
});

test("saves are throttled, but an emptied draft is removed and a closing one saved at once", () => {
  const storage = createStorage();
  const writes = vi.spyOn(storage, "setItem");
  const composer = openComposer({ storage });
  // Nothing was saved before, so this is written at once. The next edit comes 100 ms later and
  // waits the remaining 400 of the 500 ms, and "abc" joins that same timer.
  composer.type("a");
  vi.advanceTimersByTime(100);
  composer.type("ab");
  composer.type("abc");
  vi.advanceTimersByTime(399);
  expect(writes).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(1);
  expect(writes).toHaveBeenCalledTimes(2);

  composer.type("");
  expect(storage.items.size).toBe(0);
  composer.type("kept");
  composer.close();
  // The restored draft has text, so the starting text is not seeded.
  expect(openComposer({ storage }, "ignored").text()).toBe("kept");
});

test("a failed save is reported and tried again", () => {
  const storage = createStorage();
  const full = vi.spyOn(storage, "setItem").mockImplementation(() => {
    throw new Error("Quota exceeded");
  });
  openComposer({ storage }).type("text");
  // The attempt made while typing has already failed, but the keeper stays pending, so this call
  // tries again.
  expect(saveSharedDraftsNow()).toBe(DRAFT_SAVE_FAILURE);
  full.mockRestore();
  expect(saveSharedDraftsNow()).toBeNull();
  expect(openComposer({ storage }).text()).toBe("text");
});

test("a full storage keeps a draft that grows, but no text that has left it", () => {
  const storage = createStorage();
  const composer = openComposer({ storage });
  composer.type("sent");
  vi.spyOn(storage, "setItem").mockImplementation(() => {
    throw new Error("Quota exceeded");
  });
  composer.type("sent, next");
  expect(saveSharedDraftsNow()).toBe(DRAFT_SAVE_FAILURE);
  // Nothing was deleted, so the older record is still a true part of the draft and is left in
  // place.
  expect(openComposer({ storage }).text()).toBe("sent");
  // This edit deletes "sent, ", which makes the stored text outdated. The keeper then removes the
  // record before its second attempt, and as that fails too, nothing is left.
  composer.type("next");
  expect(saveSharedDraftsNow()).toBe(DRAFT_SAVE_FAILURE);
  expect(openComposer({ storage }).text()).toBe("");
});

test("a starting text that was seeded and deleted before stays in the composer", () => {
  const memory = new WindowDraftMemory();
  const first = openComposer({ memory }, "template");
  first.type("");
  first.close();
  // The first seeding used ids 1 to 8, which are now deleted. Seeding again under the same ids
  // would show nothing and blank the composer, so the new text starts at 9.
  expect(openComposer({ memory }, "template").text()).toBe("template");
});

test("a corrupt stored draft costs only its bad runs, and merges with an intact copy", () => {
  const runs = [
    { after: null, id: [1, "a"], text: "one " },
    { after: [4, "a"], id: [5, "b"], text: "two " },
    { after: [8, "b"], id: [9, "c"], text: "three" },
  ];
  const { open: channel, deliverAll } = createNetwork();
  const restore = (stored: unknown[]) => {
    const storage = createStorage();
    storage.setItem(KEY, JSON.stringify({ runs: stored, gone: [[99, "x", 1e15]], files: [] }));
    return openComposer({ storage, channel });
  };

  // Without the middle run, "three" has no anchor. The keeper deletes its old ids and types the
  // word again under new ones.
  const damaged = restore([runs[0], { ...runs[1], text: null }, runs[2]]);
  expect(damaged.text()).toBe("one three");
  damaged.type("one three!");
  // This copy still has "three" under its old ids. The deletions sent by the damaged window remove
  // it here, so the word does not appear twice.
  const intact = restore(runs);
  deliverAll();
  expect(intact.text()).toBe(damaged.text());
  // The retyped word is anchored directly after "one ", so it may land before "two ". Only the
  // presence of each word once is checked.
  expect(
    damaged
      .text()
      .match(/one|two|three!?/g)
      ?.sort(),
  ).toEqual(["one", "three!", "two"]);
});

test.each(["{not json", '{"runs":1}'])(
  "the unreadable stored draft %s keeps the entry's text",
  (stored) => {
    const storage = createStorage();
    storage.setItem(KEY, stored);
    expect(openComposer({ storage }, "typed").text()).toBe("typed");
    // The starting text was seeded and saved over the unreadable record, so it comes back without
    // an entry text.
    expect(openComposer({ storage }).text()).toBe("typed");
  },
);

test("a view that writes receives remote changes instead of the entry", () => {
  const { open, deliverAll } = createNetwork();
  const [viewed, other] = [openComposer({ channel: open }), openComposer({ channel: open })];
  deliverAll();
  const receive = vi.fn();
  viewed.keeper.attach({ writes: () => true, receive });
  other.type("hi");
  deliverAll();
  expect(viewed.text()).toBe("");
  // The entry stays as it was until the view hands the change back through `take`.
  viewed.keeper.take(receive.mock.lastCall?.[0]);
  expect(viewed.text()).toBe("hi");
});

test("a new window's memory catches up, and forgetting an account reaches every window", () => {
  const { open, deliverAll } = createNetwork();
  const [older, newer] = [new WindowDraftMemory(), new WindowDraftMemory()];
  // An id that merely begins with the forgotten one, to show that its drafts are kept.
  const longerId = DRAFT_NAME.replace("ada", "ada2");
  older.listen(open);
  openComposer({ memory: older }).type("secret");
  newer.listen(open);
  deliverAll();
  expect(openComposer({ memory: newer }).text()).toBe("secret");

  newer.setItem(longerId, "kept");
  older.forget("ada");
  deliverAll();
  newer.setItem(DRAFT_NAME, "refused");
  openComposer({ memory: newer }).type("refused");
  expect([newer.recall(DRAFT_NAME), newer.getItem(DRAFT_NAME)]).toEqual([null, null]);
  expect(older.recall(DRAFT_NAME)).toBeNull();
  expect(newer.getItem(longerId)).toBe("kept");

  older.allow("ada");
  deliverAll();
  for (const memory of [older, newer]) {
    memory.setItem(DRAFT_NAME, "welcome");
    expect(memory.getItem(DRAFT_NAME)).toBe("welcome");
  }
});

test("a day's sent messages do not pile up in memory", async () => {
  setFlagsFromString("--expose-gc");
  // The flag affects only contexts created after it was set, so the collector is fetched from a
  // new one.
  const collectGarbage: () => void = runInNewContext("gc");
  const heldBytes = (): number => {
    collectGarbage();
    return process.memoryUsage().heapUsed;
  };
  const memory = new WindowDraftMemory();
  const before = heldBytes();
  for (let session = 0; session < 10; session += 1) {
    const composer = openComposer({ memory }, "", `session:${session}`);
    composer.type("word ".repeat(1000));
    composer.type("");
    composer.close();
    // Until then, what the keeper began still holds it.
    await Promise.resolve();
  }
  // Ten sessions of 5,000 characters make 50,000, so the limit allows about 160 bytes for each.
  expect(heldBytes() - before).toBeLessThan(8_000_000);
  // The deleted ids are consecutive, so a single span covers all 5,000.
  expect(memory.recall("session:0")?.gone).toHaveLength(1);
});

test("two windows that open one corrupt draft show its text once", () => {
  const { open: channel, deliverAll } = createNetwork();
  const storage = createStorage();
  const runs = [null, { after: [4, "a"], id: [5, "a"], text: "rest" }];
  storage.setItem(KEY, JSON.stringify({ runs, gone: [], files: [] }));
  // The first window repairs the record and saves it while opening, so the second reads the
  // repaired one. Two separate repairs would use different ids and show "rest" twice.
  const windows = [openComposer({ storage, channel }), openComposer({ storage, channel })];
  deliverAll();
  expect(windows.map((window) => window.text())).toEqual(["rest", "rest"]);
});

test("a clock that was set back does not hold up the next save", () => {
  const storage = createStorage();
  const composer = openComposer({ storage });
  composer.type("a");
  // The last save now lies an hour ahead. Counted as it stands, the wait would be 3,600,500 ms;
  // the keeper treats the negative gap as zero and waits 500.
  vi.setSystemTime(Date.now() - 3_600_000);
  composer.type("ab");
  vi.advanceTimersByTime(500);
  expect(openComposer({ storage }).text()).toBe("ab");
});

test("another window's memory gives a new composer the draft, whatever else the channel carries", () => {
  const { open, deliverAll } = createNetwork();
  const memory = new WindowDraftMemory();
  openComposer({ memory }).type("kept");
  memory.listen(open);
  open().postMessage(JSON.parse("null"));
  const composer = openComposer({ channel: open });
  // The run has no usable id, and applying the span would mean a loop of 1e15 steps, so both must
  // be dropped on reading.
  const corrupt = JSON.parse('{"runs":[{"id":5}],"gone":[[1,"a",1e15]],"files":[]}');
  open().postMessage({ type: "edit", name: DRAFT_NAME, change: corrupt });
  deliverAll();
  expect(composer.text()).toBe("kept");
  composer.type("kept!");
  deliverAll();
  expect(openComposer({ memory }).text()).toBe("kept!");
});

test("typing that a view has not reported yet survives another window's change", () => {
  const { open, deliverAll } = createNetwork();
  const [viewed, other] = [openComposer({ channel: open }, "a"), openComposer({ channel: open })];
  deliverAll();
  // With a view attached, the keeper no longer records changes of the entry by itself, so the "b"
  // typed next is unknown to the draft.
  viewed.keeper.attach({ writes: () => false, receive: vi.fn() });
  viewed.type("ab");
  other.type("_a");
  // The keeper records "ab" before it applies the "_". In the other order, following the merged
  // text would overwrite the "b".
  deliverAll();
  expect([viewed.text(), other.text()]).toEqual(["_ab", "_ab"]);
});

test("a closed composer neither follows nor overwrites the draft", () => {
  const { open: channel, deliverAll } = createNetwork();
  const storage = createStorage();
  const closed = openComposer({ storage, channel }, "old");
  const other = openComposer({ storage, channel });
  other.type("new");
  other.close();
  // The edit to "new" is still in flight here. Closing writes nothing, because "old" was saved
  // when it was seeded and no save is pending.
  closed.close();
  deliverAll();
  expect(closed.text()).toBe("old");
  closed.type("stale");
  vi.runAllTimers();
  expect(openComposer({ storage }).text()).toBe("new");
});

test("another window's change is saved here too, and an attachment alone keeps a draft stored", () => {
  const { open: channel, deliverAll } = createNetwork();
  const storage = createStorage();
  const { keeper } = openComposer({ channel });
  // `file` has already changed the draft, and `publish` records and sends that change. This window
  // has no storage, so only the one opened next can save it.
  keeper.publish(keeper.draft.file("k", { name: "a.png" }));
  openComposer({ storage, channel });
  deliverAll();
  expect(openComposer({ storage }).keeper.draft.attachments()).toEqual([{ name: "a.png" }]);
});
