/*
 * Drives the setup flows through test windows and checks the state that each one leaves in the
 * gate's store. A test usually fills a form, runs a flow, and then compares the view, the error
 * and the profiles with what the device's vault and its list of requests show. The flows put their
 * failures into the store instead of rejecting, so an awaited flow proves nothing until the state
 * is checked. Failures are staged by mocking a vault, agent or session method once or for good, by
 * losing responses, or by putting a service ahead of the others.
 */
import { newProfile } from "@zanvo/zoda/browserVault/testing/testProfiles";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { createPairingRelay } from "../../../dev/platform/pairingRelay";
import { lockOpenAccount } from "../accountTransitions";
import { unlockProfile } from "../profileUnlock";
import { pairingComputer } from "../testing/pairingComputer";
import { PIN, withAda } from "../testing/storedAccounts";
import { SERVER_URL, type TestWindow, testDevice } from "../testing/testDevice";
import { connectCloudZoda, findNearbyDevice } from "./connectDevice";
import { createAccount, finishAccountSetup } from "./createAccount";
import { approveDevelopmentPairing, startDevelopmentPairing } from "./developmentPairing";
import { recoverAccount } from "./recoverAccount";
import { findStoredProfile } from "./storedAccount";

type PairingComputer = Awaited<ReturnType<typeof pairingComputer>>;

/**
 * Plays both sides of a pairing. It returns when the attempt has ended, whether or not an account
 * opened, so callers must check the state themselves.
 */
async function pairByCode(window: TestWindow, computer: PairingComputer): Promise<void> {
  const offer = await computer.offer();
  window.fill("connecting", { pairingCode: offer.code });
  // Not awaited yet: the attempt ends only after the approval below, so waiting here would hang.
  const connected = connectCloudZoda(window.session);
  const shown = await vi.waitUntil(() => window.state.verificationZoda, { timeout: 5000 });
  expect(await offer.verificationCode()).toBe(shown);
  await offer.approve();
  await connected;
}

