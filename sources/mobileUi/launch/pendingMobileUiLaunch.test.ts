/*
 * Checks how the pending launch record is stored, read back, migrated and cleared, and how a
 * pinned candidate is validated and handed over. The tests run the real module on the in-memory
 * secure store, where a map that logs its writes stands in for the stored items. Some tests drive
 * the module and inspect the raw stored text, while others plant raw text and read it through the
 * module. Module state outlives a single test, so it is reset before each one along with the
 * items.
 */
import { memorySecureItems } from "@zanvo/zoda/platform/secureStore/index.memory";
import { beforeEach, describe, expect, test } from "vitest";
import { releaseUrl } from "../published/publishedFeed";
import {
  clearPendingMobileUiCandidateLaunch,
  clearPendingMobileUiLaunch,
  consumeVerifiedMobileUiCandidateForStartup,
  exposeVerifiedMobileUiCandidateForStartup,
  type MobileUiCandidateLaunch,
  persistPendingMobileUiLaunch,
  readPendingMobileUiCandidateLaunch,
  readPendingMobileUiLaunch,
  readPendingMobileUiRunHereIntent,
} from "./pendingMobileUiLaunch";

/**
 * The keys are spelled out here, so renaming one in the module fails these tests. A renamed key
 * would lose the launch that another release had stored.
 */
const LAUNCH = "zanvo.pending-mobile-ui-launch.v2";
const FIRST_MODE = "zanvo.pending-mobile-ui-launch.v1";
const FIRST_INTENT = "zanvo.pending-mobile-ui-run-here-intent.v1";
const FIRST_CANDIDATE = "zanvo.pending-mobile-ui-candidate-launch.v1";

const updateId = "0b6f5c1e-8a3d-4f27-9c11-5d2e7a90b34f";
/**
 * A candidate that passes every check. Its feed URL is built from the same runtime version and
 * update ID, because the schema checks the reference against both. The size and the nonce sit
 * right at their limits: the refusal cases below go one byte over and one character under.
 */
const candidate: MobileUiCandidateLaunch = {
  mode: "run-here",
  expectedUpdateId: updateId,
  expectedRuntimeVersion: "1.0.0",
  candidateFeedReference: {
    url: releaseUrl("1.0.0", updateId, "feed.json"),
    sha256: "ab".repeat(32),
    sizeBytes: 65_536,
  },
  planSha256: "cd".repeat(32),
  nonce: "n".repeat(32),
};
/**
 * The record that a clear writes. Without a mode, the intent falls back to opening a local
 * profile.
 */
const emptyRecord = {
  version: 2,
  mode: null,
  runHereIntent: "open-local-profile",
  candidateLaunch: null,
};

let items: Map<string, string>;
let writes: string[];

beforeEach(async () => {
  memorySecureItems.clear();
  // Drops the verified candidate and the write in flight, and waits for calls queued earlier. The
  // record it writes goes to a map that is replaced below, so each test starts without a launch
  // item and with no logged writes.
  await clearPendingMobileUiLaunch();
  writes = [];
  items = new (class extends Map<string, string> {
    override set(key: string, value: string): this {
      writes.push(key);
      return super.set(key, value);
    }
  })();
  memorySecureItems.set("", items);
});

/**
 * Parses the raw item, so that assertions see what was written and not what the module's readers
 * make of it.
 */
const stored = (): unknown => JSON.parse(items.get(LAUNCH) ?? "null");

describe("the pending launch", () => {
  test("keeps the stored intent for Run here and drops it for the demo", async () => {
    await persistPendingMobileUiLaunch("run-here", "create-local-account");
    // With no intent passed, the queued write takes the one from the stored record.
    await persistPendingMobileUiLaunch("run-here");
    expect(await readPendingMobileUiRunHereIntent()).toBe("create-local-account");
    // Even an intent passed explicitly is dropped here, because only Run here can create an
    // account.
    await persistPendingMobileUiLaunch("demo", "create-local-account");
    expect(stored()).toEqual({ ...emptyRecord, mode: "demo" });
  });

  test("shares one write between equal calls, but not across a clear", async () => {
    await Promise.all([
      persistPendingMobileUiLaunch("run-here"),
      persistPendingMobileUiLaunch("run-here"),
    ]);
    // The single entry also shows that reading an empty store writes no migrated record.
    expect(writes).toEqual([LAUNCH]);

    const first = persistPendingMobileUiLaunch("run-here");
    // The clear forgets the write in flight. Otherwise the third call, equal to the first, would
    // join that earlier write, and the clear would run last and leave no mode.
    const cleared = clearPendingMobileUiLaunch();
    await Promise.all([first, cleared, persistPendingMobileUiLaunch("run-here")]);
    expect(await readPendingMobileUiLaunch()).toBe("run-here");
  });

  test("a failed write rejects for its caller and does not block later calls", async () => {
    // Replaces the method on this one map only; the next test gets a new map.
    items.set = () => {
      throw new Error("The store is locked.");
    };
    const failed = persistPendingMobileUiLaunch("demo");
    // Queued before the failure is awaited, so it shows that the queue goes on after a rejected
    // task.
    const mode = readPendingMobileUiLaunch();
    await expect(failed).rejects.toThrow("The store is locked.");
    expect(await mode).toBeNull();
  });

  // A wrong version or mode empties the whole record, even if the rest is valid. In the last case
  // the mode is valid and stays, but the intent and candidate need Run here and are dropped.
  // "constructor" is a name that plain objects inherit, so a mode check by property lookup would
  // let it through.
  test.each([
    ["no JSON", "{", null],
    ["another version", JSON.stringify({ ...emptyRecord, version: 3, mode: "demo" }), null],
    ["an unknown mode", JSON.stringify({ ...emptyRecord, mode: "constructor" }), null],
    [
      "an intent and a candidate of another mode",
      JSON.stringify({
        version: 2,
        mode: "demo",
        runHereIntent: "create-local-account",
        candidateLaunch: candidate,
      }),
      "demo",
    ],
  ])("reads a stored record with %s without trusting it", async (_what, text, mode) => {
    items.set(LAUNCH, text);
    expect(await readPendingMobileUiLaunch()).toBe(mode);
    expect(await readPendingMobileUiRunHereIntent()).toBe("open-local-profile");
    expect(await readPendingMobileUiCandidateLaunch()).toBeNull();
    // Reading leaves an unusable record in place; only version 1 items make a read write.
    expect(items.get(LAUNCH)).toBe(text);
  });
});

