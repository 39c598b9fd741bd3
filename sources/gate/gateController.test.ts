/*
 * Drives whole gate windows against a simulated device and account server, to pin down when an
 * account opens, locks, gives way to another or fails. The helpers store profiles and open a first
 * window; device.openWindow then boots a further gate on the same vault and workers. Clearing
 * device.workers forces the next start to rely on the vault, and a service put in front of
 * device.services answers before the normal server until it is shifted off. The tests then compare
 * the window's state with runtimeLog and events, which keep the order of what happened on the way.
 */
import { WebAccountSessionAgent } from "@zanvo/zoda/accountAgent/webAccountSessionAgent";
import { SharedDeviceBrowserVault } from "@zanvo/zoda/browserVault/sharedDevice/sharedDeviceBrowserVault";
import { newProfile } from "@zanvo/zoda/browserVault/testing/testProfiles";
import { createBrowserProfileVault } from "@zanvo/zoda/browserVault/vaultSelection";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { createAccountServer } from "../../dev/platform/accountServer";
import {
  followAnnouncedProfile,
  lockOpenAccount,
  switchToProfile,
  transitionAccount,
} from "./accountTransitions";
import { readTabProfile } from "./gateMemory";
import { unlockErrorText, unlockProfile } from "./profileUnlock";
import { installStorage, PIN, withAda, withAdaAndBob } from "./testing/storedAccounts";
import { SERVER_URL, testDevice } from "./testing/testDevice";

/**
 * Rejects as fetch does when no connection comes about, which differs from a server that answers
 * with an error status.
 */
const UNREACHABLE = { fetch: () => Promise.reject(new TypeError("Failed to fetch")) };

