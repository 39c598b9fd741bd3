/** Whatever request of a change fails, the screens show its outcome, and the agent allows no more. */
import { allowsMore } from "@zanvo/zoda/zodaSessions/models/modeTables";
import { expect, test, vi } from "vitest";
import { lostResponse, unavailableResponse } from "../../dev/platform/testing/testPlatform";
import { createClient, openPlatform, PATIENCE_MS, type TestClient } from "./testing/testClient";

// Twice the patience of `eventually`, so that a wait which gives up after 30 seconds reports its
// own failed expectation before the test times out.
vi.setConfig({ testTimeout: 2 * PATIENCE_MS });

/**
 * Receives `proceed` uncalled, so each fault decides whether the platform sees the request at all.
 */
type Fault = (proceed: () => Promise<Response>, client: TestClient) => Promise<Response> | Response;

const FAULTS: Record<string, Fault> = {
  "does not arrive": () => unavailableResponse(),
  "loses its response": (proceed) => proceed().then(lostResponse),
  "is the last before a lock": async (proceed, client) => {
    const response = await proceed();
    // The platform has already handled the request here, but the client gets the response only
    // after its account data is gone.
    client.host.clearAccountData();
    return response;
  },
};

// Two directions for each of the three faults give six cases, so both tightening and loosening the
// mode are covered.
test.each(
  Object.entries(FAULTS).flatMap(([name, fault]) => [
    { name, fault, from: "ask", to: "bypassPermissions" },
    { name, fault, from: "bypassPermissions", to: "ask" },
  ]),
)("a change from $from to $to survives that a request $name", async ({ fault, from, to }) => {
  const platform = await openPlatform();
  const account = await platform.createAccount();

  // Waits until the client is idle, so that requests left over from opening are not counted as
  // part of the change.
  async function openDevice(): Promise<TestClient> {
    const client = createClient(account);
    await client.open();
    await client.idle();
    return client;
  }

  /** Breaks the requests of the change from the given one on. False when it has fewer requests. */
  async function changeWith(firstBroken: number, brokenCount: number): Promise<boolean> {
    // Every round gets its own session, so no outcome of an earlier round carries over, and the id
    // in the URL singles out this round's requests.
    const id = await account.startSession({ permission_mode: from });
    const client = await openDevice();
    let requests = 0;
    platform.interceptRequests((request, proceed) => {
      if (!request.url.includes(id)) return proceed();
      requests += 1;
      // With `firstBroken` 1 and `brokenCount` 1, only request 2 breaks; with an infinite count,
      // request 2 and all later ones do.
      const isBroken = requests > firstBroken && requests <= firstBroken + brokenCount;
      return isBroken ? fault(proceed, client) : proceed();
    });
    // A rejection is a legitimate outcome here. It is kept as false and compared with what the
    // screen shows.
    const hasSucceeded = await client.sessions.setPermissionMode(id, to).then(
      () => true,
      () => false,
    );
    // The faults must end before the fresh device opens, or its requests for this session could
    // break as well.
    platform.interceptRequests();

    const agent = account.machine.agentOf(account.sessions.get(id), account.sessions.queueOf(id));
    const actual = (await agent.permissionMode()) ?? "";
    const fresh = await openDevice();
    // Has to be read before `close`, which clears the account data. It is false after the lock
    // fault.
    const isOpen = client.session(id) !== undefined;
    const shown = [client, fresh].map(({ permissionMode }) => permissionMode(id));
    fresh.close();
    client.close();
    const place = `requests ${firstBroken + 1} to ${firstBroken + brokenCount}`;
    // A null mode means that the client admits it does not know, which is accepted. A screen
    // showing "ask" while the agent would run with "bypassPermissions" is not.
    const denied = shown.filter((mode) => mode && allowsMore(actual, mode));
    expect([place, denied]).toEqual([place, []]);
    // A device that is still open must report success exactly when it shows the new mode, so an
    // unknown mode requires a rejection.
    if (isOpen) expect([place, hasSucceeded]).toEqual([place, shown[0] === to]);
    return requests > firstBroken;
  }

  for (const brokenCount of [1, Number.POSITIVE_INFINITY]) {
    let firstBroken = 0;
    // Moves the first broken request along until the change no longer reaches it. If a change
    // sends two requests, starts 0 and 1 break something, and start 2 runs undisturbed and ends
    // the loop.
    while (await changeWith(firstBroken, brokenCount)) firstBroken += 1;
    expect(firstBroken).toBeGreaterThan(1);
  }
});

test("no message on its way or in the queue brings back the looser mode", async () => {
  const platform = await openPlatform();
  const account = await platform.createAccount();
  const id = await account.startSession({ permission_mode: "bypassPermissions" });
  const client = createClient(account);
  await client.open();
  await client.show(id);
  const queue = client.watchQueue(id);
  await client.sessions.sendMessage(id, "wait");
  await client.sessions.queueMessage(id, "echo queued");

  // Left pending on purpose, so that the next message is queued while the change is still under
  // way.
  const change = client.sessions.setPermissionMode(id, "ask");
  await client.sessions.queueMessage(id, "echo hurried");
  await change;
  await client.idle();
  expect(queue().map(({ text, meta }) => [text, meta.permissionMode])).toEqual([
    ["echo queued", "ask"],
    ["echo hurried", "ask"],
  ]);
});

test("a message does not bring back a mode that another device has replaced unheard", async () => {
  const platform = await openPlatform();
  const account = await platform.createAccount();
  const id = await account.startSession({ permission_mode: "bypassPermissions" });
  const [client, other] = [createClient(account), createClient(account)];
  for (const device of [client, other]) {
    await device.open();
    await device.show(id);
  }
  const queue = client.watchQueue(id);
  await client.sessions.sendMessage(id, "wait");
  // Events are dropped by never calling their delivery, so the first client does not hear of the
  // change that follows.
  platform.interceptEvents(() => undefined);
  await other.sessions.setPermissionMode(id, "ask");

  const meta = { permissionMode: client.permissionMode(id) };
  await client.sessions.queueMessage(id, "echo as shown", { meta });
  await client.sessions.queueMessage(id, "echo as stored");
  // Confirms the premise: the client still showed the old mode when the first message was given it
  // explicitly.
  expect(meta.permissionMode).toBe("bypassPermissions");
  expect(queue().map((message) => message.meta.permissionMode)).toEqual(["ask", "ask"]);
});
