/** A window shows an account only while it is meant to, and never with another account's keys. */
import { newProfile } from "@zanvo/zoda/browserVault/testing/testProfiles";
import { windowDraftMemory } from "@zanvo/zoda/drafts/windowDraftMemory";
import { IDBObjectStore } from "fake-indexeddb";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import {
  followAnnouncedProfile,
  handlePublishedSnapshot,
  lockOpenAccount,
  transitionAccount,
} from "./accountTransitions";
import { rememberTabProfile } from "./gateMemory";
import { materialFromProfile, unlockProfile } from "./profileUnlock";
import { createAccount } from "./setup/createAccount";
import { recoverAccount } from "./setup/recoverAccount";
import { installStorage, PIN, withAda, withAdaAndBob } from "./testing/storedAccounts";
import type { TestWindow } from "./testing/testDevice";

/**
 * Two tests throw this from a build: one where a lock has overtaken the opening, and one where the
 * opening keeps failing.
 */
const REPLAYED = new Error("browser session proof has already been used");

/**
 * Needs a window that shows an open account: with no runtime `lockOpenAccount` returns at once,
 * and the wait for the panel would find nothing to wait for.
 */
async function lock(window: TestWindow): Promise<void> {
  // Resolves before the panel is up, because `handleLock` starts `continueAfterLock` without
  // awaiting it. The next line therefore waits for the view.
  await lockOpenAccount(window.session);
  await window.reaches("locked");
  // Empties the same array instead of replacing it, so a test that locks first sees just what
  // happens after the lock.
  window.runtimeLog.length = 0;
}

/**
 * Passes no PIN, so it suits the accounts of `withAda()` but not those of `withAda(PIN)`.
 */
const unlockAda = (window: TestWindow) => unlockProfile(window.session, window.profile("Ada"));
/**
 * Asks the worker itself, whose state can differ from the window's view: a window may stay on the
 * chooser while the shared worker is "ready".
 */
const workerState = async ({ session }: TestWindow) => (await session.agent.initialize()).state;

describe("a window stays closed", () => {
  test("after another window's lock, even when the account is unlocked there again", async () => {
    const { device, window } = await withAda();
    const other = await device.openWindow();
    await lock(other);
    // This window did not ask for the lock, so it has no pending intent and ends on the chooser,
    // while the other one ends on Ada's panel. The lock has also set `hold` here, which makes
    // `followReadyAccount` ignore the "ready" state that the next unlock publishes.
    await window.reaches("chooser");
    await unlockAda(other);
    expect(await workerState(window)).toBe("ready");
    // The answer is not used. One more round trip to the worker gives a wrongly started opening
    // time to appear in the log.
    await window.session.agent.getRuntimeMaterial();
    expect([window.state.view, ...window.runtimeLog]).toEqual([
      "chooser",
      "build Ada",
      "dispose Ada",
    ]);
  });

  test("when its tab remembers another account than the one that is open", async () => {
    const { device, window } = await withAdaAndBob();
    installStorage("sessionStorage");
    rememberTabProfile(window.profile("Ada").profileId);
    const reloaded = await device.openWindow();
    // Bob is the account open in the worker, but the tab remembers Ada. The empty log shows that
    // Bob's runtime was not even built and then discarded.
    expect([reloaded.state.view, ...reloaded.runtimeLog]).toEqual(["chooser"]);
  });

  test("when the gate unmounts during an unlock", async () => {
    const { window } = await withAda();
    await lock(window);
    const { session, gate } = window;
    // Taken before the spy replaces the method, so that the mock reaches the real unlock and does
    // not call itself.
    const unlock = session.agent.unlock.bind(session.agent);
    vi.spyOn(session.agent, "unlock").mockImplementationOnce((material) =>
      unlock(material).finally(() => gate.stop()),
    );
    // The worker has finished its unlock when the gate stops, but `unlockProfile` has not yet seen
    // the result. It must notice the stop before it builds a runtime.
    await unlockAda(window);
    expect(window.runtimeLog).toEqual([]);
  });

  test("when the person locks elsewhere while its unlock waits for the local runtime", async () => {
    const { device, window } = await withAda();
    installStorage("localStorage");
    await lock(window);
    const other = await device.openWindow();
    // The first attempt fails like one that meets a starting local runtime, and the lock arrives
    // during it. Only this call is mocked: a second attempt would reach the real worker and leave
    // it "ready", against the person's lock.
    vi.spyOn(window.session.agent, "unlock").mockImplementationOnce(async () => {
      await lock(other);
      throw new Error("The local machine runtime is waking [daemon_starting]");
    });
    await unlockAda(window);
    expect([window.state.view, await workerState(window)]).toEqual(["locked", "locked"]);
  });
});