describe("the start", () => {
  // Without a PIN the profile is device-protected, so unlockOrAsk opens it at once. The PIN
  // profile stops at the panel.
  test.each([
    [{}, "ready"],
    [PIN, "locked"],
  ])("with a new worker and one profile %j ends on %s", async (form, view) => {
    const { device } = await withAda(form);
    // If the old worker stayed, the new window would join its open session and the PIN row would
    // end on ready as well.
    device.workers.clear();
    expect((await device.openWindow()).state.view).toBe(view);
  });

  // The worker still reports Ada as ready and she is the vault's active profile, so routeStart
  // goes straight to openReadyRuntime and never reaches unlockOrAsk.
  test("joins a worker that is ready without asking for the PIN", async () => {
    const { device } = await withAda(PIN);
    expect((await device.openWindow()).state.view).toBe("ready");
  });

  test("with two profiles asks, unless the tab remembers one", async () => {
    const { device, window } = await withAdaAndBob();
    device.workers.clear();
    expect((await device.openWindow()).state.view).toBe("chooser");

    // From here on the tab can remember a profile, which the switch to Ada then records.
    installStorage("sessionStorage");
    await switchToProfile(window.session, window.profile("Ada"));
    await window.reaches("ready");
    // Makes Bob the vault's active profile while the tab remembers Ada. That Ada is built shows
    // that the tab's memory outranks the vault's choice.
    await device.vault.selectProfile(window.profile("Bob").profileId);
    device.workers.clear();
    expect((await device.openWindow()).runtimeLog).toEqual(["build Ada"]);
  });

  test("opens this browser's account when the server begins to keep those of all browsers", async () => {
    const { device } = await withAdaAndBob();
    installStorage("sessionStorage");
    const shared = new SharedDeviceBrowserVault(SERVER_URL);
    const [bob] = await device.vault.listProfiles();
    // Grace exists only in the shared vault, but carries the server identity of a profile already
    // stored in this browser.
    await shared.createProfile(newProfile("grace", { serverIdentity: bob?.serverIdentity }));
    const window = await device.openWindow({}, createBrowserProfileVault);
    expect(window.runtimeLog).toEqual(["build Bob"]);
    // Ada and Bob from this browser and Grace from the shared vault make three.
    expect(window.state.profiles).toHaveLength(3);

    await switchToProfile(window.session, window.profile("Ada"));
    await window.reaches("ready");
    // Emptied so that the log holds only what the failure and the restart do. The restart has to
    // come back to Ada, not to Bob, who was open first.
    window.runtimeLog.length = 0;
    window.gate.store.showFailure(new TypeError("Failed to fetch"));
    await window.gate.serverAnswered(false);
    expect(window.runtimeLog).toEqual(["dispose Ada", "build Ada"]);
  });

  test("with profiles of other servers only shows the chooser", async () => {
    const device = await testDevice();
    await device.vault.createProfile(newProfile("far", { serverUrl: "https://far.example" }));
    // A profile of another server is never selected, but it still counts as stored: the view is
    // the chooser and not no-profiles.
    expect((await device.openWindow()).state).toMatchObject({ view: "chooser", selected: null });
  });

  test("opens an account that is stored under another address of the page's server", async () => {
    const { device, window } = await withAda();
    const { header, secrets } = await device.vault.unlock(window.profile("Ada").profileId);
    const recoveryConfirmationHash = newProfile("ada").recoveryConfirmationHash;
    const serverUrl = "http://localhost:13040";
    await device.vault.replaceProfile({ ...header, secrets, serverUrl, recoveryConfirmationHash });
    device.workers.clear();
    const next = await device.openWindow();
    // The profile is found although its stored address differs, and the runtime takes the page's
    // address instead of the stored one.
    expect(next.state).toMatchObject({ view: "ready", runtime: { serverUrl: SERVER_URL } });
  });

  // The worker is still ready for Ada when the vault no longer lists her, which is the case that
  // pruneStaleSession locks.
  test("locks a worker whose profile is gone", async () => {
    const { device, window } = await withAda();
    await device.vault.removeProfile(window.profile("Ada").profileId);
    const second = await device.openWindow();
    expect(second.state.view).toBe("no-profiles");
    // The view alone would not prove the lock, since an empty profile list leads to no-profiles in
    // any case.
    expect(second.session.agent.getSnapshot().state).toBe("locked");
  });

  test("fails while the server is away, and a retry gets through", async () => {
    const { device } = await withAda();
    device.services.unshift(UNREACHABLE);
    const window = await device.openWindow();
    expect(window.state).toMatchObject({
      view: "failure",
      error: expect.stringMatching(/^Cannot reach/),
    });
    // The profile list comes from the vault, so the accounts can be offered even though the server
    // did not answer.
    expect(window.session.accountsView()).toBe("chooser");
    device.services.shift();
    await window.gate.retry();
    expect(window.state.view).toBe("ready");
  });

  test("begins anew once the server answers, after a failure or in the middle of an unlock", async () => {
    const { device } = await withAda();
    device.services.unshift(UNREACHABLE);
    const window = await device.openWindow();
    // The report of a return is not enough by itself: requests still fail here, so the window
    // remains on the failure.
    await window.gate.serverAnswered(true);
    expect(window.state.view).toBe("failure");
    device.services.shift();
    // The argument is false this time, yet a window that shows a failure starts again on any
    // answer.
    await window.gate.serverAnswered(false);
    expect(window.state.view).toBe("ready");

    device.workers.clear();
    // Never settles, so the unlock hangs at the request for a browser session. Other addresses get
    // null and fall through to the normal server.
    const silence = vi.fn(() => new Promise<never>(() => undefined));
    device.services.unshift({
      fetch: ({ url }) => (url.endsWith("/browser-sessions") ? silence() : null),
    });
    const opening = device.openWindow();
    // The answer must arrive while the unlock is under way, so the test waits for the hanging
    // request to be made.
    await vi.waitUntil(() => silence.mock.calls.length > 0);
    device.services.shift();
    // The promise of openWindow is still pending, so the gate has to be taken from the device's
    // list of windows.
    await device.windows.at(-1)?.gate.serverAnswered(true);
    expect((await opening).state.view).toBe("ready");
  });

  test("reconnects once when the worker does not respond", async () => {
    const { device } = await withAda();
    // Only the first call fails; later ones reach the real method. The timeout counts as a
    // transport error, so readGateWithOneRetry reconnects with a fresh worker and reads again.
    const initialize = vi
      .spyOn(WebAccountSessionAgent.prototype, "initialize")
      .mockRejectedValueOnce(new Error("Account session RPC timed out: status"));
    // The spy sits on the prototype that the agents of all windows share, so leaving it in place
    // would reach into other tests.
    onTestFinished(() => initialize.mockRestore());
    expect((await device.openWindow()).state.view).toBe("ready");
  });

  test("makes the vault anew on a retry", async () => {
    const { device } = await withAda();
    // The first call yields no vault at all, so the retry has to call the factory again and cannot
    // reuse the rejected result.
    const factory = vi
      .fn()
      .mockRejectedValueOnce(new Error("No vault."))
      .mockResolvedValue(device.vault);
    const window = await device.openWindow({}, factory);
    expect(window.state).toMatchObject({ view: "failure", error: "No vault." });
    await window.gate.retry();
    expect(window.state.view).toBe("ready");
  });
});

