/*
 * Checks the history of accepted updates and the rules that compare a running UI with it. The
 * history tests write raw text into the in-memory secure store or record through the registry,
 * then read the result back from either side. The other tests are pure: each starts from one valid
 * update or launch and changes a single thing to see it accepted or refused.
 */
import { randomUUID } from "node:crypto";
import { memorySecureItems } from "@zanvo/zoda/platform/secureStore/index.memory";
import { beforeEach, expect, test } from "vitest";
import {
  canRecoverUnregisteredMobileUiLaunch,
  clearVerifiedMobileUiUpdate,
  createVerifiedMobileUiUpdate,
  type MobileUiUpdateSource,
  readVerifiedMobileUiUpdate,
  recordVerifiedMobileUiUpdate,
  type VerifiedMobileUiUpdate,
  verifyLaunchedMobileUiUpdate,
} from "./mobileUiUpdateRegistry";

/**
 * The item under which the registry keeps its history. The tests use it to plant text that the
 * registry itself would not write.
 */
const ITEM = "zanvo.verified-mobile-ui-update.v1";
const runtimeVersion = "1.0.0";
/**
 * The repeated letters give the commit and the digest their full length, which the registry
 * checks; a one-letter commit is refused further down.
 */
const feed = {
  kind: "published-feed",
  sourceSha: "a".repeat(40),
  componentDigest: "b".repeat(64),
  desktopVersion: "1.0.0",
} as const;
const computer: MobileUiUpdateSource = { kind: "paired-backend", serverIdentity: "computer" };

/**
 * Declares API version 1 by default, because a registration from the published feed is invalid
 * with any other.
 */
function registration(
  updateId: string,
  source: MobileUiUpdateSource = computer,
): VerifiedMobileUiUpdate {
  return { schemaVersion: 1, updateId, runtimeVersion, mobileUiApiVersion: 1, source };
}

/**
 * Creates the map if there is none and puts it back, so the tests and the registry work on the
 * same one.
 */
function items(): Map<string, string> {
  const service = memorySecureItems.get("") ?? new Map<string, string>();
  memorySecureItems.set("", service);
  return service;
}

/**
 * Reads the stored text itself, so it shows what was written and in which order, before the
 * filtering that happens on reading.
 */
function storedIds(): string[] {
  const { updates } = JSON.parse(items().get(ITEM) ?? "{}");
  return updates.map(({ updateId }: VerifiedMobileUiUpdate) => updateId);
}

beforeEach(() => items().clear());

test("the history keeps sixteen entries, newest first and without duplicates", async () => {
  const ids = Array.from({ length: 20 }, () => randomUUID());
  const updates = ids.map((id) => registration(id));
  // One invalid entry stands before twenty valid ones. It is filtered out before the list is cut,
  // so it takes none of the sixteen places.
  items().set(ITEM, JSON.stringify({ schemaVersion: 2, updates: [{ updateId: "?" }, ...updates] }));
  expect(await readVerifiedMobileUiUpdate()).toEqual(registration(ids[0] as string));
  // Index 16 is the seventeenth valid entry, the first one beyond the limit.
  expect(
    await readVerifiedMobileUiUpdate({ updateId: ids[16] as string, runtimeVersion }),
  ).toBeNull();

  const newest = randomUUID();
  // The same update in capitals. It has to count as a repeat of the sixth entry although the text
  // differs.
  const repeated = (ids[5] as string).toUpperCase();
  // Both recordings start at once. They run one after the other in the order of the calls, so
  // neither overwrites the other's entry.
  await Promise.all([newest, repeated].map((id) => recordVerifiedMobileUiUpdate(registration(id))));
  // Adding the newest leaves it and ids 0 to 14, sixteen in all. Adding the repeated one puts it
  // in front and drops the old id 5, which gives 2 + 14 = 16 again. The capitals remain because
  // the newer entry wins.
  expect(storedIds()).toEqual([repeated, newest, ...ids.slice(0, 15).filter((_, at) => at !== 5)]);

  await clearVerifiedMobileUiUpdate();
  expect(await readVerifiedMobileUiUpdate()).toBeNull();
});

test("one update from two sources counts twice and is found by either", async () => {
  const updateId = randomUUID();
  await recordVerifiedMobileUiUpdate(registration(updateId, computer));
  await recordVerifiedMobileUiUpdate(registration(updateId, feed));
  const query = { updateId: updateId.toUpperCase(), runtimeVersion };
  // No source is asked for, so the entry recorded last is found. Naming the computer in the next
  // query reaches the older one.
  expect((await readVerifiedMobileUiUpdate(query))?.source).toEqual(feed);
  expect((await readVerifiedMobileUiUpdate({ ...query, source: computer }))?.source).toEqual(
    computer,
  );
  const other = { kind: "paired-backend", serverIdentity: "other" } as const;
  // Each change spoils one part of a query that otherwise matches: the server, one field of the
  // published source, or the runtime.
  for (const change of [
    { source: other },
    { source: { ...feed, componentDigest: "c".repeat(64) } },
    { runtimeVersion: "1.0.1" },
  ]) {
    expect(await readVerifiedMobileUiUpdate({ ...query, ...change })).toBeNull();
  }
  // A launch may have no update ID. That matches nothing, rather than falling back to the newest
  // entry.
  expect(await readVerifiedMobileUiUpdate({ updateId: null, runtimeVersion })).toBeNull();
});

test.each([
  ["one bare registration of an older client", JSON.stringify(registration(randomUUID())), true],
  ["text that is no JSON", "{", false],
  ["something else", '{"schemaVersion":3}', false],
])("%s is read without throwing", async (_what, text, isFound) => {
  // Replaces the stored text directly. A single registration without a list around it still counts
  // as a history of one.
  items().set(ITEM, text);
  expect((await readVerifiedMobileUiUpdate()) !== null).toBe(isFound);
});

