/*
 * Runs the SignalR transport against a local HTTP server and checks event routing, the recovery of
 * missed events, and when it connects, retries and stops. Each test gets a new server and
 * transport, while the hub, the code server and the mocked app state are shared by the whole
 * module. Tests act from the server's side by sending, publishing or dropping connections, and
 * then poll until the client has caught up. Where a delay matters, only `setTimeout` and
 * `clearTimeout` are faked, so that network traffic goes on.
 */
import { setImmediate as flushPromises } from "node:timers/promises";
import { HubConnection } from "@microsoft/signalr";
import { setDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { requestJson } from "@zanvo/zoda/server/requests";
import {
  getBackgroundTaskSnapshot,
  setBackgroundTaskScope,
  subscribeBackgroundTasks,
} from "@zanvo/zoda/sync/backgroundTasks";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createCodeServer } from "../../dev/platform/codeServer";
import { createControlHub } from "../../dev/platform/controlHub";
import { answer, type RunningServer, type Service, serve } from "../../dev/platform/serve";
import { createStandaloneSignalRSyncUpdates } from "./controlHub";
import {
  type ControlInvalidationEvent,
  isControlRealtimeConnected,
  subscribeControlInvalidations,
} from "./controlInvalidation";
import { HubRetryPolicy } from "./hubRetry";
import {
  subscribeRecorderControlEvents,
  subscribeRecorderControlReady,
} from "./recorderControlEvents";

const ACCOUNT = "account-1";

/**
 * Hoisted because Vitest moves `vi.mock` above the imports, and the mock needs this object by
 * then.
 */
const app = vi.hoisted(() => ({
  active: true,
  setActive: (_active: boolean): void => undefined,
}));
vi.mock("@zanvo/zoda/platform/appState", () => ({
  isAppActive: () => app.active,
  onAppActiveChange: (listener: (active: boolean) => void) => {
    // Hands the transport's listener to the test. Calling `app.setActive` notifies that listener
    // but leaves `app.active` as it is.
    app.setActive = listener;
    return () => undefined;
  },
}));

const hub = createControlHub();
const code = createCodeServer({
  hub,
  // Only the token that the transport is given below belongs to an account; a request with any
  // other gets null.
  accountOf: (request) =>
    request.headers.get("Authorization") === "Bearer secret" ? ACCOUNT : null,
});
/** Intercepts requests before the code server. Returning null passes a request on. */
let intercept: NonNullable<Service["fetch"]> = () => null;
let server: RunningServer;
let transport: ReturnType<ReturnType<typeof createStandaloneSignalRSyncUpdates>["create"]>;
let invalidations: ControlInvalidationEvent[];
let stopListening: () => void;

beforeEach(async () => {
  intercept = () => null;
  app.active = true;
  // The arrow function looks `intercept` up for each request, so a test can replace it while the
  // server is running.
  server = await serve([{ fetch: (request) => intercept(request) }, hub, code]);
  setTestHost({ accountId: ACCOUNT });
  // The address ends in a slash here, yet the tests expect `server.origin` without one, so the
  // transport has to normalize it.
  transport = createStandaloneSignalRSyncUpdates().create({
    getAccessToken: async () => "secret",
    getServerUrl: () => `${server.origin}/`,
  });
  invalidations = [];
  const topics = ["entities", "notifications", "git-status", "workspace-files"];
  stopListening = subscribeControlInvalidations(topics, (event) => invalidations.push(event));
});

// Real timers come back first, because stopping the transport and closing the server may depend on
// them. The task scope lives outside the transport, so it is reset separately.
afterEach(async () => {
  vi.useRealTimers();
  stopListening();
  await transport.stop();
  await server.close();
  setBackgroundTaskScope({ accountId: null, runtimeEpoch: 0 });
  vi.restoreAllMocks();
});

/**
 * Polls for up to 5 seconds. While timers are faked, `vi.waitFor` also moves the fake clock a
 * little at each check, so some fake time passes during such a wait.
 */
const eventually = (check: () => void | Promise<void>) => vi.waitFor(check, 5000);
const connected = () => eventually(() => expect(isControlRealtimeConnected()).toBe(true));
const disconnected = () => eventually(() => expect(isControlRealtimeConnected()).toBe(false));