// Both windows share one worker. If a failed unlock locked that worker to clean up, the account
// would also close in the window that shows it, so the failure must stay within the window that
// caused it.
test("a wrong PIN in one window leaves the account open that another window shows", async () => {
  const { device, window } = await withAda(PIN);
  const other = await device.openWindow();
  await unlockProfile(other.session, other.profile("Ada"), "4072");
  expect(other.state).toMatchObject({ view: "locked", error: expect.stringContaining("unlocked") });
  expect([window.state.view, await workerState(window)]).toEqual(["ready", "ready"]);
});

test("a full disk in one window leaves the account open that another window shows", async () => {
  const { device, window } = await withAda(PIN);
  const other = await device.openWindow();
  const full = new DOMException("The quota has been exceeded.", "QuotaExceededError");
  // Patches the prototype, so a write to any object store fails. The PIN is right this time, and
  // the unlock still fails because it has something to store.
  const put = vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(() => {
    throw full;
  });
  // Registered before the assertions, so a failing one cannot leave the later tests with a
  // database that refuses writes.
  onTestFinished(() => put.mockRestore());
  await unlockProfile(other.session, other.profile("Ada"), PIN.pin);
  expect(other.state).toMatchObject({ view: "locked", error: expect.stringContaining("be full") });
  expect([window.state.view, await workerState(window)]).toEqual(["ready", "ready"]);
});

test("a profile without the account's key leaves the account open that another window shows", async () => {
  const { device, window } = await withAda();
  const other = await device.openWindow();
  const { header, secrets } = await device.vault.unlock(window.profile("Ada").profileId);
  const { accountContentKey: _, ...others } = secrets;
  // The cast is needed because the type demands the key that was just taken out.
  await device.vault.replaceProfile({
    ...header,
    secrets: others as typeof secrets,
    recoveryConfirmationHash: newProfile("ada").recoveryConfirmationHash,
  });
  await unlockAda(other);
  expect(other.state).toMatchObject({
    view: "locked",
    error: "Profile secret 'accountContentKey' is missing.",
  });
  expect([window.state.view, await workerState(window)]).toEqual(["ready", "ready"]);
});

test("a setup that fails in one window leaves the account open that another window shows", async () => {
  const { device, window } = await withAda(PIN);
  const other = await device.openWindow();
  other.fill("recovering", { recoverName: "Ada", recoveryKey: "mistyped" });
  await recoverAccount(other.session);
  expect(other.state).toMatchObject({ view: "recovering", error: expect.any(String) });
  // A space is not allowed in a URL's host, so this setup fails on the address itself. The
  // recovery before it fails on its key, and both must stay on their own form with an error.
  await other.createAccount("Bob", { serverUrl: "https://typo example" });
  expect(other.state).toMatchObject({ view: "creating", error: expect.any(String) });
  expect([window.state.view, await workerState(window)]).toEqual(["ready", "ready"]);
});

describe("the runtime is disposed", () => {
  test("when the gate unmounts", async () => {
    const { window } = await withAda();
    // Nothing is awaited before the log is read, so the disposal has to happen within `stop`
    // itself.
    window.gate.stop();
    expect(window.runtimeLog).toEqual(["build Ada", "dispose Ada"]);
  });

  test("when the worker opens an account that the window does not list", async () => {
    const { device, window } = await withAda();
    const material = materialFromProfile(
      await device.vault.unlock(window.profile("Ada").profileId),
    );
    // These are Ada's own keys under a profile id that the window's list lacks.
    // `followReadyAccount` finds no profile for the published state, drops the runtime and shows
    // the chooser.
    await window.session.agent.unlock({ ...material, profileId: "unlisted" });
    expect(window.state).toMatchObject({ view: "chooser", runtime: null });
  });

  test("when the server no longer accepts the device", async () => {
    const { device, window } = await withAda();
    const error = "invalid_browser_session";
    const message = "This device was removed.";
    // Placed ahead of the existing services so that its 401 is the answer that counts. Returning
    // null leaves the other addresses to them.
    device.services.unshift({
      fetch: ({ url }) =>
        url.includes("/auth/") ? Response.json({ error, message }, { status: 401 }) : null,
    });
    await expect(window.state.runtime?.authorizedFetch("/v3/auth/principal")).rejects.toThrow(
      message,
    );
    await window.reaches("chooser");
    expect(window.state).toMatchObject({ runtime: null, notice: expect.stringContaining(message) });
  });

  test("as soon as a lock has failed", async () => {
    const { window } = await withAda();
    // The mock never reaches the worker, which stays open. The window must take the account off
    // the screen all the same.
    vi.spyOn(window.session.agent, "lock").mockRejectedValueOnce(new Error("Silent."));
    // Resolves even though the agent's lock rejects: `transitionAccount` catches the error and
    // drops the runtime there, so the log can be read without waiting for a view.
    await lockOpenAccount(window.session);
    expect(window.runtimeLog).toEqual(["build Ada", "revoke Ada", "dispose Ada"]);
  });
});

