/*
 * Runs the session agent against scripted ports under fake timers and checks both what callers get
 * and what each port was sent. A port answers by itself unless it is silent, in which case a test
 * replies by hand or lets the time-outs run. From there the cases follow a lost reply through
 * resend, reconnection and worker replacement, and check when the account may be reopened. The
 * last group covers the desktop shell, where the window performs the worker's HTTP requests.
 */
import { installTestShell, removeTestShell } from "@zanvo/zoda/desktop/testing/testShell";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { isAccountSessionDisposedError } from "./agentErrors";
import { MATERIAL, scriptedAgent, snapshotOf } from "./testing/scriptedWorker";
import { emptySnapshot } from "./workerProtocol";

beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  removeTestShell();
});

/**
 * Handles the rejection at once, so a call that fails while the timers advance does not become an
 * unhandled rejection.
 */
const outcomeOf = (call: Promise<unknown>) =>
  call.then(
    () => "ok",
    (error: Error) => error.message,
  );

describe("replies", () => {
  test("are matched by id, in any order, and a failure without text gets one", async () => {
    const { agent, port } = scriptedAgent({ silent: true });
    const calls = [outcomeOf(agent.initialize()), outcomeOf(agent.getRuntimeMaterial())];
    // Ids count from 1 in call order, so this answers the second call first. A null result is
    // valid and means that there is no material.
    port().send({ id: 2, ok: true, result: null });
    port().send({ id: 1, ok: false });
    expect(await Promise.all(calls)).toEqual(["Account session operation failed.", "ok"]);
  });

  test("a malformed result is refused without quoting it", async () => {
    const { agent, port } = scriptedAgent({ silent: true });
    const call = outcomeOf(agent.getRuntimeMaterial());
    // The result of this command can carry keys, so the error must not repeat any of it.
    port().send({ id: 1, ok: true, result: "secret seed" });
    expect(await call).toBe("Account session operation failed.");
  });

  test("a state event without a snapshot is dropped, and so is anything from an old port", () => {
    const { agent, port } = scriptedAgent();
    port().send({ event: "state" });
    agent.reconnect();
    port(0).publish(snapshotOf("ready"));
    expect(agent.getSnapshot().state).toBe("booting");
    expect(port(0).commands()).toEqual(["disconnect"]);
  });
});

describe("a worker that does not reply", () => {
  test("fails a query after one resend with a new id, and a transition without any", async () => {
    const { agent, ports } = scriptedAgent({ silent: true });
    const query = outcomeOf(agent.initialize());
    // 8 seconds for the first attempt and 12 for the resend.
    await vi.advanceTimersByTimeAsync(20_000);
    expect(await query).toBe("Account session RPC timed out: status");

    const transition = outcomeOf(agent.lock());
    await vi.advanceTimersByTimeAsync(45_000);
    expect(await transition).toBe("Account session RPC timed out: lock");
    // No account is held and the worker is shared, so the port is changed without a status probe.
    // The first port got the query and a disconnect, which has no id; the second got the resend
    // and the lock, which was sent once.
    expect(ports.map(({ posted }) => posted.map(({ id }) => id))).toEqual([
      [1, undefined],
      [2, 3],
    ]);
  });

  test("causes one reconnection for five waiting calls, and all five succeed", async () => {
    const { agent, port, ports } = scriptedAgent();
    port().silent = true;
    const calls = [];
    for (let index = 0; index < 5; index += 1) {
      calls.push(outcomeOf(agent.initialize()));
      await vi.advanceTimersByTimeAsync(100);
    }
    // The first call times out at 8,000 ms and its repair closes the port, which fails the other
    // four early. Their port is no longer the current one, so they start no repair of their own
    // and just resend.
    await vi.advanceTimersByTimeAsync(8000);
    expect(await Promise.all(calls)).toEqual(Array(5).fill("ok"));
    expect(ports).toHaveLength(2);
  });

  test("keeps the port of an unlock in progress", async () => {
    const { agent, port } = scriptedAgent({ silent: true });
    const unlock = outcomeOf(agent.unlock(MATERIAL));
    void outcomeOf(agent.initialize());
    // The query gives up after 8 + 12 seconds. A running transition forbids closing the port, so
    // the unlock can still be answered there within its 45 seconds.
    await vi.advanceTimersByTimeAsync(21_000);
    port(0).send({ id: 1, ok: true, result: snapshotOf("ready") });
    expect(await unlock).toBe("ok");
  });

  test("is replaced by the second fresh-worker reconnection without a message in between", () => {
    const { agent, port, ports } = scriptedAgent();
    agent.reconnect({ freshWorker: true });
    // Any message resets the count of unanswered recoveries, even one without meaning. The next
    // fresh-worker call is therefore the first again, and only the one after it moves to instance
    // 1.
    port().send("anything");
    agent.reconnect({ freshWorker: true });
    agent.reconnect({ freshWorker: true });
    expect(ports.map(({ instance }) => instance)).toEqual([0, 0, 0, 1]);
  });
});

