/*
 * Tests the two steps of creating an account and the warning about a missing backup. Passkey
 * support is mocked, and sharing and copying go to an in-memory share sheet whose flags decide
 * what is possible and whose list records the text handed over. The flags and the list are shared
 * by all tests here, so they are reset after each one.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { passkeyProfileProtectionSupported } from "@zanvo/zoda/authV3/vault/passkeys";
import { copyText } from "@zanvo/zoda/platform/shareSheet";
import { memoryHandedText, memoryShareSheet } from "@zanvo/zoda/platform/shareSheet/index.memory";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import {
  AuthV3CreateStep,
  type AuthV3CreateStepProps,
  AuthV3RecoveryStep,
  RecoveryWarningDialog,
} from "./createSteps";

// Mocked so that a test can decide whether the passkey choice is offered.
vi.mock("@zanvo/zoda/authV3/vault/passkeys");
// Keeps the module as it is but wraps `copyText` in a mock that calls through, so a test can
// refuse a single copy while the others still reach the list.
vi.mock("@zanvo/zoda/platform/shareSheet", async (importOriginal) => {
  const shareSheet = await importOriginal<{ copyText: typeof copyText }>();
  return { ...shareSheet, copyText: vi.fn(shareSheet.copyText) };
});

// By default the sheet can share but not copy. The list is emptied in place because the tests hold
// the same array through their import.
afterEach(() => {
  Object.assign(memoryShareSheet, { canShare: true, canCopy: false, shares: true });
  memoryHandedText.length = 0;
});

const nop = () => {};

/**
 * Only the protection must be given. The props come last, so they replace the defaults, and the
 * advanced part is open from the start.
 */
function CreateStep(
  props: Pick<AuthV3CreateStepProps, "protection"> & Partial<AuthV3CreateStepProps>,
) {
  return (
    <AuthV3CreateStep
      accountName=""
      serverUrl=""
      pin="1234"
      advancedOpen
      onAccountName={nop}
      onServerUrl={nop}
      onProtection={nop}
      onPin={nop}
      onAdvanced={nop}
      onBack={nop}
      onCreate={nop}
      {...props}
    />
  );
}

test("the switch and the choice set the same protection", () => {
  const onProtection = vi.fn();
  // A click only reports the wish. The protection shown changes when the step is rendered again
  // with another value.
  const step = (protection: "device" | "pin" | "passkey") => (
    <CreateStep protection={protection} onProtection={onProtection} />
  );
  vi.mocked(passkeyProfileProtectionSupported).mockReturnValue(false);
  const { rerender } = render(step("device"));
  // A function, so that the field is looked up afresh after each render.
  const pin = () => screen.queryByTestId("authv3-account-pin-create-input");
  expect(pin()).toBeNull();
  expect(screen.queryByRole("radio", { name: "Passkey" })).toBeNull();
  fireEvent.click(screen.getByRole("switch"));

  // Must be set before the render that should offer the passkey; the value then stays for the
  // later renders.
  vi.mocked(passkeyProfileProtectionSupported).mockReturnValue(true);
  rerender(step("pin"));
  expect(pin()).toHaveProperty("type", "password");
  fireEvent.click(screen.getByRole("switch"));
  fireEvent.click(screen.getByRole("radio", { name: "Passkey" }));

  rerender(step("passkey"));
  expect(pin()).toBeNull();
  expect(screen.getByRole("switch").getAttribute("aria-checked")).toBe("false");
  fireEvent.click(screen.getByRole("switch"));
  // In order: the switch turned on from "device", turned off from "pin", the passkey chosen, and
  // the switch turned on from "passkey", where it shows as off.
  expect(onProtection.mock.calls.flat()).toEqual(["pin", "device", "passkey", "pin"]);
});

test.each(["authv3-account-name-input", "authv3-account-pin-create-input"])(
  "Enter in %s creates the account and leaves the focus there, in case it is refused",
  (field) => {
    // With fake timers, a blur that is delayed by a timer happens before the focus is checked
    // instead of after the test.
    vi.useFakeTimers();
    // Registered at once, so the real timers return even if an assertion below fails.
    onTestFinished(() => void vi.useRealTimers());
    const onCreate = vi.fn();
    render(<CreateStep protection="pin" onCreate={onCreate} />);
    const input = screen.getByTestId(field);
    input.focus();
    fireEvent.keyDown(input, { key: "Enter" });
    act(() => void vi.runAllTimers());
    expect(onCreate).toHaveBeenCalledOnce();
    expect(document.activeElement).toBe(input);
  },
);

function showKey(recoveryKey: string): void {
  render(
    <AuthV3RecoveryStep
      accountName="Ada"
      recoveryKey={recoveryKey}
      acknowledged={false}
      onAcknowledged={nop}
      onContinue={nop}
    />,
  );
}

/**
 * The handlers wait for the share sheet before they change the label. The async `act` lets that
 * finish, so the next line sees the new label.
 */
const press = (name: string) =>
  act(async () => {
    fireEvent.click(screen.getByRole("button", { name }));
  });

test("the key can be shared, and a dismissed sheet shares nothing", async () => {
  showKey("KEY");
  expect(screen.getByText(/account name “Ada” and this key/)).toBeTruthy();
  // The first press meets a dismissed sheet. That the second press still finds "Share key" shows
  // that the label did not change.
  memoryShareSheet.shares = false;
  await press("Share key");
  memoryShareSheet.shares = true;
  await press("Share key");
  // One entry for two presses, and it is the key alone, without the account name.
  expect(memoryHandedText).toEqual(["KEY"]);
  expect(screen.getByRole("button", { name: "Key shared" })).toBeTruthy();
});

test("a browser without a share sheet copies the key, and a refused copy is not reported as done", async () => {
  Object.assign(memoryShareSheet, { canShare: false, canCopy: true });
  showKey("KEY");
  expect(screen.queryByText("Share key")).toBeNull();
  // Refuses only the first copy. The second goes through, so the list gets one entry, with the
  // name on the line above the key.
  vi.mocked(copyText).mockResolvedValueOnce(false);
  await press("Copy key");
  await press("Copy key");
  expect(memoryHandedText).toEqual(["Ada\nKEY"]);
  expect(screen.getByRole("button", { name: "Key copied" })).toBeTruthy();
});

test("without a key there is no share button, but the user can still continue", () => {
  showKey("");
  expect(screen.getAllByRole("button").map((button) => button.textContent)).toEqual(["Continue"]);
});

test('closing the warning counts as "Save recovery first"', () => {
  const onSaveFirst = vi.fn();
  const onContinue = vi.fn();
  render(<RecoveryWarningDialog visible sheet onSaveFirst={onSaveFirst} onContinue={onContinue} />);
  // The close button takes its accessible name from the dialog's title, so a new title must be
  // changed here too.
  fireEvent.click(screen.getByRole("button", { name: "Close Continue without a backup?" }));
  fireEvent.click(screen.getByTestId("authv3-save-recovery-first"));
  expect(onSaveFirst).toHaveBeenCalledTimes(2);
  expect(onContinue).not.toHaveBeenCalled();
  fireEvent.click(screen.getByTestId("authv3-continue-without-backup"));
  expect(onContinue).toHaveBeenCalledOnce();
});