/** Returns a spy that is called for each request for the account's background tasks. */
function spyOnTaskReads() {
  const taskRead = vi.fn(() => Response.json({ tasks: [] }));
  setTestHost({ accountId: ACCOUNT, answer: taskRead });
  setBackgroundTaskScope({ accountId: ACCOUNT, runtimeEpoch: 0 });
  return taskRead;
}

test("every event is routed to its consumer", async () => {
  const [update, ephemeral, recorder, ready] = [vi.fn(), vi.fn(), vi.fn(), vi.fn()];
  const stops = [subscribeRecorderControlEvents(recorder), subscribeRecorderControlReady(ready)];
  // The same listener is registered twice, yet the update must reach it once.
  transport.onUpdate(update);
  transport.onUpdate(update);
  // Registered before the working listener, to show that an exception in one does not keep the
  // event from the next.
  const stopFailing = transport.onEphemeral(() => {
    throw new Error("A broken handler.");
  });
  transport.onEphemeral(ephemeral);
  transport.start();
  await connected();
  expect(getBackgroundTaskSnapshot().realtimeConnected).toBe(true);
  expect(ready).toHaveBeenCalledWith(server.origin);

  hub.send("account-2", { type: "sync.update", payload: "another account's" });
  hub.send(ACCOUNT, { type: "sync.update", payload: { body: { t: "new-session" } } });
  hub.send(ACCOUNT, { type: "recorder.event", payload: { state: "on" } });
  hub.send(ACCOUNT, { type: "task.upsert", payload: {} });
  hub.send(ACCOUNT, { type: "state.invalidate", payload: { topic: "entities", machineId: "m1" } });
  // A topic this client does not know goes to the ephemeral listeners and is not turned into an
  // invalidation.
  hub.send(ACCOUNT, { type: "state.invalidate", payload: { topic: "of-a-later-server" } });
  // The numeric id is not text, so the resulting invalidation carries null as its `entityId`.
  hub.send(ACCOUNT, { type: "execution-environment.upsert", payload: { id: 7 } });
  hub.send(ACCOUNT, { type: 7 as unknown as string, payload: "no type" });
  hub.send(ACCOUNT, { type: "fs", payload: { path: "src/main.ts" } });
  // The file event is sent last and is the second to reach this listener, so by then the earlier
  // events have been handled and the exact lists below can be compared.
  await eventually(() => expect(ephemeral).toHaveBeenCalledTimes(2));

  expect(update.mock.calls).toEqual([[{ body: { t: "new-session" } }]]);
  expect(recorder.mock.calls).toEqual([[{ state: "on" }, server.origin]]);
  expect(ephemeral.mock.calls).toEqual([
    [{ topic: "of-a-later-server" }],
    [{ path: "src/main.ts" }],
  ]);
  // Undefined means that the invalidation has no `entityId`; null means that one was looked for
  // and was not valid text.
  expect(invalidations.map(({ topic, entityId }) => [topic, entityId])).toEqual([
    ["entities", undefined],
    ["entities", null],
    ["git-status", undefined],
    ["workspace-files", undefined],
  ]);
  for (const stop of [...stops, stopFailing]) stop();
});

test("after a dropped connection it reconnects and fetches the missed events", async () => {
  const reconnected = vi.fn();
  const taskRead = spyOnTaskReads();
  transport.onReconnect(reconnected);
  transport.start();
  // Waits for the first read of the tasks, so that the second one can be put down to the
  // reconnection.
  await eventually(() => expect(taskRead).toHaveBeenCalledTimes(1));
  code.publish(ACCOUNT, { type: "suite.notification" });
  await eventually(() => expect(invalidations).toHaveLength(1));
  // A first connection that succeeds straight away is not reported as a reconnection.
  expect(reconnected).not.toHaveBeenCalled();

  hub.drop();
  // Published while the client is disconnected.
  code.publish(ACCOUNT, { type: "execution.updated", data: { executionId: "e1" } });
  await eventually(() => expect(invalidations).toHaveLength(3));
  await connected();
  // The first entry arrived live. After the drop, notifications are invalidated as a whole with
  // the reason "snapshot", and then the missed event follows. The live event is not replayed.
  expect(invalidations.map(({ topic, reason }) => [topic, reason])).toEqual([
    ["notifications", "suite.notification"],
    ["notifications", "snapshot"],
    ["entities", "execution-updated"],
  ]);
  expect(reconnected.mock.calls).toEqual([[{ authoritativeSessionActivity: true }]]);
  expect(taskRead).toHaveBeenCalledTimes(2);
});

