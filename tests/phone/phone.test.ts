/*
 * Drives the app from outside through pairing by code, the demo link, a pairing link and an
 * account with a PIN. The tests share one platform, started once, and the `phone` variable, which
 * each test sets and `afterEach` ends. Storage outlives a phone, so a test can ask its engine what
 * launches next or start another phone on it.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { type LocalPlatform, startLocalPlatform } from "../../dev/platform/main";
import { LOCAL_PLATFORM_PORT } from "../../tools/localSettings.mjs";
import { createPhoneStorage } from "./expoModules";
import { type Phone, startPhone } from "./phone";
import { phoneUser } from "./phoneUser";

let platform: LocalPlatform;
let phone: Phone;

beforeAll(async () => {
  platform = await startLocalPlatform({ port: LOCAL_PLATFORM_PORT });
});

afterEach(() => {
  phone.end();
  // The list belongs to the storage, so it also holds what an earlier phone on the same storage
  // reported.
  expect(phone.failures).toEqual([]);
});

afterAll(() => platform?.close());

const { shows, press, fill, pairByCode } = phoneUser(() => phone);

test("the app pairs with a computer and starts into the mobile UI that it serves", async () => {
  const storage = createPhoneStorage(platform);
  phone = await startPhone(storage);
  await pairByCode(platform);
  await phone.restarted;
  expect(await storage.engine.launch()).toContain("Mobile UI from the paired computer");
});

test("the demo link starts the app into the published mobile UI", async () => {
  const storage = createPhoneStorage(platform);
  phone = await startPhone(storage, "zanvocode:///review-demo");
  // `answer` throws until the app has opened a dialog, and that makes `waitFor` try again.
  await vi.waitFor(() => phone.answer("Download"), { timeout: 10_000 });
  await phone.restarted;
  expect(await storage.engine.launch()).toContain("Mobile UI from the published feed");
});

test("a pairing link is followed once the user has agreed", async () => {
  phone = await startPhone(createPhoneStorage(platform));
  const offer = await platform.offerPairing();
  await shows("Connect this device");
  phone.openLink(offer.link);
  await shows("Connecting this device");
  // The computer must have no code to show before the user agrees.
  expect(await offer.verificationCode()).toBeNull();
  phone.answer("Connect");
  await shows("Waiting for approval…");
  await shows(String(await offer.verificationCode()));
});

test("an account made on the phone opens with its PIN at the next start", async () => {
  await platform.setPhoneServerRuns(true);
  const storage = createPhoneStorage(platform);
  phone = await startPhone(storage);
  await press("Run here");
  await press("Get started");
  await press("Require a PIN on this device");
  await fill("Account name", "Ada");
  await fill("Create account PIN", "2468");
  await press("Create account");
  await shows("recovery key");
  await press("I've saved the key somewhere I can find again.");
  await press("Continue");
  await shows("Opening Zanvo Zoda…");
  // Stops the first phone's timers and events before the second one uses the same storage.
  phone.end();

  phone = await startPhone(storage);
  await press("Ada");
  await shows("Enter your PIN");
  // The wrong PIN comes first, which shows that a failed attempt leaves the form usable.
  for (const [pin, answer] of [
    ["1111", "Account profile unlock failed."],
    ["2468", "Opening Zanvo Zoda…"],
  ] as const) {
    await fill("PIN", pin);
    await press("Unlock");
    await shows(answer);
  }
});