const id = randomUUID();
const metadata = { mobileUiApiVersion: 1 };
const manifest = { id, runtimeVersion, metadata };
/**
 * The casts widen the types so that the rows below can put in other ids and malformed manifests.
 */
const update = { updateId: id as string, runtimeVersion, manifest: manifest as object };

// Each row gives the change and part of the expected message. An ID that differs only in case is
// refused here, although stored updates are compared without regard to case. A version of null
// counts as declared and is invalid, unlike a missing one. The 257 characters are one more than a
// server identity may have.
test.each<[string, Partial<Parameters<typeof createVerifiedMobileUiUpdate>[0]>, string]>([
  ["another id", { updateId: id.toUpperCase() }, "does not match the downloaded update."],
  [
    "an API version of null",
    { manifest: { ...manifest, metadata: { mobileUiApiVersion: null } } },
    "The downloaded mobile UI declares an invalid API version.",
  ],
  [
    "a published source and no API version",
    { manifest: { ...manifest, metadata: {} }, source: feed },
    "A published mobile UI must use the signed API v1 manifest.",
  ],
  [
    "a blank server identity",
    { source: { kind: "paired-backend", serverIdentity: "   " } },
    "Invalid paired-backend mobile UI source identity.",
  ],
  [
    "a long server identity",
    { source: { kind: "paired-backend", serverIdentity: "s".repeat(257) } },
    "Invalid paired-backend mobile UI source identity.",
  ],
  [
    "a short commit",
    { source: { ...feed, sourceSha: "a" } },
    "Invalid published mobile UI source identity.",
  ],
])("no registration is made for %s", (_what, change, message) => {
  // A string given to toThrow needs to be only a part of the message, so the first row can leave
  // out its beginning.
  expect(() => createVerifiedMobileUiUpdate({ ...update, source: computer, ...change })).toThrow(
    message,
  );
});

test("an update that declares no API version is registered without one", () => {
  // Takes the metadata out and keeps the rest, so the manifest has no version and no place for
  // one.
  const { metadata: _, ...bare } = manifest;
  const created = createVerifiedMobileUiUpdate({ ...update, source: computer, manifest: bare });
  expect(created.mobileUiApiVersion).toBeNull();
});

/**
 * A launch that passes. Its manifest has the ID in capitals, so the tests built on it also show
 * that case is ignored there.
 */
const launch = {
  development: false,
  updatesEnabled: true,
  isEmbeddedLaunch: false,
  updateId: id,
  runtimeVersion,
  manifest: { ...manifest, id: id.toUpperCase() } as unknown,
  registration: registration(id) as VerifiedMobileUiUpdate | null,
};

test("a launch is verified only against its own update's registration", () => {
  expect(verifyLaunchedMobileUiUpdate(launch)).toEqual({
    status: "verified",
    registration: launch.registration,
  });
  // Development is decided before anything else is looked at, so no registration comes back.
  expect(verifyLaunchedMobileUiUpdate({ ...launch, development: true }).status).toBe("development");
  const otherIdentity =
    "The launched update does not match its accepted runtime and update identity.";
  const otherApi = "The launched update does not match its accepted mobile UI API version.";
  // Stands for an update accepted without a version. It is valid in itself and matches only a
  // launch whose metadata also lacks one.
  const withoutVersion = { ...registration(id), mobileUiApiVersion: null };
  // The last three rows differ only in how the version fails to match: the manifest declares 1
  // where null was accepted, it has no metadata at all, or it declares null itself. A declared
  // null is not the same as a missing version.
  const refusals: [Partial<typeof launch>, string | RegExp][] = [
    [{ updatesEnabled: false }, /not enabled/],
    [{ isEmbeddedLaunch: true }, "The full app did not start from a downloaded mobile UI update."],
    [{ registration: null }, "No accepted mobile UI update is registered for this installation."],
    [{ registration: registration(randomUUID()) }, otherIdentity],
    [{ runtimeVersion: "1.0.1" }, otherIdentity],
    [{ registration: { ...registration(id), runtimeVersion: "1.0.1" } }, otherIdentity],
    [{ manifest: [] }, otherIdentity],
    [{ registration: withoutVersion }, otherApi],
    [{ manifest: { id, runtimeVersion }, registration: withoutVersion }, otherApi],
    [
      {
        manifest: { id, runtimeVersion, metadata: { mobileUiApiVersion: null } },
        registration: withoutVersion,
      },
      otherApi,
    ],
  ];
  // A text must equal the reason in full, while a pattern may match a part of it.
  for (const [change, reason] of refusals) {
    expect(verifyLaunchedMobileUiUpdate({ ...launch, ...change })).toEqual({
      status: "invalid",
      reason: typeof reason === "string" ? reason : expect.stringMatching(reason),
    });
  }
});

// Missing metadata is no obstacle here, although verification refuses such a launch even against a
// registration without a version. A version other than 1 does rule it out.
test.each<[string, Partial<typeof launch>, boolean]>([
  ["of API version 1", {}, true],
  ["without metadata", { manifest: { id, runtimeVersion } }, true],
  ["of API version 2", { manifest: { ...manifest, metadata: { mobileUiApiVersion: 2 } } }, false],
  ["of the package itself", { isEmbeddedLaunch: true }, false],
  ["of another update", { updateId: randomUUID() }, false],
])("an unregistered launch %s may be registered: %s", (_what, change, expected) => {
  expect(canRecoverUnregisteredMobileUiLaunch({ ...launch, ...change })).toBe(expected);
});
