/*
 * Tests how pairing links travel from the platform to the pending slot that the setup screen
 * empties. The platform's link module is mocked: initialLink supplies the launch link, and send
 * plays a link that arrives while the app runs. Consuming the pending link also clears it, so each
 * expectation starts the next step with an empty slot.
 */
import { consumePendingDevicePairing } from "@zanvo/zoda/pairing/pendingDevicePairing";
import { initialLink, onLink } from "@zanvo/zoda/platform/links";
import { memorySecureItems } from "@zanvo/zoda/platform/secureStore/index.memory";
import { beforeEach, expect, test, vi } from "vitest";
import { followPairingLinks, onPendingPairingLink, rememberUsedOffer } from "./pairingLink";

vi.mock("@zanvo/zoda/platform/links");

const pairingLink = (pairingId: string): string =>
  `zanvocode:///pair/device?serverUrl=https%3A%2F%2Fzanvo.example&serverIdentity=server&protocolVersion=3&pairingId=${pairingId}&claimSecret=secret`;

/**
 * The listener that followPairingLinks registered last; it is set only after that call.
 */
let send: (link: string) => void;

beforeEach(() => {
  // The pending link and the secure items live in modules shared by the tests, so both are emptied
  // first.
  consumePendingDevicePairing();
  memorySecureItems.clear();
  vi.mocked(initialLink).mockResolvedValue(null);
  vi.mocked(onLink).mockImplementation((listener) => {
    send = listener;
    return () => undefined;
  });
});

/** Waits until all pending promise callbacks have run; the mocks here use no timers or I/O. */
const settled = () => new Promise((resolve) => setTimeout(resolve));

test("the launch link is offered to the setup screen on every start, until it has paired the phone", async () => {
  vi.mocked(initialLink).mockResolvedValue(pairingLink("first"));
  // The second pass finds the link again because merely consuming it does not mark its offer as
  // used.
  for (const _start of ["first", "after a failure"]) {
    followPairingLinks();
    await vi.waitFor(() => expect(consumePendingDevicePairing()).toBe(pairingLink("first")));
  }
  rememberUsedOffer("first");
  followPairingLinks();
  // There is no change to poll for, so the lookup must finish first; otherwise the null below
  // would prove nothing.
  await settled();
  expect(consumePendingDevicePairing()).toBeNull();

  // Opening the link again is deliberate, so it is accepted.
  send(pairingLink("first"));
  expect(consumePendingDevicePairing()).toBe(pairingLink("first"));
  // Only the last used id blocks a launch link, so an offer with another id gets through.
  vi.mocked(initialLink).mockResolvedValue(pairingLink("second"));
  followPairingLinks();
  await vi.waitFor(() => expect(consumePendingDevicePairing()).toBe(pairingLink("second")));
});

test("a later link notifies listeners and is not replaced by the launch link", async () => {
  vi.mocked(initialLink).mockResolvedValue(pairingLink("first"));
  const onArrival = vi.fn();
  const stop = onPendingPairingLink(onArrival);
  followPairingLinks();
  send(pairingLink("second"));
  await settled();
  // A second call would mean that the launch link had been kept too.
  expect(onArrival).toHaveBeenCalledTimes(1);
  expect(consumePendingDevicePairing()).toBe(pairingLink("second"));
  stop();
});

// The cases are another path, an empty pairing id, and a valid link with an additional accessToken
// parameter.
test.each(["zanvocode:///run-here", pairingLink(""), `${pairingLink("first")}&accessToken=stolen`])(
  "%s is not a pairing link",
  (link) => {
    followPairingLinks();
    send(link);
    expect(consumePendingDevicePairing()).toBeNull();
  },
);