describe.each([
  ["dedicated", true],
  ["shared", false],
])("a %s worker that holds an account", (_form, dedicated) => {
  test("keeps running when only one call was slow", async () => {
    const { agent, port, ports } = scriptedAgent({ dedicated });
    await agent.unlock(MATERIAL);
    port().silent = true;
    const call = agent.getRuntimeMaterial();
    // Only the request already posted is lost. The status probe after 8 seconds is answered, so
    // the port stays and the resend uses it.
    port().silent = false;
    await vi.advanceTimersByTimeAsync(8000);
    expect(await call).toEqual(MATERIAL);
    expect(ports).toHaveLength(1);
    expect(port().closed).toBe(false);
  });

  test("is replaced when it hangs, and the account reopens before the resends", async () => {
    const { agent, port } = scriptedAgent({ dedicated });
    await agent.unlock(MATERIAL);
    port().silent = true;
    const calls = Promise.all([agent.getRuntimeMaterial(), agent.getRuntimeMaterial()]);
    // 8 seconds until the calls time out, then 4 for the unanswered status probe.
    await vi.advanceTimersByTimeAsync(12_000);
    expect(await calls).toEqual([MATERIAL, MATERIAL]);
    expect(port(0).closed).toBe(true);
    // A new port is enough to get a new dedicated worker. A shared one would be reached again
    // under the same instance number, so the number must rise.
    expect(port(1).instance).toBe(dedicated ? 0 : 1);
    // The resends wait for the repair, and the repair waits for the unlock. The unlock is a
    // transition, which does not wait for a repair, so the two cannot block each other.
    expect(port(1).commands()).toEqual(["unlock", "runtime-material", "runtime-material"]);
  });

  test("does not get the account back once a lock was asked for, even a failed one", async () => {
    const { agent, port, ports } = scriptedAgent({ dedicated });
    await agent.unlock(MATERIAL);
    port().silent = true;
    void outcomeOf(agent.lock("manual"));
    // Lets the lock time out, because its port cannot be replaced while it runs. The kept keys
    // were already dropped when the lock was called.
    await vi.advanceTimersByTimeAsync(45_000);
    const call = agent.getRuntimeMaterial();
    await vi.advanceTimersByTimeAsync(12_000);
    expect(await call).toBeNull();
    expect(ports.slice(1).flatMap((each) => each.commands())).not.toContain("unlock");
  });
});

