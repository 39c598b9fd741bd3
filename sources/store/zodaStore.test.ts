/*
 * Exercises the standalone store through its public snapshot methods, and with it the merge rules,
 * load checks, transcript changes, streaming hold and local settings behind them. Each test starts
 * from a new store and fake timers, writes through `state()`, and then reads a fresh snapshot.
 * Many expectations use `toBe` on whole snapshots, because an unchanged identity is how the store
 * shows that nothing was published. The order of calls matters in the load tests, where beginning,
 * clearing and publishing decide which request is still current.
 */
import type { SessionRow } from "@zanvo/zoda/records/session";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import type { StreamingTextEntry, ZanvoZodaStoreSnapshot } from "@zanvo/zoda/records/storeSnapshot";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import {
  LOCAL_SETTINGS_KEY,
  persistLocalSettings,
  readPersistedLocalSettings,
} from "./localSettings";
import { dismissPersistedZodaPlanReview } from "./planReviews";
import { createStandaloneZanvoZodaStore } from "./zodaStore";

/**
 * A complete owner, so a finished load records it. Its `runtimeEpoch` of 0 fits a new store and is
 * outdated once `clearAccountData` has raised the epoch to 1.
 */
const OWNER = { accountId: "a", serverUrl: "https://s", runtimeEpoch: 0, hostScopeId: "h" };

let store = createStandaloneZanvoZodaStore();
/**
 * Call this again after each write: a snapshot kept in a variable still shows the state from
 * before it.
 */
const state = () => store.getSnapshot();
const messageIds = () =>
  state()
    .sessionMessages.get("s")
    ?.messages.map(({ id }) => id);

/**
 * The number serves as id, seq and creation time, and `fields` override them: `message(3, { id:
 * "sent" })` has the id "sent" but still the seq 3.
 */
function message(seq: number, fields: Partial<StoreMessage> = {}): StoreMessage {
  return { id: `m${seq}`, seq, createdAt: seq, ...fields };
}

/**
 * Begins a load and publishes its rows at once; false means that the store refused it. The
 * publishing method is taken from the snapshot before the load begins, so it has to work on the
 * store's current state.
 */
function publishSessions(rows: SessionRow[], owner = OWNER): boolean {
  return state().applyResourceSnapshot(
    { resource: "sessions", rows },
    state().beginResourceLoad("sessions", owner),
  );
}

