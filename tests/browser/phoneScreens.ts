import type { Browser, Page } from "playwright-core";
import type { LocalPlatform } from "../../dev/platform/main";
import { openPhone } from "./chromium";

/** What a person does with the built app on a phone, by what its screens show. */

export interface PhoneStart {
  /** Starts the app, as the device hands it over. */
  readonly link?: string;
  /** The app that runs a server on the phone itself is installed. */
  readonly hasCompanion?: boolean;
}

/** Opens the app on a phone that has nothing stored yet. */
export async function startPhone(
  browser: Browser,
  { origin, publisherKey }: Pick<LocalPlatform, "origin" | "publisherKey">,
  { link, hasCompanion = false }: PhoneStart = {},
): ReturnType<typeof openPhone> {
  const address = new URL(origin);
  address.searchParams.set("publisherKey", publisherKey);
  if (hasCompanion) address.searchParams.set("companion", "");
  if (link) address.hash = `link=${encodeURIComponent(link)}`;
  return openPhone(browser, address.href);
}

export async function press(phone: Page, name: string | RegExp): Promise<void> {
  await phone.getByRole("button", { name, exact: true }).tap();
}

/** From the connect screen to the approval at the computer, which shows the same code as the phone. */
export async function pairByCode(phone: Page, platform: LocalPlatform): Promise<void> {
  const offer = await platform.offerPairing();
  await press(phone, "Pair using code");
  await phone.getByLabel("Pairing code").fill(offer.code);
  await press(phone, "Connect");
  await phone.getByText("Waiting for approval…").waitFor();
  await phone.getByLabel(`Verification code ${await offer.verificationCode()}`).waitFor();
  await offer.approve();
}
