/*
 * Checks the settled read cache: how long results live, what keeps them out, and which paths and
 * events drop them. Most tests read through a counter whose result is the number of reads so far,
 * so a repeated number means a cache hit and a higher one a new read. Time is faked, and the cache
 * itself is shared by the whole module, so every test has to leave it empty.
 */
import { clearDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { emitControlInvalidation } from "@zanvo/zoda/realtime/controlInvalidation";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  invalidateSettledReads,
  raceAbort,
  readSettled,
  type SettledReadGroup,
  settledGroupsInvalidatedByWrite,
  settledReadGroup,
} from "./settledReads";

let reads = 0;
/**
 * Returns 1 on the first run, 2 on the second and so on, which makes the result itself show
 * whether the cache was used.
 */
const count = async (): Promise<number> => {
  reads += 1;
  return reads;
};

// Fake timers also replace Date.now, which the cache uses to measure age.
beforeEach(() => {
  reads = 0;
  vi.useFakeTimers();
});

afterEach(() => {
  vi.useRealTimers();
  // Without this, an entry could outlive its test: two tests read "/usage" and would share it.
  invalidateSettledReads();
  clearDefaultZanvoZodaHost();
});

test("a result is cached for its group's lifetime", async () => {
  // Both groups use one path and therefore one entry; the group asked for decides whether it is
  // still fresh.
  const read = (group: SettledReadGroup) => readSettled(group, "/models", count);
  // The second call joins the first while it is still running, so the counter runs once.
  expect(await Promise.all([read("llm"), read("llm")])).toEqual([1, 1]);
  vi.advanceTimersByTime(29_999);
  expect(await read("account")).toBe(1);
  vi.advanceTimersByTime(1);
  expect(await read("llm")).toBe(1);
  // At exactly 30,000 ms the entry is too old for "account" but not for "llm". The new read
  // replaces it and restarts the clock, so "llm" gets 2 for the next 299,999 ms and 3 one
  // millisecond later.
  expect(await read("account")).toBe(2);
  vi.advanceTimersByTime(299_999);
  expect(await read("llm")).toBe(2);
  vi.advanceTimersByTime(1);
  expect(await read("llm")).toBe(3);
});

test("failures and results rejected by shouldCache are not cached", async () => {
  const read = (shouldCache = true) =>
    readSettled("usage", "/usage", count, { shouldCache: () => shouldCache });
  await expect(
    readSettled("usage", "/usage", () => Promise.reject(new Error("offline"))),
  ).rejects.toThrow("offline");
  // The refused result 1 still reaches its caller but is dropped, so the next read gives 2, and
  // that one is kept.
  expect(await read(false)).toBe(1);
  expect(await read()).toBe(2);
  expect(await read()).toBe(2);
});

test("a read that was in flight when its group was invalidated is not cached", async () => {
  // A placeholder until the promise below is created, which happens at once because readSettled
  // calls its read synchronously.
  let finish = (_value: number): void => undefined;
  const early = readSettled(
    "usage",
    "/usage",
    () => new Promise<number>((resolve) => (finish = resolve)),
  );
  invalidateSettledReads(["usage"]);
  expect(await readSettled("usage", "/usage", count)).toBe(1);
  // The early read ends after a newer entry has taken its key. Its own caller gets -1, but it must
  // not overwrite or remove the newer result 1.
  finish(-1);
  expect(await early).toBe(-1);
  expect(await readSettled("usage", "/usage", count)).toBe(1);
});

test("accounts and servers never see each other's results", async () => {
  const read = () => readSettled("account", "/integrations", count);
  setTestHost({ accountId: "a" });
  expect(await read()).toBe(1);
  setTestHost({ accountId: "b" });
  expect(await read()).toBe(2);
  setTestHost({ accountId: "a", serverUrl: "https://other.example" });
  expect(await read()).toBe(3);
  // Going back to the first account finds its entry again: switching separates the results without
  // dropping them.
  setTestHost({ accountId: "a" });
  expect(await read()).toBe(1);
});

// Null means that the path is not cached. The refresh parameter counts only as exactly "true",
// wherever it stands in the query, and "/v1/analytics/" needs something after its slash.
test.each([
  ["/v1/llm/models", "llm"],
  ["/v1/llm/models?refresh=truex", "llm"],
  ["/v1/llm/models?refresh=true", null],
  ["/v1/llm/models?limit=5&refresh=true&all", null],
  ["/v1/llm/models/some-model", null],
  ["/v1/integrations?x", "account"],
  ["/v1/integrations/i1", null],
  ["/v1/usage", "usage"],
  ["/v1/analytics/", null],
  ["/v1/analytics/costs/week?from=1", "usage"],
])("a read of %s belongs to group %s", (path, group) => {
  expect(settledReadGroup(path)).toBe(group);
});

// A prefix must end at a slash, a question mark or the end, so "/v1/llmx" matches nothing and
// "heartbeats" is not taken for the heartbeat.
test.each([
  ["/v1/llm/accounts/a/status", ["llm", "account"]],
  ["/v1/llmx", []],
  ["/v1/devices/phone", ["account"]],
  ["/v1/devices/self/heartbeat", []],
  ["/v1/devices/self/heartbeats", ["account"]],
  ["/v1/workspaces", []],
])("a write to %s invalidates %j", (path, groups) => {
  expect(settledGroupsInvalidatedByWrite(path)).toEqual(groups);
});

// An entities event without a type drops both groups that entities can affect, and the type is
// compared without regard to case.
test.each([
  [{ topic: "all" }, ["llm", "account", "usage", "memory"]],
  [{ topic: "memory-pack", reason: "message.ingested" }, []],
  [{ topic: "memory-pack" }, ["memory"]],
  [{ topic: "analytics" }, ["usage"]],
  [{ topic: "extensions" }, ["llm"]],
  [{ topic: "entities" }, ["llm", "account"]],
  [{ topic: "entities", entityType: "Machine" }, ["account"]],
  [{ topic: "entities", entityType: "provider-models" }, ["llm"]],
  [{ topic: "entities", entityType: "workspace" }, []],
  [{ topic: "budgets" }, []],
] as const)("the event %j invalidates %j", async (event, dropped) => {
  const groups: SettledReadGroup[] = ["llm", "account", "usage", "memory"];
  for (const group of groups) await readSettled(group, group, async () => "before");
  emitControlInvalidation(event);
  // A surviving entry still gives "before", while a dropped one is read again and gives its
  // group's name. What is left after filtering is therefore the list of dropped groups.
  const left = await Promise.all(
    groups.map((group) => readSettled<string>(group, group, async () => group)),
  );
  expect(left.filter((result) => result !== "before")).toEqual(dropped);
});

test("an abort ends only the wait, and a later rejection is not unhandled", async () => {
  const failing = Promise.reject(new Error("late"));
  // The signal is aborted before the wait starts, so its reason wins over the operation's own
  // error, and it is passed on as it is, even when it is a string.
  await expect(raceAbort(failing, AbortSignal.abort("no error"))).rejects.toBe("no error");
  // The phone's signals have no reason.
  const withoutReason = Object.defineProperty(AbortSignal.abort(), "reason", { value: undefined });
  await expect(raceAbort(failing, withoutReason)).rejects.toMatchObject({
    name: "AbortError",
    message: "The operation was aborted.",
  });
  expect(await raceAbort(count())).toBe(1);

  const leaving = new AbortController();
  // The operation has already failed when the abort comes, so its own error must be reported and
  // not the abort's reason.
  const wait = raceAbort(Promise.reject(new Error("early")), leaving.signal);
  leaving.abort("left");
  await expect(wait).rejects.toThrow("early");
});
