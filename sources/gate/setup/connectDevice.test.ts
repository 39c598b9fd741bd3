/** Pairing on Wi-Fi and with a development server, from the offer to the open account. */
import { newProfile, vaultDatabase } from "@zanvo/zoda/browserVault/testing/testProfiles";
import { clearDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { encodeBase64 } from "@zanvo/zoda/lib/bytes";
import { asRecord } from "@zanvo/zoda/lib/records";
import { approveDevicePairing, getDevicePairing } from "@zanvo/zoda/pairing/devicePairing";
import { parseDevicePairingPayload } from "@zanvo/zoda/pairing/devicePairingOffer";
import { buildLanPairingBeaconEnvelope } from "@zanvo/zoda/pairing/lanPairing";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { setMemoryLanPairingListener } from "@zanvo/zoda/platform/lanPairing/index.memory";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { afterEach, describe, expect, test, vi } from "vitest";
import { pairingComputer } from "../testing/pairingComputer";
import { PIN } from "../testing/storedAccounts";
import { SERVER_URL, testDevice } from "../testing/testDevice";
import { findNearbyDevice, pairLocalDevelopmentServer } from "./connectDevice";

// The listener, the default host and the build flag are shared by the whole module, so a value
// left behind would change the tests that follow.
afterEach(() => {
  setMemoryLanPairingListener(null);
  clearDefaultZanvoZodaHost();
  Object.assign(buildSettings, { devTestPairing: false });
});

/** A window on the connect step, and a computer that offers its account on `serverUrl`. */
async function withOffer(serverUrl: string) {
  const device = await testDevice();
  const computer = await pairingComputer(device, serverUrl);
  const offer = await computer.offer();
  const payload = parseDevicePairingPayload(offer.link);
  if (!payload) throw new Error("The offer has no valid link.");
  const window = await device.openWindow();
  // The connect step has no PIN control, so it must not inherit this choice.
  window.fill("creating", PIN);
  window.fill("connecting", {});
  // Forgets what the setup itself requested, so that a test can compare the exact list of requests
  // that pairing makes.
  device.requests.length = 0;
  return {
    device,
    window,
    offer,
    payload,
    contentKey: encodeBase64(computer.account.accountContentKey),
  };
}

describe("finding a device on Wi-Fi", () => {
  // `change` alters what is advertised, not the offer the computer holds. That is how a test makes
  // the two disagree.
  async function withBeacon(change = {}) {
    const setup = await withOffer("https://desk.example");
    const offered = { ...setup.payload, ...change };
    const beacon = JSON.stringify(
      buildLanPairingBeaconEnvelope(offered, Date.now() + 60_000, "Desk"),
    );
    setMemoryLanPairingListener({ listen: async () => beacon });
    return { ...setup, beacon };
  }

  test("opens the account once the computer has approved the same code", async () => {
    // The two calls stand for a repeated click. They are not awaited yet, because they finish only
    // after the approval further down; awaiting them here would hang the test.
    const { window, offer, contentKey } = await withBeacon();
    const attempts = Promise.all([
      findNearbyDevice(window.session),
      findNearbyDevice(window.session),
    ]);
    const shown = await vi.waitUntil(() => window.state.verificationZoda, { timeout: 5000 });
    expect(window.state).toMatchObject({ view: "connecting", notice: "Found Desk on Wi-Fi." });
    // Both sides must arrive at the same code before the computer approves, since comparing it is
    // how a person recognises the right device.
    expect(await offer.verificationCode()).toBe(shown);
    await offer.approve();
    await attempts;
    // The array must match in length too, so the two attempts together have stored one profile.
    expect(window.state).toMatchObject({
      view: "ready",
      connecting: false,
      notice: null,
      profiles: [{ accountName: "Computer", protection: "device" }],
    });
    // Shows that the key itself crossed from the computer to this window, which the view alone
    // would not prove.
    expect(window.runtimeOptions?.material.accountContentKey).toBe(contentKey);
  });

  test("claims nothing at a server whose identity is not the advertised one", async () => {
    const { device, window } = await withBeacon({ serverIdentity: "another-server" });
    await findNearbyDevice(window.session);
    expect(window.state).toMatchObject({
      view: "connecting",
      error: expect.stringContaining("server identity"),
    });
    // The identity is read from the capabilities, and the attempt ends there: a claim would appear
    // as a further request.
    expect(device.requests).toEqual(["/v3/capabilities"]);
  });

  test("shows no bare error code", async () => {
    const { device, window } = await withBeacon();
    // Put in front of the other services so that it answers the claim first. Returning null leaves
    // other requests to the services behind it.
    device.services.unshift({
      fetch: ({ url }) =>
        url.endsWith("/claim")
          ? Response.json({ error: "local_pairing_unavailable" }, { status: 502 })
          : null,
    });
    await findNearbyDevice(window.session);
    expect(window.state.error).toMatch(/^Couldn’t complete pairing\./);
  });

  test("contacts no server that the link's rules refuse", async () => {
    // No listener is set here, so the beacons come from the server's own list instead of from
    // Wi-Fi.
    const { device, window, payload } = await withOffer(SERVER_URL);
    // The payload is otherwise the valid one and has a minute left, which leaves the `ftp:` scheme
    // as the reason for the refusal.
    const beacons = [
      { ...payload, serverUrl: "ftp://desk.example", expiresAtMs: Date.now() + 60_000 },
    ];
    device.services.unshift({ fetch: () => Response.json({ beacons }) });
    await findNearbyDevice(window.session);
    expect(window.state.error).toContain("paste a valid Connect payload");
    // Asking for the list is the single request; the advertised address is never contacted.
    expect(device.requests).toEqual(["/v3/pairing-lan-beacons"]);
  });

  test("reports that nothing is advertised", async () => {
    const window = await (await testDevice()).openWindow();
    window.fill("connecting", {});
    await findNearbyDevice(window.session);
    expect(window.state).toMatchObject({
      connecting: false,
      notice: null,
      error: expect.stringContaining("No pairing advertised on this Wi‑Fi."),
    });
  });

  test("leaves the next view alone when the person has left before the beacon arrives", async () => {
    const { device, window, beacon } = await withBeacon();
    // Holds the beacon back until the person has moved on, which fixes the order of the two
    // events.
    const datagram = deferred<string>();
    setMemoryLanPairingListener({ listen: () => datagram.promise });
    const attempt = findNearbyDevice(window.session);
    window.fill("recovering", {});
    const notices = new Set<string | null>();
    // Subscribed after the change of view and before the beacon, so it records each notice the
    // late beacon could cause. Checking just the final state would miss a "Found Desk" message
    // that appears and is cleared again.
    window.gate.store.subscribe(() => notices.add(window.state.notice));
    datagram.resolve(beacon);
    await attempt;
    expect(window.state).toMatchObject({ view: "recovering", error: null, connecting: false });
    expect([...notices]).toEqual([null]);
    expect(device.requests).toEqual([]);
  });
});

describe("pairing with a development server", () => {
  // Plays the server side of development pairing: one route hands out the prepared offer, the
  // other approves it. A response in `replaced` takes the place of the normal answer at that step.
  async function withDevelopmentServer(replaced: { start?: Response; approve?: Response } = {}) {
    const setup = await withOffer(SERVER_URL);
    const { pairingId } = setup.payload;
    setup.device.services.push({
      async fetch(request) {
        const { pathname } = new URL(request.url);
        if (pathname === "/v3/dev-test-pairings") {
          return replaced.start ?? Response.json(setup.payload);
        }
        if (pathname !== `/v3/dev-test-pairings/${pairingId}/approve`) return null;
        if (replaced.approve) return replaced.approve;
        // Approves as the computer would, with the code that the window sent and the key of
        // whoever claimed the pairing. The claim must therefore be made before this route is
        // called.
        const { verificationZoda } = await request.json();
        const claimant = asRecord((await getDevicePairing(pairingId)).claimant);
        await approveDevicePairing(
          pairingId,
          verificationZoda,
          String(claimant.keyExchangePublicKey),
        );
        return Response.json({});
      },
    });
    // Set once the setup has succeeded; `afterEach` turns it off again.
    Object.assign(buildSettings, { devTestPairing: true });
    return setup;
  }

  test("approves its own claim and opens the account", async () => {
    const { window, contentKey } = await withDevelopmentServer();
    await pairLocalDevelopmentServer(window.session);
    expect(window.state).toMatchObject({ view: "ready", connecting: false, notice: null });
    expect(window.runtimeOptions?.material.accountContentKey).toBe(contentKey);
  });

  test("replaces a stored profile that no longer opens", async () => {
    const { device, window, payload } = await withDevelopmentServer();
    const { serverIdentity } = payload;
    // Taken from the pairing so that the stored profile belongs to the very account being offered,
    // on the same server identity. With another account there would be nothing to replace.
    const accountId = String((await getDevicePairing(payload.pairingId)).accountId);
    const { header } = await device.vault.createProfile(newProfile(accountId, { serverIdentity }));
    // Removes the device key but keeps the profile's header, so the profile is still listed and
    // yet cannot be unlocked.
    await vaultDatabase.request("keys", "readwrite", (keys) =>
      keys.delete(`device:${header.profileId}`),
    );
    await pairLocalDevelopmentServer(window.session);
    // Exactly one profile under the computer's name means that the old one was replaced and not
    // kept beside the new one.
    expect(window.state).toMatchObject({ view: "ready", profiles: [{ accountName: "Computer" }] });
  });

  // The cases fail at successive steps: the start is refused, the start answers without a usable
  // offer, and the approval is refused after the claim. Even the last must leave no profile
  // stored.
  test.each([
    [{ start: new Response(null, { status: 500 }) }, "could not be started."],
    [{ start: Response.json({ pairingId: "p" }) }, "returned an invalid response."],
    [{ approve: new Response(null, { status: 403 }) }, "approval failed."],
  ])("returns to the connect step with the reason (%#)", async (replaced, reason) => {
    const { window } = await withDevelopmentServer(replaced);
    await pairLocalDevelopmentServer(window.session);
    expect(window.state).toMatchObject({
      view: "connecting",
      error: `Local development pairing ${reason}`,
      connecting: false,
      notice: null,
      profiles: [],
    });
  });

  // Each row breaks one condition and keeps the other: the flag is off for the usual server, or on
  // for a distant one. Either is enough to stop pairing before its first request.
  test.each([
    [false, SERVER_URL],
    [true, "https://far.example"],
  ])("sends nothing when the build flag is %s and the server %s", async (flag, serverUrl) => {
    const { device, window } = await withDevelopmentServer();
    // Overrides the `true` that `withDevelopmentServer` has just set.
    Object.assign(buildSettings, { devTestPairing: flag });
    window.fill("connecting", { serverUrl });
    await pairLocalDevelopmentServer(window.session);
    expect(device.requests).toEqual([]);
  });
});