test("when the server no longer has the missed events, everything is invalidated", async () => {
  intercept = (request) =>
    request.url.includes("/v1/events") ? new Response(null, { status: 410 }) : null;
  transport.start();
  // The listener subscribed to four named topics, and an invalidation of "all" reaches it
  // nevertheless.
  await eventually(() =>
    expect(invalidations).toEqual([{ topic: "all", reason: "cursor-expired" }]),
  );
});

test("a write from another device invalidates the cached read", async () => {
  setDefaultZanvoZodaHost({
    api: { getServerUrl: () => server.origin },
    auth: { getAccessToken: async () => "secret" },
    ui: { accountSession: { accountId: ACCOUNT, serverUrl: server.origin } },
  });
  const defaults = () => requestJson("/v1/account/defaults");
  transport.start();
  await connected();
  // Puts the empty answer into the cache. Without an invalidation, the repeated read below would
  // keep returning it.
  expect(await defaults()).toEqual({});

  const body = JSON.stringify({ model: "m1" });
  const headers = { Authorization: "Bearer secret" };
  // Uses plain `fetch`, so the write bypasses the client's cache as one from another device would.
  await fetch(`${server.origin}/v1/account/defaults`, { method: "PUT", headers, body });
  await eventually(async () => expect(await defaults()).toEqual({ model: "m1" }));

  const write = (value: string, version: number) =>
    requestJson("/v1/kv", {
      method: "POST",
      body: JSON.stringify({ mutations: [{ key: "a/b", value, version }] }),
    });
  // Version -1 creates the key, which then has version 0. The second write still claims -1 and is
  // refused with 409, so "first" remains.
  await write("first", -1);
  await expect(write("second", -1)).rejects.toMatchObject({ status: 409 });
  expect(await requestJson("/v1/kv/a%2Fb")).toEqual({ key: "a/b", value: "first", version: 0 });
});

/**
 * Holds requests for durable events, and so whatever follows a new connection, until `release`. The
 * response comes from memory, so the work after it involves no I/O.
 */
function holdEvents() {
  // A placeholder that satisfies the compiler; the promise's executor runs synchronously and
  // replaces it before the function returns.
  let release = (): void => undefined;
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  const requested = vi.fn();
  // Kept from before the spy is installed, because calling `fetch` inside the mock would call the
  // mock again.
  const realFetch = fetch;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (url, init) => {
    if (!String(url).includes("/v1/events")) return realFetch(url, init);
    requested();
    await released;
    return Response.json({ events: [] });
  });
  return { requested, release };
}

test("reconnections during a resync are coalesced into one more resync", async () => {
  const [ready, reconnected] = [vi.fn(), vi.fn()];
  const stop = subscribeRecorderControlReady(ready);
  transport.onReconnect(reconnected);
  transport.start();
  await connected();
  const events = holdEvents();
  // The recorder's ready signal counts connections even while a resync is held up. The first
  // connection made it 1, so the three drops bring it to 2, 3 and 4.
  for (const connections of [2, 3, 4]) {
    hub.drop();
    await eventually(() => expect(ready).toHaveBeenCalledTimes(connections));
  }
  expect(reconnected).toHaveBeenCalledTimes(1);
  events.release();
  await flushPromises();
  // The held resync belongs to the second connection. The third and fourth share a single further
  // one, which makes two calls and not three.
  expect(reconnected).toHaveBeenCalledTimes(2);
  stop();
});