beforeEach(() => {
  store = createStandaloneZanvoZodaStore();
  // The fake timers also control `Date.now`, which the streaming hold compares with the time of
  // its last write.
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

describe("merging", () => {
  const held = {
    id: "s",
    metadata: { a: 1, b: [2] },
    metadataVersion: 2,
    lastMessagePreview: "hi",
  };

  // In turn: equal metadata with its keys in another order; version 1 below the held 2; nulls that
  // must not erase a time or a preview; a field that is undefined; and version -1 below the
  // default 0 of a session that never had an agent state.
  test.each<SessionRow>([
    { id: "s", metadata: { b: [2], a: 1 }, metadataVersion: 2 },
    { id: "s", metadata: { older: true }, metadataVersion: 1 },
    { id: "s", updatedAt: null, lastMessagePreview: null },
    { id: "s", thinking: undefined },
    { id: "s", agentState: { older: true }, agentStateVersion: -1 },
  ])("the row %j publishes nothing", (row) => {
    state().applySessions([held]);
    const before = state();
    state().applySessions([row]);
    expect(state()).toBe(before);
  });

  // Rows of one call build on each other. The second has version 2, which is not lower than 2, so
  // its metadata replaces the first. The third has version 1 and loses its null metadata, yet its
  // `thinking` is applied.
  test("an equal version applies, and other fields of an outdated row still merge", () => {
    state().applySessions([
      held,
      { id: "s", metadata: { c: 3 }, metadataVersion: 2 },
      { id: "s", metadata: null, metadataVersion: 1, thinking: true },
    ]);
    expect(state().sessions.get("s")).toMatchObject({
      metadata: { c: 3 },
      metadataVersion: 2,
      thinking: true,
    });
  });

  // These ids would go wrong as keys of a plain object, where "9" moves to the front and
  // "__proto__" is no ordinary key. The second call replaces, so "gone" is dropped, and the new
  // "1" goes last.
  test("held sessions keep their order, whatever their ids", () => {
    state().applySessions(["constructor", "9", "gone", "__proto__"].map((id) => ({ id })));
    state().applySessions(
      ["1", "__proto__", "9", "constructor"].map((id) => ({ id })),
      true,
    );
    expect([...state().sessions.keys()]).toEqual(["constructor", "9", "__proto__", "1"]);
  });

  test("a machine's runtime state is derived anew when its activity changes", () => {
    const phase = () => state().machines.get("m")?.runtimeState?.phase;
    state().applyMachines([
      { id: "m", runtimeState: { kind: "remote", phase: "busy", updatedAt: 1 } },
    ]);
    state().applyMachines([{ id: "m", priority: 1 }]);
    expect(phase()).toBe("busy");
    // `priority` is not among the fields that the runtime state is derived from, so "busy"
    // survived it. `active` is one, and the held "busy" must then not enter the new derivation.
    state().applyMachines([{ id: "m", active: false }]);
    expect(phase()).toBe("unavailable");
  });

  // The valid row comes first on purpose: it has already been merged when "bad" throws, and must
  // still not reach the store.
  test("a workspace without an environment abandons the whole change", () => {
    const before = state();
    expect(() =>
      state().applyWorkspaces([{ id: "good", executionEnvironmentId: "e" }, { id: "bad" }]),
    ).toThrow("Workspace bad is missing executionEnvironmentId.");
    expect(state()).toBe(before);
  });
});

describe("resource loads", () => {
  // The second begin outdates the first request, so neither its rows nor its failure may touch the
  // state.
  test("only the load that began last publishes", () => {
    const first = state().beginResourceLoad("machines");
    const second = state().beginResourceLoad("machines");
    const loaded = { resource: "machines", rows: [{ id: "m" }] } as const;
    expect(state().applyResourceSnapshot(loaded, first)).toBe(false);
    state().failResourceLoad("machines", new Error("late"), first);
    // The status is "refreshing" and not "loading" because a new standalone store counts as ready
    // before its first load.
    expect(state().resourceStates.machines.status).toBe("refreshing");
    expect(state().applyResourceSnapshot(loaded, second)).toBe(true);
  });

  test("nothing begun before a clear is accepted, though generations repeat", () => {
    state().applyLocalSettings({ zoom: 2 });
    const request = state().beginResourceLoad("sessions", OWNER);
    state().clearAccountData();
    // Beginning again lets the new state reach the generation of the old request. Only the epoch,
    // 0 against 1, then keeps the old rows out.
    state().beginResourceLoad("sessions");
    expect(
      state().applyResourceSnapshot({ resource: "sessions", rows: [{ id: "s" }] }, request),
    ).toBe(false);
    expect(state().applyScopedSessions([{ id: "s" }], OWNER)).toBe(false);
    expect(state()).toMatchObject({
      accountEpoch: 1,
      isDataReady: false,
      localSettings: { zoom: 2 },
      sessions: new Map(),
    });
  });

  // In the third case even an empty unscoped write makes the store forget the recorded owner. The
  // list that follows comes from `OWNER` itself but has nothing to be compared with, so it
  // replaces the records.
  test.each<[string, boolean, () => unknown]>([
    ["the same owner", true, () => publishSessions([{ id: "s" }])],
    ["another owner", false, () => publishSessions([{ id: "s" }], { ...OWNER, accountId: "b" })],
    [
      "an owner that an unscoped write erased",
      false,
      () => [state().applySessions([]), publishSessions([{ id: "s" }])],
    ],
  ])("a list of %s keeps held fields and transcripts: %s", (_name, keeps, publish) => {
    // No later row carries `draft`, so its survival shows that the held record was merged and not
    // replaced.
    publishSessions([{ id: "s", draft: "mine" }]);
    state().appendSessionMessage("s", message(1));
    publish();
    expect(state().sessionMessages.has("s")).toBe(keeps);
    expect(state().sessions.get("s")?.draft).toBe(keeps ? "mine" : undefined);
  });

  // The empty list records `OWNER` without adding a session. The refused scope has the same epoch
  // and differs only in its account.
  test("another owner of the same epoch cannot write sessions", () => {
    publishSessions([]);
    expect(state().applyScopedSessions([{ id: "s" }], { ...OWNER, accountId: "b" })).toBe(false);
    expect(state().sessions.size).toBe(0);
  });

  test("after a clear, neither an old owner's load nor an old account snapshot publishes", () => {
    state().clearAccountData();
    expect(publishSessions([{ id: "s" }])).toBe(false);
    const account = { machines: [], workspaces: [], sessions: [{ id: "s" }] };
    // Without requests, the epoch is all that an account snapshot is checked by. Accepting epoch 1
    // also marks the data as ready, through its list of sessions.
    expect(state().applyAccountSnapshot({ ...account, epoch: 0 })).toBe(false);
    expect(state().sessions.size).toBe(0);
    expect(state().applyAccountSnapshot({ ...account, epoch: 1 })).toBe(true);
    expect(state().isDataReady).toBe(true);
  });

  // Both lists name an identical scope, but one with an empty id is never recorded, so the second
  // list finds no owner to match and drops the draft.
  test.each([{ serverUrl: "" }, { hostScopeId: "" }, { accountId: "" }])(
    "two lists whose owner has %j do not count as the same owner's",
    (fields) => {
      publishSessions([{ id: "s", draft: "mine" }], { ...OWNER, ...fields });
      publishSessions([{ id: "s" }], { ...OWNER, ...fields });
      expect(state().sessions.get("s")?.draft).toBeUndefined();
    },
  );

  // A list from a load is complete, so a session it lacks is gone. A plain `applySessions` merges
  // unless its second argument is true, and an empty merge removes nothing.
  test.each<[string, boolean, () => unknown]>([
    ["a list without it", false, () => publishSessions([])],
    ["a replacing write without it", false, () => state().applySessions([], true)],
    ["a merging write without it", true, () => state().applySessions([])],
    ["unarchiving", true, () => state().setSessionArchived("s", false)],
  ])("after %s, a session and its transcript are kept: %s", (_name, keeps, write) => {
    publishSessions([{ id: "s" }]);
    state().appendSessionMessage("s", message(1));
    write();
    expect([state().sessions.has("s"), state().sessionMessages.has("s")]).toEqual([keeps, keeps]);
  });

  test("one stale request refuses a whole account snapshot", () => {
    const { beginResourceLoad } = state();
    const requests = {
      machines: beginResourceLoad("machines"),
      workspaces: beginResourceLoad("workspaces"),
      sessions: beginResourceLoad("sessions"),
    };
    // Outdates only the workspaces request. The machines request is still current, yet its row
    // must not be published either, since an account is applied whole or not at all.
    beginResourceLoad("workspaces");
    expect(
      state().applyAccountSnapshot({
        machines: [{ id: "m" }],
        workspaces: [],
        sessions: [],
        requests,
      }),
    ).toBe(false);
    expect(state().machines.size).toBe(0);
  });
});

describe("transcripts", () => {
  test("a just-sent message survives a load that began before it, and only such a load", () => {
    // The sent message has seq 3. The first list ends at seq 2, so the message is kept after it.
    // The second list reaches 3, so its own row takes over, although neither the id nor a local id
    // matches.
    state().upsertSessionMessageByLocalId(
      "s",
      message(3, { id: "sent", localId: "l", pendingReconciliation: true }),
    );
    state().applySessionMessages("s", [message(1), message(2)]);
    expect(messageIds()).toEqual(["m1", "m2", "sent"]);
    state().applySessionMessages("s", [message(1), message(2), message(3)]);
    expect(messageIds()).toEqual(["m1", "m2", "m3"]);
  });

  // With `pendingSend` the seq does not count: m0 stays although the list already goes beyond its
  // seq of 0. Only a row with the local id "l" replaces it.
  test("an unconfirmed message stays until its local id is listed", () => {
    state().appendSessionMessage("s", message(0, { localId: "l", pendingSend: true }));
    state().applySessionMessages("s", [message(1)]);
    expect(messageIds()).toEqual(["m1", "m0"]);
    state().applySessionMessages("s", [message(1), message(2, { localId: "l" })]);
    expect(messageIds()).toEqual(["m1", "m2"]);
  });

  test("an upsert confirms the message of its local id in place", () => {
    state().applySessionMessages("s", [
      message(1, { localId: "l", text: "hi", pendingSend: true }),
      message(2),
    ]);
    state().upsertSessionMessageByLocalId("s", message(5, { localId: "l" }));
    // The text "hi" comes from the held message, since the new one has none, while id and seq come
    // from the new one. The pending mark is gone and the position is kept.
    expect(state().sessionMessages.get("s")?.messages).toEqual([
      message(5, { localId: "l", text: "hi" }),
      message(2),
    ]);
  });

  // m9 is dropped in spite of its high seq, because nothing marks it as pending. The pending
  // message has no local id, so in the last list it is recognized as the same object and not added
  // twice.
  test("only messages that await their row outlive a list, and each only once", () => {
    const pending = message(0, { pendingSend: true });
    state().applySessionMessages("s", [pending, message(9)]);
    state().applySessionMessages("s", [message(1)]);
    expect(messageIds()).toEqual(["m1", "m0"]);
    state().applySessionMessages("s", [message(1), pending]);
    expect(messageIds()).toEqual(["m1", "m0"]);
  });

  // Two missing local ids must not count as equal, or the second message would overwrite the
  // first.
  test("an upsert without a local id replaces nothing", () => {
    for (const seq of [1, 2]) state().upsertSessionMessageByLocalId("s", message(seq));
    expect(messageIds()).toEqual(["m1", "m2"]);
  });

  test("dismissing one plan review leaves another pending, and a later approval stands", () => {
    // The call counts as "completed" here even while its permission is pending, so the permission
    // alone decides whether the review is open.
    const review = (seq: number, status: string) =>
      message(seq, {
        kind: "tool-call",
        tool: {
          id: `m${seq}`,
          name: "zoda_plan_review",
          state: "completed",
          permission: { id: `m${seq}`, status },
        },
      });
    const statuses = () =>
      state()
        .sessionMessages.get("s")
        ?.messages.map(({ tool }) => tool?.permission?.status);
    state().applySessionMessages("s", [review(1, "pending"), review(2, "pending")]);
    dismissPersistedZodaPlanReview(state(), "s", "m1");
    expect(statuses()).toEqual(["canceled", "pending"]);
    // m1 is among the dismissed ids by now, but a review that comes back neither pending nor
    // running is left as it is.
    state().applySessionMessages("s", [review(1, "approved"), review(2, "pending")]);
    expect(statuses()).toEqual(["approved", "pending"]);
  });

  test("a failed reload leaves a transcript loaded", () => {
    state().applySessionMessages("s", [message(1)]);
    state().setSessionMessagesLoadState("s", { status: "error", error: "Offline." });
    expect(state().sessionMessages.get("s")).toMatchObject({
      isLoaded: true,
      messages: [message(1)],
    });
  });

  // Differs from the message id "m1", so the tests can name the review by its message or by its
  // call.
  const CALL = "zoda:plan:1";
  const planReview = message(1, {
    kind: "tool-call",
    tool: {
      id: CALL,
      name: "zoda_plan_review",
      state: "running",
      permission: { id: CALL, status: "pending" },
    },
  });

  test.each(["m1", CALL])("a plan review that is dismissed as %s stays canceled", (id) => {
    state().applySessionMessages("s", [planReview]);
    expect(dismissPersistedZodaPlanReview(state(), "s", id)).toBe(true);
    // The reload brings the review back as pending. An undefined list of dismissed ids must not
    // erase the held one, which is what cancels the review again.
    state().applySessionMessages("s", [planReview], { dismissedZodaPlanReviewIds: undefined });
    expect(state().sessionMessages.get("s")?.messages[0]?.tool).toMatchObject({
      state: "completed",
      permission: { status: "canceled" },
    });
    expect(dismissPersistedZodaPlanReview(state(), "s", id)).toBe(false);
  });

  // Both messages carry the same call id. Dismissals are remembered by message id, so m2 stays
  // pending, and the second dismissal by `CALL` finds m2 because the latest match is taken.
  test("a new plan review waits, even if its agent gives it the id of a dismissed one", () => {
    const [dismissed, next] = [planReview, { ...planReview, id: "m2" }];
    state().applySessionMessages("s", [dismissed]);
    dismissPersistedZodaPlanReview(state(), "s", CALL);
    state().applySessionMessages("s", [dismissed, next]);
    const statuses = () =>
      state()
        .sessionMessages.get("s")
        ?.messages.map(({ tool }) => tool?.permission?.status);
    expect(statuses()).toEqual(["canceled", "pending"]);
    expect(dismissPersistedZodaPlanReview(state(), "s", CALL)).toBe(true);
    expect(statuses()).toEqual(["canceled", "canceled"]);
  });

  // The answer is a later message with the same call id but another tool name. Being the latest
  // match, it shows that the review is settled, although the review's own message still says
  // pending.
  test("a plan review that another device has approved is not dismissed", () => {
    const permission = { id: CALL, status: "approved" };
    const answer = { id: CALL, name: "tool", state: "completed", permission };
    const transcript = [planReview, message(2, { kind: "tool-call", tool: answer })];
    state().applySessionMessages("s", transcript);
    expect(dismissPersistedZodaPlanReview(state(), "s", CALL)).toBe(false);
    expect(state().sessionMessages.get("s")?.messages).toEqual(transcript);
  });
});

describe("streaming text", () => {
  const shown = () => state().streamingText.get("s")?.text;
  // The defaults keep turn, thinking, model and provider equal, so successive calls continue one
  // stream unless `fields` changes one of these.
  function stream(text: string, fields: Partial<StreamingTextEntry> = {}): void {
    state().applyStreamingText("s", {
      text,
      thinking: false,
      model: null,
      providerId: null,
      turn: "t",
      seq: 0,
      updatedAt: 0,
      ...fields,
    });
  }

  test("a text leaves with its turn, and what was held back stays out", () => {
    state().applySessions([{ id: "s", turnInFlight: true }]);
    stream("a");
    stream("ab");
    // This row does not mention `turnInFlight`, so the text stays. Only the explicit false below
    // ends the turn, and running the timers then proves that "ab" is not written late.
    state().applySessions([{ id: "s", seq: 2 }]);
    expect(shown()).toBe("a");
    state().applySessions([{ id: "s", turnInFlight: false }]);
    vi.runAllTimers();
    expect(shown()).toBeUndefined();
  });

  // "a" is written at 0 ms. "ab" at 10 ms starts a timer for the remaining 70 ms, and "abc" at 50
  // ms replaces the waiting entry without restarting it. At 79 ms only `newestStreamingText` knows
  // "abc"; at 80 ms it is shown.
  test("the newest entry is published 80 ms after the last one", () => {
    stream("a");
    vi.advanceTimersByTime(10);
    stream("ab");
    vi.advanceTimersByTime(40);
    stream("abc");
    vi.advanceTimersByTime(29);
    expect([shown(), state().newestStreamingText?.("s")?.text]).toEqual(["a", "abc"]);
    vi.advanceTimersByTime(1);
    expect(shown()).toBe("abc");
  });

  // A change in any of these fields starts another stream, which must not wait. The timer of "ab"
  // has to be cleared as well, or the old text would overwrite "new" later.
  test.each([{ turn: "u" }, { thinking: true }, { model: "m" }, { providerId: "p" }])(
    "%j is published at once and discards the waiting entry",
    (fields) => {
      stream("a");
      stream("ab");
      stream("new", fields);
      expect(shown()).toBe("new");
      vi.runAllTimers();
      expect(shown()).toBe("new");
    },
  );

  test("a clock that was set back does not freeze the text", () => {
    stream("a");
    // One hour back makes the remaining wait 3,600,080 ms by calculation; the cap brings it down
    // to 80 ms.
    vi.setSystemTime(Date.now() - 3_600_000);
    stream("ab");
    vi.advanceTimersByTime(80);
    expect(shown()).toBe("ab");
  });

  // Removing the shown text is not enough in these cases: the hold must forget the session too, or
  // its timer would bring the text back.
  test.each<[string, (snapshot: ZanvoZodaStoreSnapshot) => unknown]>([
    ["a clear", (snapshot) => snapshot.applyStreamingText("s", null)],
    ["a deletion", (snapshot) => snapshot.deleteSession("s")],
    ["archiving", (snapshot) => snapshot.setSessionArchived("s", true)],
    ["unloading", (snapshot) => snapshot.unloadSessionMessages("s")],
    ["a list without the session", () => publishSessions([])],
    ["clearing the account", (snapshot) => snapshot.clearAccountData()],
  ])("a waiting entry is not written after %s", (_name, drop) => {
    stream("a");
    stream("ab");
    drop(state());
    vi.runAllTimers();
    expect(shown()).toBeUndefined();
    expect(state().newestStreamingText?.("s")).toBeNull();
  });
});

// The store changes its state before it calls listeners, so a caller that catches this error must
// not assume that its write was undone.
test("a listener's error reaches the caller after the change is in place", () => {
  store.subscribe(() => {
    throw new Error("listener");
  });
  expect(() => state().setDataReady(false)).toThrow("listener");
  expect(state().isDataReady).toBe(false);
});

test("local settings are written only when they change, and read back leniently", () => {
  const storage = { getItem: vi.fn<() => string>(), setItem: vi.fn() };
  persistLocalSettings(store, storage);
  // Notifies the subscriber while the settings object stays the same, so nothing is written. The
  // one expected call comes from `applyLocalSettings`.
  state().setDataReady(false);
  state().applyLocalSettings({ zoom: 2 });
  expect(storage.setItem.mock.calls).toEqual([[LOCAL_SETTINGS_KEY, '{"zoom":2}']]);

  const read = (stored: string) =>
    readPersistedLocalSettings({ ...storage, getItem: () => stored });
  // "[]" and "42" are valid JSON but no records, and "{" does not parse; all three are read as
  // empty settings.
  expect(['{"zoom":2}', "[]", "42", "{"].map(read)).toEqual([{ zoom: 2 }, {}, {}, {}]);
});
