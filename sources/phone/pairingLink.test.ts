/*
 * Tests the route of a pairing link into the pending slot when the platform may know the launch
 * link at once. The mocks cover three sources: launchLink answers synchronously, initialLink
 * answers through a promise, and send delivers a link while the app runs. Reading the slot through
 * consumePendingDevicePairing also empties it.
 */
import { consumePendingDevicePairing } from "@zanvo/zoda/pairing/pendingDevicePairing";
import { initialLink, launchLink, onLink } from "@zanvo/zoda/platform/links";
import { beforeEach, expect, test, vi } from "vitest";
import { followPairingLinks, onPendingPairingLink } from "./pairingLink";

vi.mock("@zanvo/zoda/platform/links");

const pairingLink = (pairingId: string): string =>
  `zanvocode:///pair/device?serverUrl=https%3A%2F%2Fzanvo.example&serverIdentity=server&protocolVersion=3&pairingId=${pairingId}&claimSecret=secret`;

let send: (link: string) => void;

beforeEach(() => {
  consumePendingDevicePairing();
  // With null from both sources, a test starts without a launch link unless it sets one.
  vi.mocked(launchLink).mockReturnValue(null);
  vi.mocked(initialLink).mockResolvedValue(null);
  vi.mocked(onLink).mockImplementation((listener) => {
    send = listener;
    return () => undefined;
  });
});

test("the link that starts the app waits for the setup screen", async () => {
  vi.mocked(launchLink).mockReturnValue(pairingLink("first"));
  followPairingLinks();
  // Checked without awaiting, which proves that the synchronous path stored the link.
  expect(consumePendingDevicePairing()).toBe(pairingLink("first"));

  // A throw counts as no answer, so followPairingLinks must fall back to initialLink.
  vi.mocked(launchLink).mockImplementation(() => {
    throw new Error("Unknown.");
  });
  vi.mocked(initialLink).mockResolvedValue(pairingLink("late"));
  followPairingLinks();
  await vi.waitFor(() => expect(consumePendingDevicePairing()).toBe(pairingLink("late")));
});

test("a later link is announced, and the one that started the app does not replace it", async () => {
  // launchLink stays null here, so this link comes by the slower route and can lose to the one
  // sent below.
  vi.mocked(initialLink).mockResolvedValue(pairingLink("first"));
  const onArrival = vi.fn();
  const stop = onPendingPairingLink(onArrival);
  followPairingLinks();
  send(pairingLink("second"));
  await Promise.resolve();
  expect(onArrival).toHaveBeenCalledTimes(1);
  expect(consumePendingDevicePairing()).toBe(pairingLink("second"));
  stop();
});

// Covers a foreign path, an empty pairing id and an unexpected accessToken parameter.
test.each(["zanvocode:///run-here", pairingLink(""), `${pairingLink("first")}&accessToken=stolen`])(
  "%s is no pairing link",
  (link) => {
    followPairingLinks();
    send(link);
    expect(consumePendingDevicePairing()).toBeNull();
  },
);
