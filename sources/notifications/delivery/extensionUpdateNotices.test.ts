/*
 * Checks that only one of two simultaneous claims announces an extension update and that a
 * dismissal is stored, then tests the key-value client underneath. The first tests hand in an
 * in-memory persistence. The later ones open a fresh account whose `answer` callback plays the
 * server, so the default persistence and the client's retries run too. Some answers switch the
 * account in the middle of a request, to show that nothing crosses over.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { openFreshAccount } from "../testing/freshNotifications";
import {
  claimExtensionUpdateNotice,
  dismissExtensionUpdateNotice,
  EXTENSION_UPDATE_NOTICE_KEY,
  EXTENSION_UPDATE_NOTIFICATION_CATEGORY,
  parseNoticeState,
} from "./extensionUpdateNotices";
import { markNotificationRead, recordNotification } from "./inAppNotifications";
import { type KvItem, kvGet, kvGetOptional, kvSet } from "./keyValueClient";

/**
 * The methods work on the returned object itself, so a test can inspect `item` and `mirror` after
 * a call or replace a method with `Object.assign`. A given value starts at version 0.
 */
function memoryPersistence(value?: string) {
  const persistence = {
    item: (value ? { key: "k", value, version: 0 } : null) as KvItem | null,
    mirror: null as string | null,
    read: async (): Promise<KvItem | null> => persistence.item,
    async write(text: string, version: number) {
      // A missing item counts as version -1. Two writers that both read null both send -1: the
      // first stores version 0, and the second compares -1 with 0 and throws.
      if (version !== (persistence.item?.version ?? -1)) throw new Error("conflict");
      persistence.item = { key: "k", value: text, version: version + 1 };
    },
    readLocal: (): string | null => persistence.mirror,
    writeLocal(text: string) {
      persistence.mirror = text;
    },
  };
  return persistence;
}

// `__proto__` checks that an id stays an ordinary own key while the state is parsed, copied and
// written again.
test.each(["ext", "__proto__"])(
  "of two claims for %s at once one wins, and a newer version can be claimed again",
  async (id) => {
    const store = memoryPersistence();
    const claim = (version: string) => claimExtensionUpdateNotice(id, version, store, 10);
    const notices = () => Object.values(parseNoticeState(store.item?.value).notices);
    // The loser's first write conflicts. Its second attempt reads the 2.0 notice, finds nothing to
    // change and resolves to false.
    expect(await Promise.all([claim("2.0"), claim("2.0")])).toEqual([true, false]);
    // Ignored because 2.0 is stored, so `dismissedAt` below is 20 and not 15.
    await dismissExtensionUpdateNotice(id, "1.0", store, 15);
    await dismissExtensionUpdateNotice(id, "2.0", store, 20);
    expect(notices()).toEqual([{ latestVersion: "2.0", notifiedAt: 10, dismissedAt: 20 }]);
    expect(await claim("3.0")).toBe(true);
    expect(notices()).toEqual([{ latestVersion: "3.0", notifiedAt: 10 }]);
  },
);

// Both cases count as unavailable: a rejecting read uses up the attempts, while format version 2
// ends the loop at the first read.
test.each([
  ["an unreachable server", { read: () => Promise.reject(new Error("offline")) }],
  ["a record of a newer version", {}],
])("with %s the claim uses the mirror and writes nothing", async (_name, overrides) => {
  const store = Object.assign(memoryPersistence('{"version":2,"entries":[1]}'), overrides);
  expect(await claimExtensionUpdateNotice("ext", "2.0", store)).toBe(true);
  expect(await claimExtensionUpdateNotice("ext", "2.0", store)).toBe(false);
  expect(store.item?.version).toBe(0);
});

/** A key-value server that holds one item. */
function keyValueServer() {
  let item: KvItem | null = null;
  return {
    notices: () => parseNoticeState(item?.value).notices,
    answer(_path: string, { body }: RequestInit): Response {
      if (!body) return item ? Response.json(item) : new Response(null, { status: 404 });
      const [{ key, value, version }] = JSON.parse(String(body)).mutations;
      expect([key, version]).toEqual([EXTENSION_UPDATE_NOTICE_KEY, item?.version ?? -1]);
      item = { key, value, version: version + 1 };
      return Response.json({ success: true, results: [item] });
    },
  };
}

