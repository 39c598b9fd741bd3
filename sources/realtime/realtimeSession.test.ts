/*
 * Exercises the realtime session and its cursor store against a scripted list of pages instead of
 * a server. Each test states what the next fetches return, drives the session by replays, wakes or
 * single envelopes, and checks the applied ids, the cursor and the callbacks. The order of calls
 * matters, since every fetch uses up one scripted page and the session remembers the ids it has
 * seen.
 */
import { PublicApiError } from "@zanvo/zoda/server/publicApi";
import { expect, test, vi } from "vitest";
import {
  createCursorStore,
  createMemoryStorage,
  createRealtimeSession,
  type DurableEventPage,
  type RealtimeSessionOptions,
} from "./realtimeSession";

/** Creates a session that fetches these pages in turn; an Error simulates a failed request. */
function sessionOver(
  pages: readonly (DurableEventPage | Error | undefined)[],
  options: Partial<RealtimeSessionOptions> = {},
) {
  // Copied because `shift` consumes it. Once it is empty, further fetches return undefined.
  const left = [...pages];
  const fetchEvents = vi.fn(async (_query: { cursor: string | null; limit: number }) => {
    const page = left.shift();
    if (page instanceof Error) throw page;
    return page;
  });
  const applied: string[] = [];
  const onEvent = vi.fn((event: { eventId: string }) => {
    applied.push(event.eventId);
  });
  const onUnknown = vi.fn();
  // `options` comes last so that a test can replace `onEvent`; `applied` then stays empty.
  const session = createRealtimeSession({ fetchEvents, onEvent, onUnknown, ...options });
  return { session, fetchEvents, applied, onUnknown };
}

const event = (eventId: string, type?: string) => ({ eventId, type });
const expired = new PublicApiError(410, {}, "req", null);

// Four calls make three fetches: the wake for "2" is answered from the remembered ids. The wake
// for "3" fetches the second page, where "2" is skipped and "3" applied. That page has no
// `nextCursor`, so the cursor stays at "7".
test("events are applied once, page after page", async () => {
  const { session, fetchEvents, applied } = sessionOver([
    { events: [event("1"), event("2")], nextCursor: 7 },
    { events: [event("2"), event("3")] },
    undefined,
  ]);
  await session.replay();
  expect(session.getCursor()).toBe("7");
  expect(await session.ingestWake({ eventId: "2" })).toEqual({
    applied: false,
    reason: "duplicate",
  });
  expect(await session.ingestWake({ payload: { eventId: "3" } })).toEqual({ applied: true });
  expect(await session.replay()).toEqual({ events: [], nextCursor: "7" });
  expect(applied).toEqual(["1", "2", "3"]);
  expect(fetchEvents.mock.calls.map(([query]) => query)).toEqual([
    { cursor: null, limit: 200 },
    { cursor: "7", limit: 200 },
    { cursor: "7", limit: 200 },
  ]);
});

test("an expired cursor is reset and triggers a resync", async () => {
  const onResync = vi.fn();
  const page = { events: [event("1")], nextCursor: "c1" };
  // The two failures cover two ways to recognise an expired cursor: the status 410 and the
  // `cursor_expired` code.
  const { session, fetchEvents, applied } = sessionOver(
    [page, expired, page, Object.assign(new Error(), { zoda: "cursor_expired" })],
    { onResync },
  );
  await session.replay();
  expect(await session.replay()).toEqual({ events: [], expired: true, reason: "cursor_expired" });
  expect(onResync.mock.calls).toEqual([[{ reason: "cursor_expired" }]]);
  // Expiry also cleared the remembered ids, so the same page is applied a second time.
  await session.replay();
  expect(fetchEvents.mock.lastCall?.[0].cursor).toBeNull();
  expect(applied).toEqual(["1", "1"]);
  // A wake that names no event cannot be a duplicate, so it fetches.
  expect(await session.ingestWake({})).toMatchObject({ applied: false, expired: true });
});

test("any other failure reaches the caller and changes nothing", async () => {
  // A page without events still advances the cursor.
  const { session } = sessionOver([{ nextCursor: "c1" }, new PublicApiError(500, {}, "req", null)]);
  await session.replay();
  await expect(session.replay()).rejects.toThrow("HTTP 500");
  expect(session.getCursor()).toBe("c1");
});

test("events that cannot be applied are reported to onUnknown", () => {
  const failure = new Error("no such screen");
  const onEvent = vi.fn(() => {
    throw failure;
  });
  const { session, onUnknown } = sessionOver([], {
    onEvent,
    applicationId: "app.zanvo-workflow-designer",
  });
  expect(session.ingestEnvelope({ eventId: "" })).toBe(false);
  expect(session.ingestEnvelope(event("1", "suite.notification"))).toBe(false);
  // The id was remembered before its type was refused, so this is a duplicate and is not reported
  // again.
  expect(session.ingestEnvelope(event("1"))).toBe(false);
  expect(onEvent).not.toHaveBeenCalled();
  // An event without a type passes the filter. The result is true even though `onEvent` throws,
  // because the event counts as handled and will not be retried.
  expect(session.ingestEnvelope(event("2"))).toBe(true);
  expect(session.ingestEnvelope(event("3", "execution.updated"))).toBe(true);
  expect(onUnknown.mock.calls).toEqual([
    [{ eventId: "" }],
    [event("1", "suite.notification")],
    [event("2"), failure],
    [event("3", "execution.updated"), failure],
  ]);
});

test("the cursor is persisted, and a failing storage loses only the cursor", () => {
  const storage = createMemoryStorage();
  createCursorStore({ storage }).persist(12);
  // A second store on the same storage finds the cursor, and the number comes back as text.
  expect(createCursorStore({ storage }).load()).toBe("12");
  createCursorStore({ storage }).persist("");
  expect(storage.getItem("zanvo.events.cursor")).toBeNull();

  const full = () => {
    throw new Error("full");
  };
  const failing = createCursorStore({
    storage: { getItem: full, setItem: full, removeItem: full },
  });
  failing.persist("c1");
  expect(failing.load()).toBeNull();
});