describe("leaving an account", () => {
  test("a lock revokes first and ends on the unlock panel; other windows end on the chooser", async () => {
    const { device, window } = await withAda(PIN);
    // Gives readTabProfile a storage to read; without one, the null expected below would prove
    // nothing.
    installStorage("sessionStorage");
    const other = await device.openWindow();
    // Held on to here because the state lets go of the runtime during the lock.
    const runtime = window.state.runtime;
    window.runtimeOptions?.onLockAccount();
    await Promise.all([window.reaches("locked"), other.reaches("chooser")]);
    // Revoking is a call on the runtime itself, so it has to come before the runtime is disposed.
    expect(window.runtimeLog).toEqual(["build Ada", "revoke Ada", "dispose Ada"]);
    expect(other.events.map(({ kind }) => kind)).toEqual(["ready", "locked"]);
    expect(readTabProfile()).toBeNull();
    // Code that kept the old runtime cannot go on using the account: its requests are rejected
    // after the lock.
    await expect(runtime?.authorizedFetch("/v3/bootstrap")).rejects.toThrow("not ready");
  });

  test("a switch disposes one runtime before it builds the next", async () => {
    const { window } = await withAdaAndBob();
    await switchToProfile(window.session, window.profile("Ada"));
    await window.reaches("ready");
    // Bob is open at the outset, so the log begins with his revocation. A build before his
    // disposal would mean two live runtimes at once.
    expect(window.runtimeLog).toEqual(["revoke Bob", "dispose Bob", "build Ada"]);
  });

  test("signing out removes the profile", async () => {
    const { window } = await withAda();
    const { profileId } = window.profile("Ada");
    await transitionAccount(window.session, { kind: "remove", profileId });
    await window.reaches("no-profiles");
    expect(window.state.profiles).toEqual([]);
  });

  test("a failed lock says so, and neither the worker nor a retry reopens the account", async () => {
    const { window } = await withAda(PIN);
    const { agent } = window.session;
    // The lock never reaches the worker, so the worker keeps Ada open while the gate has already
    // let go of her.
    vi.spyOn(agent, "lock").mockRejectedValueOnce(new Error("Account session RPC timed out: lock"));
    await lockOpenAccount(window.session);
    // Reads the worker's state again, which is still ready. The gate must not take that as a
    // reason to open Ada.
    await agent.initialize();
    expect(window.state).toMatchObject({
      view: "failure",
      notice: expect.stringContaining("may still be open"),
    });

    // The spy is used up, so retryGate can now finish the lock noted in failedLock. It then shows
    // the accounts and skips routeStart, which would have joined the open session.
    await window.gate.retry();
    expect([window.state.view, agent.getSnapshot().state]).toEqual(["chooser", "locked"]);
    expect(window.runtimeLog).toEqual(["build Ada", "revoke Ada", "dispose Ada"]);
  });

  test("a failed revocation still locks", async () => {
    const { window } = await withAda();
    const { runtime } = window.state;
    if (runtime)
      vi.spyOn(runtime, "revokeWorkflowCreatorActivations").mockRejectedValue(new Error("No."));
    // The caller learns of the failed revocation, but only after the worker has been locked.
    await expect(window.session.lockAccountSession("manual")).rejects.toThrow("No.");
    expect(window.session.agent.getSnapshot().state).toBe("locked");
  });
});

