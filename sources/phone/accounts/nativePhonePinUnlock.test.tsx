/*
 * Checks the PIN pad by itself and the label that says where a profile lives. The pad gets its
 * PIN, busy flag and callbacks as props, so the tests set these directly and watch which callbacks
 * fire.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import type { AccountProfileHeader } from "@zanvo/zoda/authV3/vault/profileRecords";
import { expect, test, vi } from "vitest";
import { NativePhonePinUnlock, type NativePhonePinUnlockProps } from "./nativePhonePinUnlock";
import { profileLastUsedLabel } from "./setupPieces";

const profile: AccountProfileHeader = {
  profileId: "server--ada",
  serverId: "server",
  serverUrl: "http://127.0.0.1:13040",
  accountId: "ada",
  accountName: "Ada",
  protection: "pin",
  biometricQuickUnlock: false,
  transportPreference: "webrtc",
  pairedMachine: { machineId: "mach_1234567890", displayName: "Desk" },
  createdAt: 0,
  updatedAt: 0,
  failedAttempts: 0,
  blockedUntil: null,
};

/**
 * The callbacks are mocks, so typing does not change the `pin` prop. A test that needs a certain
 * PIN passes it in.
 */
function openPad(change: Partial<NativePhonePinUnlockProps> = {}) {
  const calls = { onChangePin: vi.fn(), onUnlock: vi.fn(), onForgotPin: vi.fn() };
  render(
    <NativePhonePinUnlock
      profile={profile}
      pin=""
      busy={false}
      error={null}
      {...calls}
      {...change}
    />,
  );
  const field = screen.getByLabelText<HTMLInputElement>("PIN");
  return { ...calls, field, unlock: screen.getByText("Unlock") };
}

test("the digits are never rendered, only one dot for each", () => {
  const { field } = openPad({ pin: "12345678" });
  expect(field.type).toBe("password");
  const layers: HTMLElement[] = [];
  for (let layer = field.parentElement; layer; layer = layer.parentElement) layers.push(layer);
  // An unset opacity is read as an empty string and counts as 1, while "0" is not empty and stays
  // 0. One nearly transparent layer around the field is enough to hide it, so the minimum is
  // checked.
  const opacity = layers.map((layer) => Number(getComputedStyle(layer).opacity || 1));
  expect(Math.min(...opacity)).toBeLessThan(0.05);
  // Eight digits give six filled dots, so the row does not show the length of a longer PIN.
  expect(screen.getAllByTestId("pin-dot-filled")).toHaveLength(6);
});

test("the PIN is passed on as typed, and the keyboard can submit an empty one", () => {
  const { field, unlock, onChangePin, onUnlock } = openPad({ pin: "  " });
  fireEvent.change(field, { target: { value: " 12" } });
  expect(onChangePin).toHaveBeenCalledWith(" 12");
  // A PIN of spaces counts as empty for the button, which does nothing. Enter still submits it,
  // and the setup screen can then answer with its message about four digits.
  fireEvent.click(unlock);
  expect(onUnlock).not.toHaveBeenCalled();
  fireEvent.keyDown(field, { key: "Enter" });
  expect(onUnlock).toHaveBeenCalledTimes(1);
});

test("nothing can be pressed while an unlock runs", () => {
  // The PIN is not empty, so the busy flag alone has to stop the unlock button.
  const { unlock, onUnlock, onForgotPin } = openPad({ pin: "1234", busy: true });
  fireEvent.click(unlock);
  fireEvent.click(screen.getByText("Forgot your PIN?"));
  expect([onUnlock, onForgotPin].map((call) => call.mock.calls.length)).toEqual([0, 0]);
});

// A direct connection to the loopback address is this phone. Other direct addresses show host and
// port without the path, and an address that cannot be parsed is shown as it is.
test.each([
  [{}, "Desk"],
  [{ pairedMachine: { machineId: "mach" } }, "Your computer"],
  [{ transportPreference: "direct" }, "This phone"],
  [
    { transportPreference: "direct", serverUrl: "https://zanvo.example:8443/x" },
    "zanvo.example:8443",
  ],
  [{ transportPreference: "auto", serverUrl: "nowhere" }, "nowhere"],
] as const)("a profile with %j lives on %s", (change, place) => {
  // The spread replaces `pairedMachine` as a whole, so the second row has no display name left and
  // falls back to "Your computer".
  expect(profileLastUsedLabel({ ...profile, ...change })).toBe(`Not used yet · ${place}`);
});