// The tests in this block run once for each kind of vault.
describe.each(["per-browser", "shared"] as const)("with the %s vault", (vaultKind) => {
  test("a new account opens only after its recovery key, and signs its requests", async () => {
    const window = await (await testDevice(vaultKind)).openWindow();
    expect(window.state.view).toBe("no-profiles");
    window.fill("creating", PIN);
    // Only the protection was filled in, so the name must be the one offered when the form is
    // shown.
    expect(window.state.form.accountName).not.toBe("");
    // The first call reaches `startWorking` before its first await, so the second one finds
    // another view and returns without making an account.
    await Promise.all([createAccount(window.session), createAccount(window.session)]);
    expect(window.state).toMatchObject({ view: "recovery-confirmation", runtime: null });

    window.gate.store.editForm({ acknowledged: true });
    await finishAccountSetup(window.session);
    // The form is back to its defaults, so the PIN does not linger there, while the stored profile
    // keeps its PIN protection.
    expect(window.state).toMatchObject({
      view: "ready",
      newAccount: null,
      form: { protection: "device", pin: "" },
      profiles: [{ protection: "pin", recoveryConfirmedAt: expect.any(Number) }],
    });
    // The status 200 shows that the server accepts requests made through the opened runtime.
    expect((await window.state.runtime?.authorizedFetch("/v3/auth/principal"))?.status).toBe(200);
  });

  test("a refused PIN never reaches the server", async () => {
    const device = await testDevice(vaultKind);
    const window = await device.openWindow();
    // Three digits are refused before `startSetup`, so the person stays on the form and there is
    // no account to undo.
    await window.createAccount("Ada", { protection: "pin", pin: "123" });
    expect(window.state).toMatchObject({
      view: "creating",
      error: expect.stringMatching(/^PIN must/),
    });
    expect(device.requests).not.toContain("/v3/auth/accounts");
  });

  test("after a refused store, another protection finishes the same account", async () => {
    const device = await testDevice(vaultKind);
    const window = await device.openWindow();
    // Fails only the first store. The server has already made the account by then, which is why
    // the recovery key step is shown and not the form.
    vi.spyOn(device.vault, "createProfile").mockRejectedValueOnce(new Error("Dismissed."));
    window.fill("creating", { accountName: "Ada" });
    await createAccount(window.session);
    expect(window.state).toMatchObject({ view: "recovery-confirmation", error: "Dismissed." });

    // `storeNewAccount` reads the form again, so the PIN chosen after the failure applies.
    window.gate.store.editForm(PIN);
    await finishAccountSetup(window.session);
    // The key was never acknowledged, so `confirmRecovery` is skipped and the time stays null.
    expect(window.state).toMatchObject({
      view: "ready",
      profiles: [{ protection: "pin", recoveryConfirmedAt: null }],
    });
    // One request in total means that the second step reused the held account.
    expect(device.requests.filter((path) => path === "/v3/auth/accounts")).toHaveLength(1);
  });

  test("a profile that another window has removed is stored anew with its recovery key", async () => {
    const device = await testDevice(vaultKind);
    const window = await device.openWindow();
    window.fill("creating", { accountName: "Ada" });
    await createAccount(window.session);
    // Removed behind the window's back: `newAccount.stored` still names the profile, but the vault
    // no longer lists it, so `finishAccountSetup` has to store it again.
    await device.vault.removeProfile(window.profile("Ada").profileId);
    window.gate.store.editForm({ acknowledged: true });
    await finishAccountSetup(window.session);
    expect(window.state).toMatchObject({
      view: "ready",
      profiles: [{ accountName: "Ada", recoveryConfirmedAt: expect.any(Number) }],
    });
  });

  test("recovery replaces a profile whose PIN is forgotten, and the account stays open", async () => {
    const device = await testDevice(vaultKind);
    const window = await device.openWindow();
    const recoveryKey = await window.createAccount("Ada", PIN);
    await lockOpenAccount(window.session);
    await window.reaches("locked");

    // This PIN must not carry over into the recovery: the profile that replaces the old one is
    // expected to have "device" protection.
    window.fill("creating", PIN);
    window.fill("recovering", { recoverName: "Ada", recoveryKey: "0".repeat(64) });
    // The first attempt fails before `replaceProfile`, so the profile with the PIN survives and
    // the typed name stays.
    await recoverAccount(window.session);
    expect(window.state).toMatchObject({ view: "recovering", form: { recoverName: "Ada" } });
    expect(await device.vault.listProfiles()).toMatchObject([{ protection: "pin" }]);

    window.gate.store.editForm({ recoveryKey });
    await recoverAccount(window.session);
    // A second sign-in would mean that the worker was handed another id than the stored one.
    expect(device.requests).not.toContain("/v3/auth/browser-sessions");
    // Asks the worker for its state once more, in case a late answer would close the account.
    await window.session.agent.initialize();
    expect(window.state).toMatchObject({
      view: "ready",
      form: { recoveryKey: "" },
      profiles: [{ protection: "device" }],
    });
    // A window opened afterwards gets in without a PIN, so the replacement holds for the whole
    // device.
    expect((await device.openWindow()).state.view).toBe("ready");
  });

  test("pairing keeps a stored profile that works, and replaces one that the server refuses", async () => {
    const device = await testDevice(vaultKind);
    const computer = await pairingComputer(device);
    const window = await device.openWindow();
    const pair = () => pairByCode(window, computer);

    await pair();
    await window.session.agent.initialize();
    expect(window.state).toMatchObject({
      view: "ready",
      connecting: false,
      profiles: [{ accountName: "Computer", pairedMachine: { machineId: "desk" } }],
    });

    await lockOpenAccount(window.session);
    await window.reaches("locked");
    // The stored profile is only locked and still works, so it is not replaced. The vault refuses
    // the duplicate, and the failed attempt leaves the worker locked.
    await pair();
    expect(window.state).toMatchObject({
      view: "connecting",
      error: expect.stringContaining("already saved"),
    });
    expect(window.session.agent.getSnapshot().state).toBe("locked");

    // A single refusal by the server is enough for the next pairing to treat the profile as
    // unusable and replace it.
    vi.spyOn(window.session.agent, "unlock").mockRejectedValueOnce(
      new Error("client_enrollment_required"),
    );
    await unlockProfile(window.session, window.profile("Computer"));
    await pair();
    expect(window.state.view).toBe("ready");
  }, 30_000);
});

