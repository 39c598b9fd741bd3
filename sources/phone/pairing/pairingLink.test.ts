import { consumePendingDevicePairing } from "@zanvo/zoda/pairing/pendingDevicePairing";
import { initialLink, onLink } from "@zanvo/zoda/platform/links";
import { memorySecureItems } from "@zanvo/zoda/platform/secureStore/index.memory";
import { beforeEach, expect, test, vi } from "vitest";
import { followPairingLinks, onPendingPairingLink, rememberUsedOffer } from "./pairingLink";

vi.mock("@zanvo/zoda/platform/links");

const pairingLink = (pairingId: string): string =>
  `zanvocode:///pair/device?serverUrl=https%3A%2F%2Fzanvo.example&serverIdentity=server&protocolVersion=3&pairingId=${pairingId}&claimSecret=secret`;

let send: (link: string) => void;

beforeEach(() => {
  consumePendingDevicePairing();
  memorySecureItems.clear();
  vi.mocked(initialLink).mockResolvedValue(null);
  vi.mocked(onLink).mockImplementation((listener) => {
    send = listener;
    return () => undefined;
  });
});

/** For what must not happen: by then it would have. */
const settled = () => new Promise((resolve) => setTimeout(resolve));

test("the link that starts the app waits for the setup screen, until it has paired the phone", async () => {
  vi.mocked(initialLink).mockResolvedValue(pairingLink("first"));
  for (const _start of ["first", "after a failure"]) {
    followPairingLinks();
    await vi.waitFor(() => expect(consumePendingDevicePairing()).toBe(pairingLink("first")));
  }
  rememberUsedOffer("first");
  followPairingLinks();
  await settled();
  expect(consumePendingDevicePairing()).toBeNull();

  // Whoever presses it once more means it.
  send(pairingLink("first"));
  expect(consumePendingDevicePairing()).toBe(pairingLink("first"));
  vi.mocked(initialLink).mockResolvedValue(pairingLink("second"));
  followPairingLinks();
  await vi.waitFor(() => expect(consumePendingDevicePairing()).toBe(pairingLink("second")));
});

test("a later link is announced, and the one that started the app does not replace it", async () => {
  vi.mocked(initialLink).mockResolvedValue(pairingLink("first"));
  const onArrival = vi.fn();
  const stop = onPendingPairingLink(onArrival);
  followPairingLinks();
  send(pairingLink("second"));
  await settled();
  expect(onArrival).toHaveBeenCalledTimes(1);
  expect(consumePendingDevicePairing()).toBe(pairingLink("second"));
  stop();
});

test.each(["zanvocode:///run-here", pairingLink(""), `${pairingLink("first")}&accessToken=stolen`])(
  "%s is no pairing link",
  (link) => {
    followPairingLinks();
    send(link);
    expect(consumePendingDevicePairing()).toBeNull();
  },
);