test.each(["/v1/realtime/token", "/v1/events", "/v1/background-tasks"])(
  "it goes on to fetch what is missed after a request to %s that was never answered",
  async (path) => {
    const ignored = vi.fn(() => new Promise<never>(() => undefined));
    // Leaves only the first matching request unanswered. Both hooks below share its count, since
    // task reads go through the test host and the other paths through the server.
    const ignoreOnce = (address: string) =>
      address.includes(path) && ignored.mock.calls.length === 0 ? ignored() : null;
    const reconnected = vi.fn();
    transport.onReconnect(reconnected);
    transport.start();
    await connected();
    // Set after the first connection, so that the request left unanswered is one made after a
    // drop.
    intercept = ({ url }) => ignoreOnce(url);
    setTestHost({
      accountId: ACCOUNT,
      answer: (address) => ignoreOnce(address) ?? Response.json({ tasks: [] }),
    });
    setBackgroundTaskScope({ accountId: ACCOUNT, runtimeEpoch: 0 });
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    // The first drop runs into the unanswered request; the second shows that later resyncs are not
    // stuck behind it.
    for (const count of [1, 2]) {
      hub.drop();
      // Alternates a second of fake time with a real round trip, so that both the client's time
      // limits and its network traffic make progress.
      while (reconnected.mock.calls.length < count) {
        await vi.advanceTimersByTimeAsync(1000);
        await fetch(server.origin);
      }
    }
    // Makes sure that the path was really requested and left unanswered, or the test would prove
    // nothing.
    expect(ignored).toHaveBeenCalledOnce();
  },
);

test("it reconnects when the hub closes while the first events are being fetched", async () => {
  // Takes the jitter out of the delays, so that the 1000 ms advanced below reliably cover the
  // first retry.
  vi.spyOn(Math, "random").mockReturnValue(0);
  const startConnection = vi.spyOn(HubConnection.prototype, "start");
  const events = holdEvents();
  transport.start();
  // At this point the connection is up, but the connect as a whole is still waiting for its
  // events.
  await eventually(() => expect(events.requested).toHaveBeenCalled());
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  hub.dismiss();
  await disconnected();
  // The retry fires while the first connect is still waiting for its events.
  await vi.advanceTimersByTimeAsync(1000);
  vi.useRealTimers();
  // The retry must not start a second connection beside the connect that has not finished. Once
  // the events are released, the client has to recover by itself.
  expect(startConnection).toHaveBeenCalledTimes(1);
  expect(isControlRealtimeConnected()).toBe(false);
  events.release();
  await connected();
});

test("a hub that closes its connections for good is asked no sooner than after a broken one", async () => {
  // Fixes the pause at 9000 ms. After 5000 there may be no new start, and the further 4000
  // complete the pause.
  vi.spyOn(HubRetryPolicy.prototype, "nextRetryDelayInMilliseconds").mockReturnValue(9000);
  const startConnection = vi.spyOn(HubConnection.prototype, "start");
  transport.start();
  await connected();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  hub.dismiss();
  await disconnected();
  await vi.advanceTimersByTimeAsync(5000);
  expect(startConnection).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(4000);
  vi.useRealTimers();
  await connected();
});

test("stopping and restarting during a connect still ends connected", async () => {
  const events = holdEvents();
  transport.start();
  await eventually(() => expect(events.requested).toHaveBeenCalled());
  await transport.stop();
  expect(isControlRealtimeConnected()).toBe(false);
  // Starts again while the first connect is still held, so the abandoned attempt resumes beside
  // the new one.
  transport.start();
  events.release();
  await connected();
  // A leftover connection from the abandoned attempt would make this 2.
  await eventually(() => expect(hub.connectionCount()).toBe(1));
});

test("the wait for the connection is short, and a later connection is a reconnection", async () => {
  const reconnected = vi.fn();
  transport.onReconnect(reconnected);
  // `start` returns nothing to await; waiting for the connection is a separate call.
  expect(transport.start()).toBeUndefined();
  await transport.waitUntilConnected();
  expect(isControlRealtimeConnected()).toBe(true);
  await transport.stop();

  // Assigned to the shared variable so that `afterEach` stops this transport as well.
  transport = createStandaloneSignalRSyncUpdates().create({
    getAccessToken: async () => "secret",
    getServerUrl: () => server.origin,
  });
  transport.onReconnect(reconnected);
  const { promise: token, resolve: sendToken } = deferred();
  // Holds the token request back and later lets the code server answer that same request.
  intercept = (request) =>
    request.url.endsWith("/v1/realtime/token") ? token.then(() => answer([code], request)) : null;
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  transport.start();
  const waited = transport.waitUntilConnected();
  // The wait gives up within 2000 ms although no token has arrived, so callers are not blocked by
  // a slow server.
  await vi.advanceTimersByTimeAsync(2000);
  await waited;
  vi.useRealTimers();
  expect(reconnected).not.toHaveBeenCalled();
  sendToken();
  // Callers went on without a connection, so the late one is reported as a reconnection to make
  // them refresh.
  await eventually(() => expect(reconnected).toHaveBeenCalledTimes(1));
});

