/** What a person does on the gate's screens. */
import type { Page } from "playwright-core";
import { readyButton } from "../webClient";

export function press(page: Page, name: string | RegExp): Promise<void> {
  return readyButton(page, name).click();
}

/**
 * Takes the first match, because Playwright's `waitFor` throws when a locator fits several
 * elements.
 */
export function sees(page: Page, text: string | RegExp): Promise<void> {
  return page.getByText(text).first().waitFor();
}

/**
 * Both matches are exact, so "Ada" does not pass for "Ada Lovelace".
 */
export function isSignedIn(page: Page, accountName: string): Promise<void> {
  const sessionList = page.getByLabel("Sessions", { exact: true });
  return sessionList.getByText(accountName, { exact: true }).waitFor();
}

export async function chooseFromMenu(page: Page, entry: string): Promise<void> {
  await press(page, "Account menu");
  await press(page, entry);
}

/**
 * Waits for the locked screen, so the next step cannot act on the page of the account that is
 * still open.
 */
export async function lock(page: Page): Promise<void> {
  await chooseFromMenu(page, "Close this account");
  await sees(page, "Welcome back");
}

export type Protection = "device" | "passkey" | { readonly pin: string };

/**
 * Stops before the form is sent, so the caller can change more fields or submit two tabs together.
 * The pattern covers the button of the welcome page and that of a device that already has
 * accounts.
 */
export async function fillCreateStep(page: Page, name: string, protection: Protection = "device") {
  await press(page, /^(Get started|Create a new account)$/);
  await page.getByTestId("authv3-account-name-input").fill(name);
  if (protection === "passkey") {
    await press(page, "Advanced");
    await page.getByText("Passkey", { exact: true }).click();
  } else if (protection !== "device") {
    await page.getByRole("switch").click();
    await page.getByTestId("authv3-account-pin-create-input").fill(protection.pin);
  }
}

/** Returns the recovery key. */
export async function keepRecoveryKey(page: Page): Promise<string> {
  // Read first, because the key's page is left with "Continue".
  const recoveryKey = await page.getByTestId("authv3-recovery-key").innerText();
  await page.getByTestId("authv3-recovery-confirm").click();
  await press(page, "Continue");
  return recoveryKey;
}

/** From the welcome page to the open account. Returns the recovery key. */
export async function createAccount(page: Page, name = "Ada", protection?: Protection) {
  await fillCreateStep(page, name, protection);
  await press(page, "Create account");
  const recoveryKey = await keepRecoveryKey(page);
  await isSignedIn(page, name);
  return recoveryKey;
}

export function pinField(page: Page) {
  return page.getByTestId("authv3-account-pin-unlock-input");
}

/**
 * Does not wait for an outcome, so it serves wrong PINs as well as the right one.
 */
export async function enterPin(page: Page, pin: string): Promise<void> {
  await pinField(page).fill(pin);
  await press(page, "Unlock");
}

export async function fillRecoverStep(page: Page, name: string, recoveryKey: string) {
  await page.getByTestId("authv3-recover-account-name-input").fill(name);
  await page.getByTestId("authv3-recover-key-input").fill(recoveryKey);
  await press(page, "Recover account");
}

/** Gives the page Chromium's virtual authenticator. Returns the switch for its user verification. */
export async function addAuthenticator(page: Page) {
  // The authenticator belongs to this page's DevTools session, so add it before the step that
  // creates or uses a passkey. It starts with a verified user; calling the returned function with
  // false makes later passkey prompts fail until it is called with true.
  const devTools = await page.context().newCDPSession(page);
  // The WebAuthn domain has to be enabled before it accepts an authenticator.
  await devTools.send("WebAuthn.enable");
  const { authenticatorId } = await devTools.send("WebAuthn.addVirtualAuthenticator", {
    options: {
      protocol: "ctap2",
      transport: "internal",
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
      hasPrf: true,
    },
  });
  return (isUserVerified: boolean) =>
    devTools.send("WebAuthn.setUserVerified", { authenticatorId, isUserVerified });
}