// The last column is the view that follows. When the vault's response is lost, the account already
// exists on the server, so its recovery key is shown; in the other rows the form stays.
test.each([
  ["creating", "/v3/auth/accounts", createAccount, "creating"],
  ["creating", "/v3/device/browser-vault", createAccount, "recovery-confirmation"],
  ["recovering", "/v3/auth/recovery/challenges", recoverAccount, "recovering"],
] as const)("%s ends although the response of %s is lost", async (view, path, setUp, next) => {
  const device = await testDevice("shared");
  const window = await device.openWindow();
  const form = { accountName: "Ada", recoverName: "Ada", recoveryKey: "0".repeat(64) };
  window.fill(view, form);
  device.loseResponses(path);
  // Drops the requests made while the window opened, so that the wait below cannot end early on
  // one of them.
  device.requests.length = 0;
  // Faked only once the window is open, so that opening it runs on real time and the half minute
  // below passes at once.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const attempt = setUp(window.session);
  await vi.waitUntil(() => device.requests.includes(path));
  // Time moves on only after the request has gone out. If no time limit covered the request,
  // awaiting the attempt would hang.
  await vi.advanceTimersByTimeAsync(30_000);
  await attempt;
  expect(window.state).toMatchObject({
    view: next,
    error: expect.stringMatching(/^Could not connect/),
    form: view === "creating" ? { accountName: "Ada" } : form,
  });
});

// This vault lacks `assertProtection`, `canUnlock` and `replaceProfile`, which the flows call only
// if they are present.
test("a caller's vault without the safeguards creates, recovers and connects accounts", async () => {
  const device = await testDevice();
  const { vault } = device;
  const window = await device.openWindow({}, async () => ({
    listProfiles: () => vault.listProfiles(),
    getActiveProfileId: () => vault.getActiveProfileId(),
    createProfile: (profile) => vault.createProfile(profile),
    unlock: (profileId, pin) => vault.unlock(profileId, pin),
    selectProfile: (profileId) => vault.selectProfile(profileId),
    confirmRecovery: (profileId, recoveryKey) => vault.confirmRecovery(profileId, recoveryKey),
    removeProfile: (profileId) => vault.removeProfile(profileId),
  }));
  const recoveryKey = await window.createAccount("Ada");
  window.fill("recovering", { recoverName: "Ada", recoveryKey });
  // Without `replaceProfile`, recovery falls back to `createProfile`, which refuses while Ada is
  // still stored.
  await recoverAccount(window.session);
  expect(window.state.error).toContain("already saved");
  await vault.removeProfile(window.profile("Ada").profileId);
  // Needs no new typing, because a failed recovery returns to its view and keeps the name and the
  // key.
  await recoverAccount(window.session);
  expect(window.state.view).toBe("ready");

  await pairByCode(window, await pairingComputer(device));
  expect(window.state).toMatchObject({ view: "ready", selected: { accountName: "Computer" } });
});

test.each([
  ["creating", createAccount],
  ["recovering", recoverAccount],
  ["connecting", connectCloudZoda],
  ["connecting", findNearbyDevice],
] as const)(
  "%s on a page without Web Crypto asks for https and sends nothing",
  async (view, run) => {
    const device = await testDevice();
    const window = await device.openWindow();
    // Fills in what each of the flows reads, so that an empty field cannot be the cause of the
    // refusal.
    window.fill(view, {
      recoverName: "Ada",
      recoveryKey: "0".repeat(64),
      pairingCode: "ABCDEFGHJK",
    });
    device.requests.length = 0;
    // Stubbed after the window has opened, so that the flow under test is what meets the insecure
    // page.
    vi.stubGlobal("isSecureContext", false);
    await run(window.session);
    expect(window.state).toMatchObject({
      view,
      error: expect.stringMatching(/open .* over https\.$/),
    });
    // The list was emptied just before, so this fails if a flow sends anything ahead of
    // `assertPageSecure`.
    expect(device.requests).toEqual([]);
  },
);