test("it disconnects in the background and reconnects in the foreground", async () => {
  const reconnected = vi.fn();
  transport.onReconnect(reconnected);
  const startConnection = vi.spyOn(HubConnection.prototype, "start");
  app.active = false;
  transport.start();
  // Resolves although the app is in the background and no connection has been attempted.
  await transport.waitUntilConnected();
  expect(startConnection).not.toHaveBeenCalled();
  app.setActive(true);
  // What was read since the start had no updates to rely on.
  await eventually(() => expect(reconnected).toHaveBeenCalledTimes(1));
  app.setActive(false);
  await eventually(() => expect(hub.connectionCount()).toBe(0));
  app.setActive(true);
  await eventually(() => expect(reconnected).toHaveBeenCalledTimes(2));
  expect(hub.connectionCount()).toBe(1);
});

test("in the desktop shell it stays connected in the background", async () => {
  transport.start();
  await connected();
  const stopConnection = vi.spyOn(HubConnection.prototype, "stop");
  // `__TAURI__` marks the desktop shell. The stub is needed only while the listener runs, so it is
  // removed straight after that call.
  vi.stubGlobal("window", { __TAURI__: {} });
  app.setActive(false);
  vi.unstubAllGlobals();
  // Gives an asynchronous stop the chance to begin, so that the check that none happened means
  // something.
  await flushPromises();
  expect(stopConnection).not.toHaveBeenCalled();
  expect(hub.connectionCount()).toBe(1);
});

test("a throwing task listener breaks neither connecting nor stopping", async () => {
  const stopFailing = subscribeBackgroundTasks(() => {
    throw new Error("A broken listener.");
  });
  transport.start();
  await connected();
  await transport.stop();
  stopFailing();
  expect(isControlRealtimeConnected()).toBe(false);
  await eventually(() => expect(hub.connectionCount()).toBe(0));
});

test("a device that is online again tries at once, not after the pause", async () => {
  const warned = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  intercept = () => new Response(null, { status: 503 });
  // Stands in for the browser window. The transport adds its listener during `start`, so the
  // globals can be restored right after it while `page` still reaches that listener.
  const page = new EventTarget();
  vi.stubGlobal("window", page);
  vi.stubGlobal("document", {});
  // The retry's timer is never reached.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  transport.start();
  vi.unstubAllGlobals();
  await eventually(() => expect(warned).toHaveBeenCalled());
  // The pending retry belongs to the fake clock, which no longer moves, so only the "online" event
  // can cause the next attempt.
  vi.useRealTimers();
  intercept = () => null;
  page.dispatchEvent(new Event("online"));
  await connected();
});

test("a failed token request is retried, and the tasks are fetched once in the meantime", async () => {
  // With 0 the delays are exactly the lower bounds, 750 ms and then 1500 ms, which the steps below
  // advance by.
  vi.spyOn(Math, "random").mockReturnValue(0);
  const warned = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  // The first reply fails by its status, the second by an `expiresAt` that is not a valid time.
  // When the list is empty, the code server answers.
  const replies = [
    new Response("no", { status: 503 }),
    Response.json({ accessToken: "hub-token", expiresAt: "soon" }),
  ];
  intercept = (request) =>
    request.url.endsWith("/v1/realtime/token") ? (replies.shift() ?? null) : null;
  const reconnected = vi.fn();
  const taskRead = spyOnTaskReads();
  transport.onReconnect(reconnected);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  transport.start();
  await eventually(() => expect(warned).toHaveBeenCalledTimes(1));
  await vi.advanceTimersByTimeAsync(750);
  await eventually(() => expect(warned).toHaveBeenCalledTimes(2));
  // Two failed attempts, one read: a retry must not fetch the tasks again while there is still no
  // connection.
  expect(taskRead).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(1500);
  vi.useRealTimers();
  await connected();
  // The tasks fetched while disconnected may be stale, so they are fetched again.
  expect(taskRead).toHaveBeenCalledTimes(2);
  expect(reconnected).toHaveBeenCalledTimes(1);
  expect(warned.mock.calls).toEqual([
    ["[control-hub] connection failed", "Realtime token request failed with HTTP 503."],
    ["[control-hub] connection failed", "Realtime token response was malformed."],
  ]);
});