describe("an opening", () => {
  test("refuses the keys of another account", async () => {
    const { device, window } = await withAdaAndBob();
    const ada = materialFromProfile(await device.vault.unlock(window.profile("Ada").profileId));
    const bob = window.session.agent.getSnapshot();
    // The snapshot is Bob's and the material Ada's. The empty log shows that the mismatch is found
    // before a build starts.
    await expect(window.session.openReadyRuntime(bob, ada)).rejects.toThrow("no longer matches");
    expect(window.runtimeLog).toEqual([]);
  });

  test("is shared by two callers", async () => {
    const { window } = await withAda();
    const open = () => window.session.openReadyRuntime(window.session.agent.getSnapshot());
    // The first "build Ada" comes from `withAda`. Two separate openings would add a second pair of
    // "dispose Ada" and "build Ada" to the one expected here.
    await Promise.all([open(), open()]);
    expect(window.runtimeLog).toEqual(["build Ada", "dispose Ada", "build Ada"]);
  });

  test("that a lock has overtaken neither renews the session nor reports its failure", async () => {
    const { window } = await withAda();
    await lock(window);
    // Runs in the middle of the build. Only this build fails, so a renewal followed by another try
    // would succeed and reopen the account that was just locked.
    window.whileBuilding.mockImplementationOnce(async () => {
      // Locks through the agent, without an intent, as another window's lock would arrive. Hence
      // the chooser and not Ada's panel.
      await window.session.agent.lock("manual");
      await window.reaches("chooser");
      throw REPLAYED;
    });
    await unlockAda(window);
    expect(window.state).toMatchObject({ view: "chooser", error: null });
    expect(await workerState(window)).toBe("locked");
  });

  test.each([new Error("No runtime."), REPLAYED])(
    "that keeps failing with %s leaves no keys in the worker",
    async (failure) => {
      const { window } = await withAda();
      await lock(window);
      // Fails every build and not just the first, so retries cannot rescue the opening. Giving up
      // must then take the keys out of the worker as well.
      window.whileBuilding.mockRejectedValue(failure);
      await unlockAda(window);
      expect(await window.session.agent.getRuntimeMaterial()).toBeNull();
    },
  );
});

describe("an announced profile is ignored", () => {
  test("when it belongs to another server", async () => {
    const { device, window } = await withAda();
    const far = newProfile("far", { serverUrl: "https://far.example" });
    const { header } = await device.vault.createProfile(far);
    // The profile is in the vault, but the window does not list it even after the refresh that an
    // unknown id causes, so the announcement is dropped.
    await followAnnouncedProfile(window.session, header.profileId);
    expect(window.runtimeLog).toEqual(["build Ada"]);
  });

  test("while a new recovery key is on the screen", async () => {
    const { window } = await withAda();
    await lock(window);
    window.fill("creating", { accountName: "Bob" });
    await createAccount(window.session);
    // Ada is listed and not open, so nothing but the view stands in the way of opening her
    // account. `isBusy` has to stop it before the key's page is replaced.
    await followAnnouncedProfile(window.session, window.profile("Ada").profileId);
    expect(window.state.view).toBe("recovery-confirmation");
  });
});

// Whichever way Ada's runtime ended, `closeForLock` must find nothing left to close at the final
// lock. With no intent either, `handleLock` then returns before it changes the view.
test.each([
  ["was closed", false],
  ["was interrupted", true],
])(
  "a lock leaves a new recovery key on screen after an account that %s",
  async (_how, isRetired) => {
    const { window } = await withAda({}, { retireRuntimeOnNonReadyAgentState: true });
    const { agent } = window.session;
    if (isRetired) {
      // Handed straight to the gate, so the worker itself has no error. The runtime is retired
      // here because the option above is set.
      handlePublishedSnapshot(window.session, { ...agent.getSnapshot(), state: "error" });
    } else {
      await lock(window);
    }
    window.fill("creating", { accountName: "Bob" });
    await createAccount(window.session);
    await agent.lock("manual");
    expect(window.state.view).toBe("recovery-confirmation");
  },
);

test("a recovery key that was typed but not used is forgotten", async () => {
  const { window } = await withAda();
  await lock(window);
  window.fill("recovering", { recoveryKey: "TYPED" });
  window.gate.store.navigate("add-account");
  expect(window.state.form.recoveryKey).toBe("");
  // Typed again, because the navigation has emptied the field and the second way out, an unlock,
  // would otherwise prove nothing.
  window.fill("recovering", { recoveryKey: "TYPED" });
  await unlockAda(window);
  expect(window.state.form.recoveryKey).toBe("");
});

test("signing out forgets the account's unsent drafts", async () => {
  const { window } = await withAda();
  const { profileId, accountId } = window.profile("Ada");
  const forget = vi.spyOn(windowDraftMemory, "forget");
  onTestFinished(() => forget.mockRestore());
  await transitionAccount(window.session, { kind: "remove", profileId });
  // `transitionAccount` resolves while the removal is still running. The drafts are forgotten
  // after the vault has removed the profile, and by account id, not profile id.
  await window.reaches("no-profiles");
  expect(forget).toHaveBeenCalledExactlyOnceWith(accountId);
});
