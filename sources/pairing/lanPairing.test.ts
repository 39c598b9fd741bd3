/*
 * Exercises Wi-Fi pairing from the datagram's rules up to discovery. The datagram tests pass a
 * fixed clock to the builder and the parser, while broadcasting and discovery run on the real one.
 * A fake phone listener, a fake desktop shell and a small local HTTP server take the place of the
 * outside world; they are global, so they are removed after each test.
 */
import { installTestShell, removeTestShell } from "@zanvo/zoda/desktop/testing/testShell";
import { clearDefaultZanvoZodaHost, setDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { setMemoryLanPairingListener } from "@zanvo/zoda/platform/lanPairing/index.memory";
import { afterEach, describe, expect, it, vi } from "vitest";
import { type RunningServer, serve } from "../../dev/platform/serve";
import {
  buildLanPairingBeaconEnvelope,
  discoverLanPairingPayload,
  listenForNativeLanPairingBeacon,
  parseLanPairingBeaconDatagram,
  publishLanPairingBeacon,
  startLanPairingBeacon,
} from "./lanPairing";

const NOW = 1_700_000_000_000;
/**
 * The identity (8 characters) and the secret (43) have exactly the shortest accepted length, so
 * one character less is refused.
 */
const offer = {
  serverUrl: `https://relay.test/v2/sessions/${"s".repeat(24)}`,
  serverIdentity: "srv-1234",
  protocolVersion: 3,
  pairingId: "p".repeat(24),
  claimSecret: "c".repeat(43),
} as const;

let server: RunningServer | undefined;

afterEach(async () => {
  removeTestShell();
  clearDefaultZanvoZodaHost();
  setMemoryLanPairingListener(null);
  await server?.close();
  server = undefined;
});

describe("the datagram", () => {
  it("carries an offer for two minutes at most", () => {
    // Ten minutes are asked for, but the builder cuts the expiry to two minutes after NOW. It also
    // trims the label.
    const envelope = buildLanPairingBeaconEnvelope(offer, NOW + 600_000, " Studio ", NOW);
    expect(parseLanPairingBeaconDatagram(JSON.stringify(envelope), NOW)).toEqual({
      ...offer,
      expiresAtMs: NOW + 120_000,
      label: "Studio",
    });
    // Seen one millisecond earlier, the expiry lies 120,001 ms ahead, which is over the limit. At
    // the expiry itself the offer is already void.
    expect(parseLanPairingBeaconDatagram(JSON.stringify(envelope), NOW - 1)).toBeNull();
    expect(parseLanPairingBeaconDatagram(JSON.stringify(envelope), NOW + 120_000)).toBeNull();
  });

  // The types count too: a version or an expiry sent as text is refused, not converted.
  it.each([{ magic: "other" }, { version: "1" }, { expiresAtMs: String(NOW + 1) }])(
    "is rejected with %o",
    (change) => {
      const envelope = buildLanPairingBeaconEnvelope(offer, NOW + 60_000, "", NOW);
      const datagram = JSON.stringify({ ...envelope, ...change });
      expect(parseLanPairingBeaconDatagram(datagram, NOW)).toBeNull();
    },
  );

  it("accepts a label of 80 emoji", () => {
    // Each of these emoji takes two UTF-16 units, so the string's length is 160; the limit counts
    // code points.
    const label = "🖥".repeat(80);
    expect(buildLanPairingBeaconEnvelope(offer, NOW + 60_000, label, NOW).label).toBe(label);
  });

  // In the last row each field is within its own limit: a URL of 509 characters, a pairing id of
  // 160 and a label of 320 bytes. With the identity, the secret and the JSON syntax, the datagram
  // comes to 1219 bytes, just over the 1200 allowed.
  it.each([
    ["a plain relay", { serverUrl: "http://relay.test" }, "", "a bounded HTTPS session URL."],
    ["a query", { serverUrl: "https://relay.test/?a=1" }, "", "a bounded HTTPS session URL."],
    ["a relay that is no address", { serverUrl: "relay" }, "", "LAN pairing relay URL is invalid."],
    ["a short secret", { claimSecret: "c".repeat(42) }, "", "LAN pairing payload is invalid."],
    ["a line break in the name", {}, "a\nb", "LAN pairing label is invalid."],
    [
      "more than fits",
      { serverUrl: `https://relay.test/${"s".repeat(490)}`, pairingId: "p".repeat(160) },
      "🖥".repeat(80),
      "LAN pairing beacon exceeds the datagram size limit.",
    ],
  ])("is neither built nor parsed with %s", (_name, change, label, sentence) => {
    const payload = { ...offer, ...change };
    expect(() => buildLanPairingBeaconEnvelope(payload, NOW + 60_000, label, NOW)).toThrow(
      sentence,
    );
    // The builder refuses such input, so the bad payload and label are put into a valid envelope
    // to reach the parser's own checks.
    const datagram = { ...buildLanPairingBeaconEnvelope(offer, NOW + 60_000, "", NOW), payload };
    expect(parseLanPairingBeaconDatagram(JSON.stringify({ ...datagram, label }), NOW)).toBeNull();
  });

  it("is not built with less than five seconds to live", () => {
    // The bound is exclusive: 5000 ms is refused, 5001 ms would pass.
    expect(() => buildLanPairingBeaconEnvelope(offer, NOW + 5000, "", NOW)).toThrow(
      "LAN pairing must remain valid for at least 5 seconds.",
    );
  });
});

it.each([
  [100, 250],
  [3000.7, 3000],
  [60_000, 8000],
])("clamps a listening time of %d ms to the device's limits: %d", async (asked, given) => {
  const listen = vi.fn(async () => null);
  setMemoryLanPairingListener({ listen });
  expect(await listenForNativeLanPairingBeacon(asked)).toBeNull();
  expect(listen).toHaveBeenCalledWith(given);
});

it("lets the desktop shell broadcast until it is stopped", async () => {
  await expect(startLanPairingBeacon(offer, Date.now() + 60_000)).rejects.toThrow(
    "Wi-Fi pairing advertisement requires the Zanvo Zoda desktop app.",
  );
  const shell = installTestShell({ start_lan_pairing_beacon: "42" });
  const stop = await startLanPairingBeacon(offer, Date.now() + 60_000, "Studio");
  await stop();
  await stop();
  // The list has exactly two entries, so the second call of stop sent no command.
  expect(shell.commands).toMatchObject([
    ["start_lan_pairing_beacon", { beacon: { payload: offer, label: "Studio" } }],
    ["stop_lan_pairing_beacon", { beaconId: "42" }],
  ]);
  shell.answers.start_lan_pairing_beacon = "no number";
  await expect(startLanPairingBeacon(offer, Date.now() + 60_000)).rejects.toThrow(
    "returned an invalid identifier.",
  );
});

it("publishes an offer to the account server", async () => {
  const fetch = vi.fn(async (_path: string, _init?: RequestInit) => Response.json({}));
  setDefaultZanvoZodaHost({
    api: { getServerUrl: () => "https://zanvo.test", fetch },
    auth: { getAccessToken: async () => null },
  });
  // Unlike a broadcast, a published offer may name a plain HTTP address, and its expiry is passed
  // on unchanged, here even one in the past.
  await publishLanPairingBeacon({ ...offer, serverUrl: "http://10.0.0.2" }, NOW);
  const [path, init] = fetch.mock.lastCall ?? [];
  expect([path, init?.method]).toEqual(["/v3/pairing-lan-beacons", "POST"]);
  expect(JSON.parse(String(init?.body))).toEqual({
    ...offer,
    serverUrl: "http://10.0.0.2",
    expiresAtMs: NOW,
  });
});

describe("discovery", () => {
  /** Makes the open account's server return this response to every request. */
  async function listBeacons(answer: Response): Promise<void> {
    // A response body can be read only once, so each request gets a clone.
    server = await serve([{ fetch: () => answer.clone() as Response }]);
    const { origin } = server;
    setDefaultZanvoZodaHost({
      api: { getServerUrl: () => `${origin}/` },
      auth: { getAccessToken: async () => null },
    });
  }

  it("prefers a broadcast offer", async () => {
    // Discovery reads the real clock, so NOW would give an offer that has long expired.
    const envelope = buildLanPairingBeaconEnvelope(offer, Date.now() + 60_000, "Studio");
    setMemoryLanPairingListener({ listen: async () => JSON.stringify(envelope) });
    const statuses: string[] = [];
    const beacon = await discoverLanPairingPayload((status) => statuses.push(status));
    expect(beacon).toMatchObject(offer);
    expect(statuses).toEqual([
      "Listening for a Zanvo Zoda desktop on this Wi-Fi…",
      "Found Studio on Wi-Fi.",
    ]);
  });

  it("falls back to the server's offer that expires last", async () => {
    setMemoryLanPairingListener({ listen: async () => null });
    const entry = (seconds: number, label: string) => ({
      ...offer,
      expiresAtMs: Date.now() + seconds * 1000,
      label,
    });
    // C has expired and the last entry is no offer, which leaves A and B; B lives 30 seconds
    // longer.
    const beacons = [entry(30, "A"), entry(60, "B"), entry(-1, "C"), { label: "no offer" }];
    await listBeacons(Response.json({ beacons }));
    const statuses: string[] = [];
    expect((await discoverLanPairingPayload((status) => statuses.push(status))).label).toBe("B");
    // The first status, about listening, is skipped. Messages of the server search spell Wi‑Fi
    // with a non-breaking hyphen, those of the broadcast search with a plain one, so the expected
    // texts must keep the difference.
    expect(statuses.slice(1)).toEqual([
      "Looking for a Zanvo Zoda device on this Wi‑Fi (1 probe)…",
      "Found B on Wi‑Fi.",
    ]);
  });

  it("reports the first error, or else what to do on the other device", async () => {
    await expect(discoverLanPairingPayload()).rejects.toThrow(
      "No pairing advertised on this Wi‑Fi. On the other device open Connect device → Find on Wi‑Fi.",
    );
    await listBeacons(Response.json({ message: "Switched off." }, { status: 404 }));
    await expect(discoverLanPairingPayload()).rejects.toThrow(
      /^No pairing advertised on this Wi‑Fi\. http:\S+: Wi‑Fi discovery failed: Switched off\.$/,
    );
    // The server still answers 404, so both searches fail; the listener ran first, and its error
    // is the one shown.
    setMemoryLanPairingListener({ listen: () => Promise.reject(new Error("Port in use.")) });
    await expect(discoverLanPairingPayload()).rejects.toThrow(
      "No pairing advertised on this Wi‑Fi. native Wi-Fi listener: Port in use.",
    );
  });
});