test("an account without a typed name takes an offered one", async () => {
  const window = await (await testDevice()).openWindow();
  // A name made of blanks counts as empty.
  await window.createAccount(" ");
  expect(window.state).toMatchObject({
    view: "ready",
    profiles: [{ accountName: expect.stringMatching(/^\w+$/) }],
  });
});

test("a typed server that does not respond is named in the error", async () => {
  const device = await testDevice();
  const window = await device.openWindow();
  // Comes first and rejects every request, as a browser does for a server it cannot reach. The
  // typed address differs from the page's, so its identity is requested and that request fails.
  device.services.unshift({ fetch: () => Promise.reject(new TypeError("Failed to fetch")) });
  await window.createAccount("Ada", { serverUrl: "https://typo.example" });
  expect(window.state).toMatchObject({
    view: "creating",
    error: expect.stringContaining("at https://typo.example."),
  });
});

test("another address of the page's server is kept as the page's, and another server is refused", async () => {
  const device = await testDevice();
  const window = await device.openWindow();
  // The address has no scheme and is completed first. It leads to the page's server, so the
  // profile stores `SERVER_URL` and not what was typed.
  await window.createAccount("Ada", { serverUrl: "localhost:13040" });
  expect(window.profile("Ada").serverUrl).toBe(SERVER_URL);

  const far = "https://far.example";
  // Answers only for the far address and leaves other requests to the services behind it. The
  // identity "far" then differs from the one that the page's server reports.
  device.services.unshift({
    fetch: ({ url }) =>
      url === `${far}/v3/capabilities`
        ? Response.json({ serverIdentity: "far", protocolVersions: [3] })
        : null,
  });
  device.requests.length = 0;
  await window.createAccount("Bob", { serverUrl: "far.example" });
  expect(window.state).toMatchObject({
    view: "creating",
    error: expect.stringContaining(`Open ${far} `),
  });
  window.fill("recovering", { recoverName: "Bob", recoveryKey: "0".repeat(64) });
  await recoverAccount(window.session);
  expect(window.state.error).toContain(`Open ${far} `);
  // Each attempt asks both servers who they are, hence the set. No request to create or recover
  // Bob's account was sent.
  expect([...new Set(device.requests)]).toEqual(["/v3/capabilities"]);
});

test("a pairing that the person has left does not lock the account opened since", async () => {
  const device = await testDevice();
  const computer = await pairingComputer(device);
  const offer = await computer.offer();
  const window = await device.openWindow();
  window.fill("connecting", { pairingCode: offer.code });
  const attempt = connectCloudZoda(window.session);
  // Once the code is shown, the pairing is under way and has something to abandon.
  await vi.waitUntil(() => window.state.verificationZoda, { timeout: 5000 });
  await offer.cancel();
  // Changes the view, which aborts the signal of the pairing that is still running.
  await window.createAccount("Ada");
  // Awaited before the check, so that a late lock or error from the old attempt would be seen.
  await attempt;
  expect(window.state).toMatchObject({ view: "ready", error: null, connecting: false });
});

test("an unknown cloud code is reported", async () => {
  const device = await testDevice();
  // A relay that holds no offers, so the code is well formed but unknown to it.
  device.services.push(createPairingRelay());
  const window = await device.openWindow();
  window.fill("connecting", { pairingCode: "ABCDEFGHJK" });
  await connectCloudZoda(window.session);
  expect(window.state).toMatchObject({
    connecting: false,
    error: expect.stringContaining("This code isn’t available."),
    form: { pairingCode: "" },
  });
});

test("a development pairing id cannot lead to another endpoint", async () => {
  const { requests } = await testDevice();
  // No service answers this path successfully here, so the start fails with its own message and
  // not with a parsing error.
  await expect(startDevelopmentPairing(SERVER_URL)).rejects.toThrow("could not be started");
  await expect(approveDevelopmentPairing(SERVER_URL, "..", "code")).rejects.toThrow(
    "path is invalid",
  );
  // Only the start was sent; the id ".." was refused before its request.
  expect(requests).toEqual(["/v3/dev-test-pairings"]);
});

