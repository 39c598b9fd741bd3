/*
 * Checks how windows share, replace and lock the account worker, without starting a real one.
 * Scripted agents in one page stand in for several windows: they meet through localStorage,
 * storage events and broadcast messages, while the ports record what was posted. Tests about hung
 * workers silence a port and move fake time forward past the agent's limits. Since the instance
 * record and the lock count live in localStorage, it has to be emptied between tests.
 */
import { afterEach, expect, test, vi } from "vitest";
import { MATERIAL, scriptedAgent } from "./testing/scriptedWorker";
import { replaceWorkerInstance } from "./workerInstance";
import { openAccountWorkerPort } from "./workerPort";

const INSTANCE_KEY = "zanvo-account-worker-instance:v1";

afterEach(() => {
  localStorage.clear();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

// Neither Linux nor the shell leads to a dedicated worker by itself: the first row has only Linux
// and the last has only the shell, and both expect a shared one.
test.each([
  ["Chrome Linux", false, "shared"],
  ["Chrome Electron/30", false, "dedicated"],
  ["WebKit Linux", true, "dedicated"],
  ["Chrome Windows", true, "shared"],
])("the user agent %j, in the shell: %s, gets a %s worker", (userAgent, inShell, form) => {
  const started: unknown[] = [];
  const recorder = (kind: string) =>
    class {
      constructor(url: string, options: WorkerOptions) {
        started.push([kind, url, options.name]);
      }
    };
  vi.stubGlobal("SharedWorker", recorder("shared"));
  vi.stubGlobal("Worker", recorder("dedicated"));
  if (inShell) vi.stubGlobal("__TAURI__", {});
  vi.spyOn(navigator, "userAgent", "get").mockReturnValue(userAgent);
  openAccountWorkerPort(2);
  const url = `${location.origin}/auth-v3-session-worker-v2.js?v=11&instance=2`;
  expect(started).toEqual([[form, url, "zanvo-auth-v3-session"]]);
});

test("windows that replace the worker within ten seconds end on the same instance", () => {
  localStorage.setItem(INSTANCE_KEY, "not a record");
  // The unreadable record counts as instance 0, so time 0 gives 1. At 9999 ms that replacement is
  // still recent and is joined; at 10,000 ms it is not, and the number rises to 2.
  expect([0, 9999, 10_000].map((now) => replaceWorkerInstance(0, now))).toEqual([1, 1, 2]);
});

test("an agent follows another window's replacement, also after a revival", async () => {
  const { agent, ports } = scriptedAgent();
  function replaceElsewhere(instance: number): void {
    localStorage.setItem(INSTANCE_KEY, JSON.stringify({ instance, at: 0 }));
    // A browser sends storage events only to the other windows, so the test has to dispatch one
    // itself.
    dispatchEvent(new StorageEvent("storage", { key: INSTANCE_KEY }));
  }
  agent.dispose();
  replaceElsewhere(1);
  agent.ensureConnected();
  await agent.unlock(MATERIAL);
  replaceElsewhere(2);
  // The repeated notice names the instance already in use and must not open another port.
  replaceElsewhere(2);
  expect(ports.map(({ instance }) => instance)).toEqual([0, 0, 2]);
  await vi.waitUntil(() => agent.getSnapshot().state === "locked");
  agent.dispose();
});

test("a manual lock reaches the other windows with dedicated workers, and no further", async () => {
  const first = scriptedAgent({ dedicated: true });
  const second = scriptedAgent({ dedicated: true });
  const states: string[] = [];
  await second.agent.unlock(MATERIAL);
  second.agent.subscribe(({ state }) => states.push(state));

  // This lock has a reason other than "manual" and must stay in its own window. If it were
  // announced, the second agent would not be left with the single pair of states expected below.
  await first.agent.lock("unlock-failed");
  await first.agent.lock("manual");
  await vi.waitUntil(() => states.includes("locked"));
  expect(states).toEqual(["locking", "locked"]);
  expect(second.port().posted.at(-1)?.payload).toEqual({ reason: "other-window" });
  first.agent.dispose();
  second.agent.dispose();
});

test("a lock that a hung shared worker never reported is not undone by another window", async () => {
  vi.useFakeTimers();
  const locking = scriptedAgent({ silent: true });
  const other = scriptedAgent();
  await other.agent.unlock(MATERIAL);
  // Silenced only after the unlock, so this agent believes the account is open while its worker no
  // longer answers.
  other.port().silent = true;

  // The silent worker does not confirm this lock, so the promise is not awaited and its rejection
  // is swallowed.
  locking.agent.lock("manual").catch(() => undefined);
  locking.agent.dispose();
  const material = other.agent.getRuntimeMaterial();
  await vi.advanceTimersByTimeAsync(12_000);
  expect(await material).toBeNull();
  expect(other.port(1).commands()).not.toContain("unlock");
  expect(other.agent.getSnapshot().state).toBe("locked");
  other.agent.dispose();
});

test("an account that was unlocked after the last lock survives its worker", async () => {
  vi.useFakeTimers();
  const { agent, port } = scriptedAgent();
  // The lock comes before the unlock here, so it must not stop the account from being reopened in
  // the new worker.
  await agent.lock("manual");
  await agent.unlock(MATERIAL);
  port().silent = true;
  const material = agent.getRuntimeMaterial();
  await vi.advanceTimersByTimeAsync(12_000);
  expect(await material).toEqual(MATERIAL);
  agent.dispose();
});

test("a replaced shared worker is locked in case it wakes up, but one that is joined again is not", () => {
  const { agent, ports } = scriptedAgent({ silent: true });
  agent.replaceWorker();
  agent.replaceWorker();
  // The second replacement falls within ten seconds of the first and joins instance 1 again. A
  // lock sent to the old port of instance 1 would therefore hit the worker that is about to be
  // used.
  expect(ports.map((port) => [port.instance, ...port.commands()])).toEqual([
    [0, "lock", "disconnect"],
    [1, "disconnect"],
    [1],
  ]);
  agent.dispose();
});