test("a claim is stored in the account, and reading its notification dismisses it there", async () => {
  const { answer, notices } = keyValueServer();
  await openFreshAccount({ answer });
  expect(await claimExtensionUpdateNotice("ext", "2.0")).toBe(true);
  expect(await claimExtensionUpdateNotice("ext", "2.0")).toBe(false);
  recordNotification({
    id: "update",
    title: "An update is available",
    kind: "info",
    category: EXTENSION_UPDATE_NOTIFICATION_CATEGORY,
    data: { extensionId: "ext", latestVersion: "2.0" },
  });
  markNotificationRead("update");
  // Reading the notification starts the dismissal without waiting for it, so the stored value has
  // to be polled.
  await vi.waitFor(() => expect(notices().ext?.dismissedAt).toBeGreaterThan(0));
});

test("a claim that spans an account switch leaves nothing in the next account", async () => {
  const next = keyValueServer();
  await openFreshAccount({
    // The switch happens while the first read is pending. The 404 then reads as null, and the
    // account check stops the write that would follow.
    async answer() {
      await openFreshAccount({ answer: next.answer });
      return new Response(null, { status: 404 });
    },
  });
  await claimExtensionUpdateNotice("ext", "2.0");
  expect(next.notices()).toEqual({});
  expect(await claimExtensionUpdateNotice("ext", "2.0")).toBe(true);
});

test("a conflict that shows our own value is a success only on a retry", async () => {
  const conflict = () =>
    Response.json(
      { success: false, errors: [{ key: "k", value: "v", version: 4, error: "version-mismatch" }] },
      { status: 409 },
    );
  // The first `kvSet` takes one response, since a conflict on attempt 1 is returned and not
  // retried. The second takes the 500, then on attempt 2 the conflict, whose value "v" equals its
  // own.
  const responses = [conflict(), new Response(null, { status: 500 }), conflict()];
  await openFreshAccount({ answer: () => responses.shift() ?? Response.error() });
  await expect(kvSet(null, "k", "v")).rejects.toThrow(
    'Failed to set key "k": version-mismatch (current version: 4)',
  );

  vi.useFakeTimers();
  onTestFinished(() => {
    vi.useRealTimers();
  });
  const retried = kvSet(null, "k", "v");
  // Skips the 120 ms wait before the second attempt.
  await vi.runAllTimersAsync();
  expect(await retried).toBe(4);
});

test("a missing key reads as null, also when a longer key begins with it", async () => {
  const item = { key: "a/bc", value: "v", version: 1 };
  await openFreshAccount({
    // The slash in the key must arrive as %2F, or the answer is a 500. The prefix search returns
    // "a/bc" even for "a/b", so only an exact comparison of keys gives null.
    answer: (path) =>
      path.startsWith("/v1/kv?")
        ? Response.json({ items: [item] })
        : new Response(null, { status: path === "/v1/kv/a%2Fb" ? 404 : 500 }),
  });
  expect(await kvGet(null, "a/b")).toBeNull();
  expect(await kvGetOptional(null, "a/b")).toBeNull();
  expect(await kvGetOptional(null, "a/bc")).toEqual(item);
});

test("a failed write is not retried in the next account", async () => {
  const next = vi.fn(() => Response.json({}));
  await openFreshAccount({
    async answer() {
      await openFreshAccount({ answer: next });
      return new Response(null, { status: 503 });
    },
  });
  vi.useFakeTimers();
  onTestFinished(() => {
    vi.useRealTimers();
  });
  // The handler is attached at once, because the promise rejects while the timers run, before the
  // test awaits it.
  const outcome = kvSet(null, "k", "v").catch((error) => error.message);
  await vi.runAllTimersAsync();
  expect(next).not.toHaveBeenCalled();
  expect(await outcome).toBe("Failed to mutate KV values: 503");
});