describe("an unlock", () => {
  // Opens Ada, locks her again and empties the log, so that what a test finds in runtimeLog comes
  // from its own unlock. The profile is looked up at each call, in the window's current list.
  async function locked(form = {}) {
    const { device, window } = await withAda(form);
    await lockOpenAccount(window.session);
    await window.reaches("locked");
    window.runtimeLog.length = 0;
    const unlock = (pin?: string) => unlockProfile(window.session, window.profile("Ada"), pin);
    return { device, window, unlock };
  }

  test("with a wrong PIN returns to the panel, and with the right one opens", async () => {
    // The blank came with a paste, and is no part of the PIN.
    const { window, unlock } = await locked({ ...PIN, pin: `${PIN.pin} ` });
    await unlock("4072");
    expect(window.state).toMatchObject({
      view: "locked",
      error: "The profile could not be unlocked.",
    });
    await unlock("4071");
    expect(window.state).toMatchObject({ view: "ready", error: null });
    // A single build shows that the wrong PIN failed before any runtime was made.
    expect(window.runtimeLog).toEqual(["build Ada"]);
  });

  test("that fails in a key operation succeeds in a fresh worker and leaves a trace", async () => {
    const { device, window, unlock } = await locked();
    // The error has an empty message, so only its name and the step in which it occurred can end
    // up in the trace.
    vi.spyOn(crypto.subtle, "generateKey").mockRejectedValueOnce(
      new DOMException("", "OperationError"),
    );
    await unlock();
    expect(window.state).toMatchObject({
      view: "ready",
      unlockTrace: "attempt1:generate-proof-key:OperationError;attempt2:ok",
    });
    // The worker that failed and the fresh one that took over.
    expect(device.workers.size).toBe(2);
  });

  test("during a restart of the server blames the server, and succeeds once that answers", async () => {
    const { device, window, unlock } = await locked();
    const body = { message: "Starting." };
    // Builds a new Response for each request, because a body can be read only once. A 503 is a
    // verdict on neither session nor profile, hence the null notice below.
    device.services.unshift({ fetch: () => Response.json(body, { status: 503 }) });
    await unlock();
    expect(window.state).toMatchObject({
      view: "locked",
      error: expect.stringContaining("Could not connect to the Zanvo server"),
      notice: null,
    });
    device.services.shift();
    // No second call of unlock is needed: the profile is device-protected, so the restart opens it
    // without asking.
    await window.gate.serverAnswered(false);
    expect(window.state.view).toBe("ready");
  });

  test("of a profile that the server has forgotten keeps the profile", async () => {
    const { device, window, unlock } = await locked();
    // A new account server in front of the old one knows no enrollments, so it refuses Ada's keys.
    device.services.unshift(createAccountServer());
    await unlock();
    expect(window.state).toMatchObject({
      view: "locked",
      error: expect.stringMatching(/could not authenticate.*date and time.*not enrolled/),
      notice: expect.stringContaining("was preserved"),
    });
    expect(await device.vault.listProfiles()).toHaveLength(1);
  });

  test("of an account that another window has removed returns to the accounts", async () => {
    const { device, window, unlock } = await locked(PIN);
    // Removed directly in the vault, so this window's list still shows Ada and the unlock starts
    // from an outdated entry.
    await device.vault.removeProfile(window.profile("Ada").profileId);
    await unlock("4071");
    expect(window.state).toMatchObject({
      view: "no-profiles",
      profiles: [],
      notice: expect.stringContaining("was not found"),
    });
  });

  test("waits for a local runtime that is still starting", async () => {
    const { window, unlock } = await locked();
    const starting = new Error("The local machine runtime is waking [daemon_starting]");
    vi.spyOn(window.session.agent, "unlock").mockRejectedValueOnce(starting);
    // The label is gone again once the unlock ends, so a subscriber collects each one as it
    // appears.
    const labels = new Set<string | null>();
    window.gate.store.subscribe(() => labels.add(window.state.workingLabel));
    await unlock();
    expect(labels).toContain("Starting the local runtime…");
    expect(window.state.view).toBe("ready");
  });

  test("renews the session once when the runtime's first request is refused", async () => {
    const { window, unlock } = await locked();
    window.whileBuilding.mockRejectedValueOnce(
      new Error("browser session proof has already been used"),
    );
    await unlock();
    // The first build fails and the second follows the renewal. There is no disposal between them,
    // since the first never yielded a runtime.
    expect([window.state.view, ...window.runtimeLog]).toEqual(["ready", "build Ada", "build Ada"]);
  });

  test("does not undo another window's lock by that renewal", async () => {
    const { window, unlock } = await locked(PIN);
    const { agent } = window.session;
    // Bound before the spy is set; otherwise the replacement below would call itself.
    const unlockWorker = agent.unlock.bind(agent);
    // Puts the lock exactly between the refusal and the renewal: the next unlock first locks the
    // worker, as another window might, and only then passes on the material. The error thrown
    // afterwards is what sets off the renewal.
    window.whileBuilding.mockImplementationOnce(async () => {
      vi.spyOn(agent, "unlock").mockImplementationOnce(async (material) => {
        await agent.lock("manual");
        return unlockWorker(material);
      });
      throw new Error("browser session proof has already been used");
    });
    await unlock("4071");
    expect(window.state.runtime).toBeNull();
    // Asks the worker itself, because a window without a runtime could still have left the worker
    // open.
    expect((await agent.initialize()).state).toBe("locked");
  });

  test("that a hung worker never takes up moves to a new worker", async () => {
    const { device, window, unlock } = await locked();
    const timeout = new Error("Account session RPC timed out: unlock");
    // Both timeouts hit unlock calls; the third call goes through to the real method, by then with
    // a new worker.
    vi.spyOn(window.session.agent, "unlock")
      .mockRejectedValueOnce(timeout)
      .mockRejectedValueOnce(timeout);
    // Only setTimeout is faked, so the pauses between attempts pass at once while other timers run
    // as usual.
    vi.useFakeTimers({ toFake: ["setTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    const unlocked = unlock();
    await vi.waitUntil(() => window.state.workingLabel);
    await vi.advanceTimersByTimeAsync(3000);
    await unlocked;
    expect([window.state.view, device.workers.size]).toEqual(["ready", 2]);
  });

  test("that another window's lock overtakes disposes its runtime and reports nothing", async () => {
    const { device, window, unlock } = await locked(PIN);
    const other = await device.openWindow();
    // Holds the build until the other window's lock has arrived here, so the finished runtime is
    // certain to be out of date.
    window.whileBuilding.mockImplementationOnce(async () => {
      await other.session.agent.lock("manual");
      await window.reaches("chooser");
    });
    await unlock("4071");
    expect(window.state).toMatchObject({ view: "chooser", error: null, runtime: null });
    // The runtime was built but never shown, and still has to be disposed. Nothing is revoked,
    // because this window did not lock.
    expect(window.runtimeLog).toEqual(["build Ada", "dispose Ada"]);
  });

  // Three of these messages contain "timed out" and yet need different texts: the RPC timeout
  // blames the broker, the TimeoutError says still starting, and the NotAllowedError counts as
  // cancelled. Matching on those words alone would mix them up.
  test.each([
    [new Error("The local machine runtime crashed. [daemon_crashed]"), "[daemon_crashed]"],
    [new Error("Account session RPC timed out: unlock"), "broker stopped responding"],
    [new DOMException("signal timed out", "TimeoutError"), "still starting"],
    [new TypeError("Failed to fetch"), `the Zanvo server at ${SERVER_URL}.`],
    [
      new DOMException("It either timed out or was not allowed.", "NotAllowedError"),
      "was cancelled",
    ],
  ])("that fails with %s says %j", (failure, text) => {
    expect(unlockErrorText(failure, SERVER_URL)).toContain(text);
  });
});

describe("what other windows do", () => {
  test("an account opened elsewhere replaces the open one", async () => {
    const { device, window } = await withAdaAndBob();
    const other = await device.openWindow();
    const { accountId } = window.profile("Ada");
    await unlockProfile(other.session, other.profile("Ada"));
    await vi.waitUntil(() => window.state.runtime?.accountId === accountId);
    // The change is reported before the new account is ready, and names both accounts. Bob's own
    // opening is not in the list, as it precedes the test.
    expect(window.events).toEqual([
      { kind: "account-changed", previousAccountId: window.profile("Bob").accountId, accountId },
      { kind: "ready", accountId },
    ]);
  });

  test("an account added elsewhere closes the open one and is offered by the chooser", async () => {
    const { device, window } = await withAda();
    // Unlike the test above, the account is new to this window, which therefore ends on the
    // chooser instead of moving into it.
    await (await device.openWindow()).createAccount("Bob");
    await window.reaches("chooser");
    // The longer list can arrive after the view has changed, so it is waited for separately.
    await vi.waitUntil(() => window.state.profiles.length === 2);
    expect(window.runtimeLog).toEqual(["build Ada", "dispose Ada"]);
  });

  test("an overtaken runtime is disposed before the newer one is built", async () => {
    const { device, window } = await withAdaAndBob();
    const other = await device.openWindow();
    // While Ada's runtime is being built, Bob is unlocked in the worker. The call of initialize
    // makes sure that this window knows of it before the build goes on.
    window.whileBuilding.mockImplementationOnce(async () => {
      await other.unlockInWorker("Bob");
      await window.session.agent.initialize();
    });
    await window.unlockInWorker("Ada");
    await vi.waitUntil(() => window.events.some(({ kind }) => kind === "ready"));
    expect(window.runtimeLog).toEqual(["dispose Bob", "build Ada", "dispose Ada", "build Bob"]);
  });

  test("a following window without an open account unlocks the announced profile", async () => {
    const { window } = await withAdaAndBob({ followDeviceActiveProfile: true });
    // Without a target the account is only closed, so the window is left with nothing open.
    await transitionAccount(window.session, null);
    await window.reaches("chooser");
    await followAnnouncedProfile(window.session, window.profile("Ada").profileId);
    expect([window.state.view, window.runtimeLog.at(-1)]).toEqual(["ready", "build Ada"]);
  });

  test("a following window moves to the announced profile", async () => {
    const { window } = await withAdaAndBob({ followDeviceActiveProfile: true });
    await followAnnouncedProfile(window.session, window.profile("Bob").profileId);
    await followAnnouncedProfile(window.session, "unknown");
    await followAnnouncedProfile(window.session, window.profile("Ada").profileId);
    await window.reaches("ready");
    // One switch in the log for three announcements: Bob was already open and "unknown" matches no
    // stored profile, so both leave the window as it is.
    expect(window.runtimeLog).toEqual(["revoke Bob", "dispose Bob", "build Ada"]);
  });
});

describe("an expired browser session", () => {
  test("is renewed under the same runtime", async () => {
    const { device, window } = await withAda();
    device.accounts.endBrowserSessions();
    // The request meets a session that the server has ended. It is renewed on the way, and the
    // caller sees only the 200.
    expect((await window.state.runtime?.authorizedFetch("/v3/bootstrap"))?.status).toBe(200);
    expect(window.runtimeLog).toEqual(["build Ada"]);
  });

  test("retires the runtime where the caller asks for that", async () => {
    const { device, window } = await withAda({}, { retireRuntimeOnNonReadyAgentState: true });
    // The agent leaves the ready state during the recovery. With the option set, that alone
    // retires the runtime, hence the interrupted event between two ready ones.
    await window.session.agent.recoverBrowserSession();
    await window.reaches("ready");
    expect(window.events.map(({ kind }) => kind)).toEqual(["ready", "interrupted", "ready"]);

    // This server has no enrollment for Ada, so the recovery cannot succeed and the gate has to
    // end on the failure view.
    device.services.unshift(createAccountServer());
    await expect(window.session.agent.recoverBrowserSession()).rejects.toThrow();
    expect(window.state).toMatchObject({
      view: "failure",
      error: expect.stringContaining("not enrolled"),
    });
  });
});
