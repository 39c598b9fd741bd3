/** User actions on the built phone app, driven through what its screens show. */
import type { Browser, Page } from "playwright-core";
import type { LocalPlatform } from "../../dev/platform/main";
import { openPhone } from "./chromium";
import { readyButton } from "./webClient";

export interface PhoneStart {
  /** The deep link that launches the app. */
  readonly link?: string;
  /** Whether the companion app, which runs a server on the phone itself, is installed. */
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
  await readyButton(phone, name).tap();
}

/** Pairs from the connect screen, checks that both verification codes match, and approves. */
export async function pairByCode(phone: Page, platform: LocalPlatform): Promise<void> {
  const offer = await platform.offerPairing();
  await press(phone, "Pair using code");
  await phone.getByLabel("Pairing code").fill(offer.code);
  await press(phone, "Connect");
  await phone.getByText("Waiting for approval…").waitFor();
  await phone.getByLabel(`Verification code ${await offer.verificationCode()}`).waitFor();
  await offer.approve();
}