test("a setup that fails after the worker has adopted the account leaves it locked", async () => {
  const window = await (await testDevice()).openWindow();
  const workerState = async () => (await window.session.agent.initialize()).state;
  // Fails every time. Both flows refresh the profiles after the worker has adopted the account, so
  // each has something to lock again.
  vi.spyOn(window.session, "refreshProfiles").mockRejectedValue(new Error("Unreadable."));
  window.fill("creating", { accountName: "Ada" });
  await createAccount(window.session);
  expect([window.state.error, await workerState()]).toEqual(["Unreadable.", "locked"]);

  // The held account outlives the failure, and with it the key that the recovery below needs.
  const recoveryKey = window.state.newAccount?.recoveryKey;
  window.fill("recovering", { recoverName: "Ada", recoveryKey });
  await recoverAccount(window.session);
  expect([window.state.error, await workerState()]).toEqual(["Unreadable.", "locked"]);
});

test("a recovered account that does not open yet waits on its unlock panel", async () => {
  const device = await testDevice();
  const window = await device.openWindow();
  const recoveryKey = await window.createAccount("Ada", PIN);
  await lockOpenAccount(window.session);
  await window.reaches("locked");
  // Fails the first opening only, after the recovered profile has been stored.
  window.whileBuilding.mockRejectedValueOnce(new TypeError("Failed to fetch"));
  window.fill("recovering", { recoverName: "Ada", recoveryKey });
  await recoverAccount(window.session);
  // The view is not "recovering": the recovery itself succeeded, so `openNewlyStored` hands the
  // failure to the unlock panel.
  expect(window.state).toMatchObject({ view: "locked", selected: { protection: "device" } });
  // The server's answer alone opens the account, with nothing typed, because the new profile has
  // no PIN.
  await window.gate.serverAnswered(true);
  expect(window.state.view).toBe("ready");
});

test("a window that asks for a PIN stops when another one has recovered the account without it", async () => {
  const device = await testDevice();
  const window = await device.openWindow();
  const recoveryKey = await window.createAccount("Ada", PIN);
  await lockOpenAccount(window.session);
  await window.reaches("locked");
  // Opened before the recovery, so it starts out asking for the old PIN.
  const other = await device.openWindow();
  expect(other.state).toMatchObject({ view: "locked", selected: { protection: "pin" } });
  window.fill("recovering", { recoverName: "Ada", recoveryKey });
  await recoverAccount(window.session);
  // Nothing is called on the other window; it has to notice the replaced profile by itself.
  await vi.waitUntil(() => other.state.selected?.protection === "device");
  expect(other.state.view).toBe("locked");
});

test("a profile that was stored despite an error is reused only with its own protection", async () => {
  const device = await testDevice();
  const window = await device.openWindow();
  // Stores the profile and then throws, so the account is in the vault although `createAccount`
  // saw a failure.
  vi.spyOn(device.vault, "createProfile").mockImplementationOnce(async (profile) => {
    await device.vault.replaceProfile(profile);
    throw new Error("The response was lost.");
  });
  window.fill("creating", { accountName: "Ada" });
  await createAccount(window.session);

  window.gate.store.editForm(PIN);
  // The profile was stored as "device" and the form now says "pin", so `storeNewAccount` refuses
  // instead of changing the protection silently.
  await finishAccountSetup(window.session);
  expect(window.state.error).toContain("The saved account protection changed.");
  window.gate.store.editForm({ protection: "device" });
  // The protections agree again, so the stored profile is unlocked and no second one is created.
  await finishAccountSetup(window.session);
  expect(window.state.view).toBe("ready");
});

test("a stored profile is found only by its server identity and account together", async () => {
  const { device, window } = await withAda();
  const ada = window.profile("Ada");
  await device.vault.createProfile(newProfile("bob"));
  expect(await findStoredProfile(window.session, ada)).toMatchObject({ profileId: ada.profileId });
  // An account "bob" is stored, but not under Ada's server identity, so the mixed key must find
  // nothing.
  expect(await findStoredProfile(window.session, { ...ada, accountId: "bob" })).toBeUndefined();
});
