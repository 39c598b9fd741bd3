/** The gate's views, on the real agent, worker script, vaults and account server. */
import { configure, fireEvent, render, screen } from "@testing-library/react";
import { WebAccountSessionAgent } from "@zanvo/zoda/accountAgent/webAccountSessionAgent";
import { SERVER_HEALTH_PATH } from "@zanvo/zoda/serverAvailability/serverHealth";
import { Button } from "@zanvo/zoda/ui/controls/uiKit";
import { afterEach, expect, test, vi } from "vitest";
import { AuthV3RootGate } from "./authV3RootGate";
import type { ProfileVaultFactory } from "./gateTypes";
import { PIN, withAda } from "./testing/storedAccounts";
import { SERVER_URL, type TestDevice, testDevice } from "./testing/testDevice";

// Points the gate's default address at the test device's server and keeps the module's other
// exports real.
vi.mock("@zanvo/zoda/authV3/account/serverConnectionDefaults", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  readConfiguredStandaloneServerUrl: () => SERVER_URL,
}));

// A PIN costs one Argon2 derivation, which takes seconds on a busy machine.
configure({ asyncUtilTimeout: 15_000 });
// Longer than the 15 seconds of a single wait, so a missing element is reported by its own error
// and not as a test that timed out.
vi.setConfig({ testTimeout: 30_000 });

afterEach(() => {
  vi.restoreAllMocks();
  sessionStorage.clear();
});

/** The open account's interface is a single "Lock" button. */
function showGate(
  device: TestDevice,
  vaultFactory: ProfileVaultFactory = async () => device.vault,
): void {
  // jsdom has no `SharedWorker`. Each one that the agent constructs gets a port to the device's
  // worker.
  vi.stubGlobal(
    "SharedWorker",
    class {
      readonly port = device.connectToWorker(0);
    },
  );
  device.services.push({
    fetch: ({ url }) => (url.endsWith(SERVER_HEALTH_PATH) ? Response.json({}) : null),
  });
  const runtimes = device.newWindow();
  render(
    <AuthV3RootGate
      profileVaultFactory={vaultFactory}
      runtimeFactory={(options) => runtimes.buildRuntime(options)}
      renderReady={() => <Button label="Lock" onPress={runtimes.runtimeOptions?.onLockAccount} />}
    />,
  );
}

/**
 * Waits for the label to appear, so calls can follow each other through the steps without waits in
 * between.
 */
const press = async (label: string) => fireEvent.click(await screen.findByText(label));
const type = (field: HTMLElement, value: string) => fireEvent.change(field, { target: { value } });
/**
 * `dispatchEvent` returns false when a listener has cancelled the event, which is how a page asks
 * the browser for its warning.
 */
const warnsBeforeLeaving = () => !dispatchEvent(new Event("beforeunload", { cancelable: true }));

test("the PIN field is empty after a wrong PIN, and after an unlock and the next lock", async () => {
  const { device } = await withAda(PIN);
  // `withAda` leaves a worker with the account open. Without it the gate starts closed and has to
  // ask for the PIN.
  device.workers.clear();
  showGate(device);
  // Looks the field up anew each time, since a step may have replaced the element.
  const pinField = () => screen.findByLabelText("Account PIN");

  type(await pinField(), "4072");
  await press("Unlock");
  await screen.findByText("The profile could not be unlocked.");
  expect(await pinField()).toHaveProperty("value", "");

  type(await pinField(), PIN.pin);
  await press("Unlock");
  await press("Lock");
  expect(await pinField()).toHaveProperty("value", "");
});

test("a failed vault can be retried whatever its error says", async () => {
  const device = await testDevice();
  // Only the first call fails. A text that `describeAuthGateFailure` does not recognise gets
  // `canRetry: false`, so the gate must offer this retry regardless of the wording.
  const factory = vi.fn(async () => device.vault).mockRejectedValueOnce(new Error("Not ready."));
  showGate(device, factory);
  await press("Try again");
  await screen.findByText("Get started");
});

test("a lock hides the account at once, and can be retried when it fails", async () => {
  const { device } = await withAda();
  showGate(device);
  // Patches the prototype, because the gate creates its own agent. The retry reaches the real
  // method.
  vi.spyOn(WebAccountSessionAgent.prototype, "lock").mockRejectedValueOnce(new Error("Refused."));
  await press("Lock");
  // Read without waiting: the account must be gone with the click, not when the lock has been
  // answered.
  expect(screen.queryByText("Lock")).toBeNull();
  await press("Try again");
  await screen.findByText("Choose an account");
});