describe("the keys that would reopen a lost worker", () => {
  type Scripted = ReturnType<typeof scriptedAgent>;

  /** Returns what the worker that takes the hung one's place is sent. */
  async function loseWorker({ agent, port }: Scripted): Promise<unknown[]> {
    port().silent = true;
    void outcomeOf(agent.getRuntimeMaterial());
    await vi.advanceTimersByTimeAsync(12_000);
    return port().commands();
  }

  test.each<[string, (scripted: Scripted) => unknown]>([
    ["another window's lock", ({ port }) => port().publish(emptySnapshot("locked"))],
    [
      "another window's account",
      ({ port }) => port().publish(snapshotOf("ready", { ...MATERIAL, accountId: "bob" })),
    ],
    [
      "a disposal",
      ({ agent }) => {
        agent.dispose();
        agent.ensureConnected();
      },
    ],
    [
      "a lock that began while they were read and never arrived",
      async ({ agent, port }) => {
        // This request goes out before the port falls silent, so its reply arrives after the lock
        // has begun. Material read across a lock must not be kept.
        const material = agent.getRuntimeMaterial();
        port().silent = true;
        void outcomeOf(agent.lock());
        await material;
        // Ends the lock's transition; until then the hung port could not be replaced.
        await vi.advanceTimersByTimeAsync(45_000);
      },
    ],
  ])("are gone after %s", async (_event, happen) => {
    const scripted = scriptedAgent();
    await scripted.agent.unlock(MATERIAL);
    await happen(scripted);
    expect(await loseWorker(scripted)).toEqual(["runtime-material"]);
  });

  test("lead to a lock when the new worker refuses them", async () => {
    const scripted = scriptedAgent();
    await scripted.agent.unlock(MATERIAL);
    // Set after the real unlock, so it affects only the attempt to reopen the account.
    vi.spyOn(scripted.agent, "unlock").mockRejectedValue(new Error("Refused."));
    await loseWorker(scripted);
    expect(scripted.agent.getSnapshot().state).toBe("locked");
  });
});

test("a dedicated worker that ignores another window's lock is stopped", async () => {
  const { agent, port } = scriptedAgent({ dedicated: true });
  await agent.unlock(MATERIAL);
  port().silent = true;
  void agent.lockFromAnotherWindow();
  // The lock fails after 45 seconds, and reconnecting then closes the port. The new port is sent
  // nothing, as no keys were kept.
  await vi.advanceTimersByTimeAsync(45_000);
  expect([port(0).closed, port(1).commands()]).toEqual([true, []]);
});

test("dispose fails the waiting calls, and a revived agent starts from booting", async () => {
  const { agent, port } = scriptedAgent();
  await agent.unlock(MATERIAL);
  port().silent = true;
  // The predicate serves as the rejection handler, so the call resolves to whether the error was
  // the disposal one.
  const call = agent.initialize().catch(isAccountSessionDisposedError);
  agent.dispose();
  expect(await call).toBe(true);
  agent.ensureConnected();
  expect(agent.getSnapshot().state).toBe("booting");
  expect((await agent.initialize()).state).toBe("locked");
});

describe("in the desktop shell", () => {
  const origin = "http://127.0.0.1:13040";
  const request = {
    url: `${origin}/x`,
    method: "GET",
    headers: [],
    bodyBase64: null,
    credentials: "omit",
  };
  const response = { status: 200, headers: [], bodyBase64: "" };
  const shell = () =>
    installTestShell({ get_account_http_transport: { origin }, account_http_fetch: response });

  test("every new port is configured before its first request", async () => {
    shell();
    const { agent, port } = scriptedAgent();
    const stale = outcomeOf(agent.lock());
    agent.reconnect();
    await agent.initialize();
    // A transition is not resent after a reset, so the caller sees the failure.
    expect(await stale).toBe("Account session port was reset.");
    expect(port().posted[0]).toEqual({ command: "configure-native-http", origin });
  });

  test("relays the worker's requests, but not early, foreign or to a replaced port", async () => {
    shell();
    const { agent, port } = scriptedAgent();
    const relay = (requestId: number, url = request.url) =>
      port(0).send({ event: "native-fetch", requestId, request: { ...request, url } });
    relay(1);
    await agent.initialize();
    relay(2);
    relay(3, "https://elsewhere.example/");
    await vi.advanceTimersByTimeAsync(0);
    // Request 4 is under way when its port is replaced, so its response must reach neither port.
    relay(4);
    agent.reconnect();
    await vi.advanceTimersByTimeAsync(0);

    const command = "native-fetch-response";
    const relayed = [...port(0).posted, ...port(1).posted].filter(
      (each) => each.command === command,
    );
    // Requests 1 and 4 get no reply at all: the first came before the port was configured. The
    // foreign origin in request 3 is answered with an error.
    expect(relayed).toHaveLength(2);
    expect(relayed).toContainEqual({ command, requestId: 2, response });
    expect(relayed).toContainEqual({
      command,
      requestId: 3,
      error: "Native account request failed.",
    });
  });
});
