/*
 * Checks that replicas of a shared draft end with the same text and attachments, however the
 * changes between them are ordered, repeated or cut. An edit made through one draft returns the
 * change it has already applied there, and the tests feed such changes, or a whole `state()`, to
 * other drafts through `apply`. Expected ids are written out because a fresh draft counts from 1
 * and gives each code point the next number. The last test does the same with random edits.
 */
import { seededRandom } from "@zanvo/zoda/testing/seededRandom";
import { expect, test } from "vitest";
import { readDraftChange, SharedDraft, type SharedDraftChange } from "./sharedDraft";

/**
 * Nulls are skipped because `type` and `seed` return null when there is nothing to change.
 */
function replicaOf(...changes: (SharedDraftChange | null)[]): SharedDraft {
  const draft = new SharedDraft("copy");
  for (const change of changes) if (change) draft.apply(change);
  return draft;
}

test("an edit is one replacement, counted in code points", () => {
  const draft = new SharedDraft("a");
  draft.type("h😀llo");
  // The first text took ids 1 to 5, with the emoji as one. The prefix matches up to id 3, so 4 and
  // 5 go and "p" becomes 6.
  expect(draft.type("h😀lp")).toEqual({
    runs: [{ after: [3, "a"], id: [6, "a"], text: "p" }],
    gone: [[4, "a", 2]],
    files: [],
  });
  expect(draft.type("h😀lp")).toBeNull();
});

test("changes that arrive before what they refer to take effect later", () => {
  const draft = new SharedDraft("a");
  const changes = ["hello", "hello world", "hell world!"].map((text) => draft.type(text));
  // Reversed, the last edit comes first: its run waits for id 4, and its deletions of 5 to 11 are
  // remembered for characters still to come.
  expect(replicaOf(...changes.toReversed()).text()).toBe("hell world!");
  const incomplete = replicaOf(...changes.slice(1));
  // The runs still waiting for "hello" must be part of the state, or this second replica could
  // never place them.
  expect(replicaOf(incomplete.state(), ...changes.slice(0, 1)).text()).toBe("hell world!");
});

test("the whole state rebuilds the text without carrying what was deleted", () => {
  const draft = new SharedDraft("a");
  draft.type("my password is hunter2.");
  draft.type("my password is .");
  expect(JSON.stringify(draft.state())).not.toContain("hunter");
  // The final "." is anchored on a deleted character, so the seven removed ones must travel as
  // blanks. Applying the state twice adds nothing, as known ids are skipped.
  expect(replicaOf(draft.state(), draft.state()).text()).toBe("my password is .");
});

test("windows that seed the same text show it once, also after it was deleted", () => {
  const [left, right] = [new SharedDraft("a"), new SharedDraft("b")];
  const seedBoth = () => {
    // Both seeds are made before either is exchanged, since a draft that already shows text
    // refuses to seed.
    const seeds = [left.seed("abc"), right.seed("abc")];
    for (const seed of seeds) if (seed) for (const draft of [left, right]) draft.apply(seed);
    expect([left.text(), right.text()]).toEqual(["abc", "abc"]);
    return seeds[0]?.runs[0]?.id;
  };
  expect(seedBoth()).toEqual([1, "seed-7aigaz-3"]);
  expect(left.seed("other")).toBeNull();
  left.type("");
  right.apply(left.state());
  // Ids 1 to 3 are dead by now, so the next block of three starts at 4.
  expect(seedBoth()).toEqual([4, "seed-7aigaz-3"]);
});

test("the latest write of an attachment wins everywhere, and moves it last", () => {
  const [left, right] = [new SharedDraft("a"), new SharedDraft("b")];
  const changes = [left.file("x", { n: 1 }), left.file("y", { n: 2 }), left.file("z", { n: 3 })];
  right.apply(left.state());
  // Both writes of "x" get counter 4, and the tie goes to the greater site, "b". The removal of
  // "z" has counter 5 and stays recorded, so the older write cannot revive it when it arrives
  // afterwards.
  changes.push(left.file("x", null), right.file("x", { n: 4 }), left.file("z", null));
  for (const order of [changes, changes.toReversed()]) {
    expect(replicaOf(...order).attachments()).toEqual([{ n: 2 }, { n: 4 }]);
  }
});

test("a very large paste does not overflow the stack", () => {
  const draft = new SharedDraft();
  draft.type("<>");
  draft.type(`<${"x".repeat(150_000)}>`);
  expect(draft.text()).toHaveLength(150_002);
}, 60_000);

test("malformed and oversized entries are dropped from a change", () => {
  // Each bad entry below spoils one of these valid ones in a single respect.
  const run = { after: null, id: [1, "a"], text: "ok" };
  const file = { key: "k", version: [1, "a"], item: {} };
  const removedFile = { ...file, item: null };
  const badRuns = [
    { id: 1 },
    { id: [1, 2] },
    { id: [2 ** 53, "a"] },
    { after: "a" },
    { text: 5 },
    { blank: 1 },
    { text: "", blank: -1 },
    { text: "", blank: 1e12 },
  ];
  const badFiles = [{ key: 1 }, { version: [0, "a"] }, { item: "text" }];
  // The budget is for the whole change, so the second of two large spans is dropped.
  const large = [9, "a", 2 ** 21 - 1];
  const change = readDraftChange({
    runs: [null, ...badRuns.map((fields) => ({ ...run, ...fields })), run],
    gone: [[1, "a", 1e12], [1.5, "a", 1], [1, "a", "1"], null, large, large],
    files: [null, ...badFiles.map((fields) => ({ ...file, ...fields })), file, removedFile],
  });
  expect(change).toEqual({ runs: [run], gone: [large], files: [file, removedFile] });
  expect(readDraftChange({ runs: [], gone: [] })).toBeNull();
});

test("an emoji that arrives as two keystrokes does not shift the ids of what follows", () => {
  const draft = new SharedDraft("a");
  for (const text of ["\ud83d", "😀", "😀ok"]) draft.type(text);
  // Were the two halves kept as separate characters, the state would join them into one code
  // point, and this deletion of "k" would hit "o" in the original.
  draft.apply(replicaOf(draft.state()).type("😀o") ?? draft.state());
  expect(draft.text()).toBe("😀o");
});

test("repeated letters and partly known states neither lose nor double a character", () => {
  for (let seed = 1; seed <= 50; seed += 1) {
    const random = seededRandom(seed);
    const drafts = ["a", "b", "c"].map((site) => new SharedDraft(site));
    const changes: (SharedDraftChange | null)[] = [];
    for (let step = 0; step < 40; step += 1) {
      const draft = random.pick(drafts);
      const letters = Array.from(draft.text());
      const typed = random.pick(["", "x", "xx", "xy"]);
      // With so few letters the edit found by `type` may sit elsewhere than this one, so only the
      // resulting text is compared.
      letters.splice(random.below(letters.length + 1), random.below(4), typed);
      changes.push(draft.type(letters.join("")));
      expect(draft.text(), `seed ${seed}`).toBe(letters.join(""));
      random.pick(drafts).apply(draft.state());
    }
    // Merging the final states must give the same runs, blanks included, as replaying every single
    // change.
    const fromStates = replicaOf(...drafts.map((draft) => draft.state()));
    expect(fromStates.state().runs, `seed ${seed}`).toEqual(replicaOf(...changes).state().runs);
  }
});
