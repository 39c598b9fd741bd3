/** What the gate's test files share. Each file has a site and a Chromium of its own. */
import type { Browser, BrowserContext, BrowserContextOptions, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect } from "vitest";
import { launchChromium } from "../chromium";
import { openBrowser as openWindow } from "../webClient";
import { startWebSite, type WebSite } from "../webSite";
import { installAccountProbes } from "./accountProbes";

export const PIN = { pin: "407193" };
/** Under this user agent each tab runs a worker of its own. */
export const DEDICATED_WORKERS = { userAgent: "Mozilla/5.0 (X11; Linux x86_64) Electron/30" };

let browser: Browser;
export let site: WebSite;
/** Uncaught errors and React's warnings, one list for each browser. */
const failures: string[][] = [];

/** Starts `site` for the calling file, and fails each test whose pages reported an error. */
export function setUpGateSite(): void {
  beforeAll(async () => {
    [browser, site] = await Promise.all([launchChromium(), startWebSite()]);
  });

  afterEach(async () => {
    await Promise.all(browser.contexts().map((context) => context.close()));
    Object.assign(site.deviceVault, { offered: false, document: "null" });
    expect(failures.splice(0).flat()).toEqual([]);
  });

  afterAll(() => Promise.all([browser?.close(), site?.close()]));
}

/** `prepare` runs before the client loads. */
export async function openBrowser(
  options: BrowserContextOptions = {},
  prepare?: (context: BrowserContext) => Promise<unknown>,
): Promise<Page> {
  const opened = await openWindow(browser, "about:blank", {
    viewport: { width: 900, height: 800 },
    ...options,
  });
  const { page } = opened;
  failures.push(opened.failures);
  await page.context().addInitScript(installAccountProbes);
  await prepare?.(page.context());
  await page.goto(site.pageUrl);
  return page;
}

export async function openTab(context: BrowserContext): Promise<Page> {
  const page = await context.newPage();
  await page.goto(site.pageUrl);
  return page;
}

export async function expectNoSecretStored(page: Page): Promise<void> {
  const stored =
    (await page.evaluate(() => accountProbes.storedText())) + site.deviceVault.document;
  expect(stored).toContain("wrappedProfileKey");
  const secrets = await page.evaluate(() => accountProbes.secrets());
  expect(secrets.map((secret) => stored.includes(secret))).toEqual([false, false]);
}