describe("version 1 items", () => {
  test("are migrated into the record and then removed", async () => {
    items.set(FIRST_MODE, "run-here");
    items.set(FIRST_INTENT, "create-local-account");
    items.set(FIRST_CANDIDATE, JSON.stringify(candidate));
    expect(await readPendingMobileUiLaunch()).toBe("run-here");
    expect([...items.keys()]).toEqual([LAUNCH]);
    expect(stored()).toEqual({
      version: 2,
      mode: "run-here",
      runHereIntent: "create-local-account",
      candidateLaunch: candidate,
    });
  });

  test("an intent without a mode leaves the empty record", async () => {
    items.set(FIRST_INTENT, "create-local-account");
    // One leftover item is enough to trigger the migration, which writes the record and removes
    // the item, although nothing in it survives.
    expect(await readPendingMobileUiLaunch()).toBeNull();
    expect([...items.keys()]).toEqual([LAUNCH]);
    expect(stored()).toEqual(emptyRecord);
  });
});

describe("a pinned candidate", () => {
  test("is stored with its launch and can be cleared alone", async () => {
    await persistPendingMobileUiLaunch("run-here", "create-local-account", candidate);
    expect(await readPendingMobileUiCandidateLaunch()).toEqual(candidate);
    await clearPendingMobileUiCandidateLaunch();
    expect(stored()).toEqual({
      ...emptyRecord,
      mode: "run-here",
      runHereIntent: "create-local-account",
    });
  });

  const reference = candidate.candidateFeedReference;
  // The first two changes are well-formed values, but they no longer match the feed URL, which
  // still names the original update and runtime.
  test.each<[string, Partial<MobileUiCandidateLaunch>]>([
    ["another update's feed", { expectedUpdateId: updateId.replace("0b", "0c") }],
    ["another runtime's feed", { expectedRuntimeVersion: "1.0.1" }],
    ["a feed that is too long", { candidateFeedReference: { ...reference, sizeBytes: 65_537 } }],
    ["a digest in capitals", { candidateFeedReference: { ...reference, sha256: "AB".repeat(32) } }],
    ["a short nonce", { nonce: "n".repeat(31) }],
  ])("with %s is refused", async (_what, change) => {
    await expect(
      persistPendingMobileUiLaunch("run-here", undefined, { ...candidate, ...change }),
    ).rejects.toThrow("Invalid pinned mobile UI launch.");
    // Validation comes before the write is queued, so a refused candidate cannot disturb the
    // stored record.
    expect(writes).toEqual([]);
  });

  // Building the record would silently drop such a candidate, so the mismatch has to be reported
  // before that.
  test("is refused if its mode differs from the launch's", async () => {
    await expect(persistPendingMobileUiLaunch("demo", undefined, candidate)).rejects.toThrow(
      "The mobile UI candidate launch mode does not match its intent.",
    );
  });

  test("once verified, can be consumed once, and only for its own mode", async () => {
    exposeVerifiedMobileUiCandidateForStartup(candidate);
    // Persisting the same mode without a candidate keeps the verified one.
    await persistPendingMobileUiLaunch("run-here");
    expect(consumeVerifiedMobileUiCandidateForStartup("run-here")).toEqual(candidate);
    expect(consumeVerifiedMobileUiCandidateForStartup("run-here")).toBeNull();

    exposeVerifiedMobileUiCandidateForStartup(candidate);
    // Asking for the wrong mode uses the candidate up, so the right mode gets nothing afterwards.
    expect(consumeVerifiedMobileUiCandidateForStartup("demo")).toBeNull();
    expect(consumeVerifiedMobileUiCandidateForStartup("run-here")).toBeNull();

    exposeVerifiedMobileUiCandidateForStartup(candidate);
    // Persisting another mode discards the candidate before anything asks for it.
    await persistPendingMobileUiLaunch("demo");
    expect(consumeVerifiedMobileUiCandidateForStartup("run-here")).toBeNull();
  });
});