test.each([
  ["per-browser", true],
  ["shared", false],
] as const)("the %s vault offers a passkey: %s", async (vaultKind, isOffered) => {
  // Both rows get a browser that supports passkeys, so the kind of vault alone decides the
  // outcome.
  vi.stubGlobal("PublicKeyCredential", class {});
  vi.stubGlobal("navigator", { userAgent: "", credentials: { create() {}, get() {} } });
  showGate(await testDevice(vaultKind));
  await press("Get started");
  await press("Advanced");
  // Shows that the choices are on screen. Without this wait, a missing "Passkey" could just mean
  // that nothing was rendered yet.
  await screen.findByText("Set PIN");
  expect(screen.queryByText("Passkey") !== null).toBe(isOffered);
});

test("a server address is not contacted while it is typed", async () => {
  showGate(await testDevice());
  const fetch = vi.spyOn(globalThis, "fetch");
  await press("Recover an account");
  await press("Change");
  type(screen.getByLabelText("Server URL"), "https://half.typ");
  // Waits until the typed address is in the field, so a request made on the way there would
  // already be recorded.
  await screen.findByDisplayValue("https://half.typ");
  expect(fetch.mock.calls.map(([url]) => String(url)).join()).not.toContain("half.typ");
});

test("the browser's back button goes one step back, and each step's heading takes the focus", async () => {
  showGate(await testDevice());
  const reaches = async (title: string) =>
    vi.waitFor(() => expect(document.activeElement?.textContent).toBe(title));
  async function goBack(): Promise<void> {
    // The listener is added before `history.back()`, which returns at once and fires the event
    // later.
    const gone = new Promise((resolve) => addEventListener("popstate", resolve, { once: true }));
    history.back();
    await gone;
  }
  await press("Connect from another device");
  await reaches("Bring your account here");
  await press("Use recovery instead");
  await reaches("Recover your account");
  await goBack();
  await reaches("Welcome to Zanvo");

  await press("Get started");
  await press("Create account");
  await reaches("Keep a way back in");
  // The page with the new recovery key must survive the back button, so the same heading is
  // expected again.
  await goBack();
  await reaches("Keep a way back in");
});

test("the warning of a replaced server key stays from one step to the next", async () => {
  const device = await testDevice();
  const capabilities = { serverIdentity: "srv", protocolVersions: [3] };
  const document = { ...capabilities, serverKeyReplaced: { identityKept: true } };
  device.services.unshift({
    fetch: ({ url }) => (url.endsWith("/v3/capabilities") ? Response.json(document) : null),
  });
  showGate(device);
  const warning = await screen.findByTestId("server-key-replaced");
  await press("Connect from another device");
  await press("Use recovery instead");
  // `toBe` compares the elements themselves: the warning has to be the same node and not a new
  // copy for each step.
  expect(screen.queryByTestId("server-key-replaced")).toBe(warning);
});

test("a pasted connection code keeps all its characters", async () => {
  showGate(await testDevice());
  await press("Connect from another device");
  const field = await screen.findByLabelText<HTMLInputElement>("Connection code");
  // Unlike a browser, jsdom does not cut pasted text at `maxLength`.
  type(field, " abcde-fghjk mn".slice(0, field.maxLength < 0 ? undefined : field.maxLength));
  // The 15 typed characters lose their spaces and the dash, turn to capitals and are cut to ten. A
  // `maxLength` of 11 would have passed only " abcde-fghj" and lost the K.
  expect(field.value).toBe("ABCDEFGHJK");
});

// Some browsers send spell-checked text to an online service, and a form history would keep the
// key on the device.
test("a typed recovery key is kept from the spell checker and the form history", async () => {
  showGate(await testDevice());
  await press("Recover an account");
  const field = await screen.findByLabelText("Recovery key");
  expect(field.getAttribute("spellcheck")).toBe("false");
  expect(field.getAttribute("autocomplete")).toBe("off");
});

test("after a refused store the recovery key page offers another protection and guards the key", async () => {
  const device = await testDevice();
  // The store refuses once, after the server has created the account. The page must then keep the
  // key and let the person choose another protection.
  vi.spyOn(device.vault, "createProfile").mockRejectedValueOnce(new Error("Dismissed."));
  showGate(device);
  await press("Get started");
  expect(warnsBeforeLeaving()).toBe(false);
  await press("Create account");
  await screen.findByText(/Your account was created. Dismissed./);
  // The guard is off before there is a key, on while the key is shown, and off again once the
  // account is open.
  expect(warnsBeforeLeaving()).toBe(true);

  await press("Advanced");
  await press("Set PIN");
  type(screen.getByLabelText("Create account PIN"), PIN.pin);
  await press("Continue");
  await press("Continue without backup");
  await screen.findByText("Lock");
  // A single profile, protected by the PIN, shows that the refused first attempt left nothing
  // behind.
  expect(await device.vault.listProfiles()).toMatchObject([{ protection: "pin" }]);
  expect(warnsBeforeLeaving()).toBe(false);
});
