/** Where a button stands decides which presses were aimed at it, and only a browser has a layout. */
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { bundlePage } from "../../tools/typeScriptModules.mjs";
import { launchChromium } from "./chromium";

declare global {
  /** The exports of `aimedPressPage`, inside that page. */
  const aimedPressPage: typeof import("./aimedPressPage");
}

let browser: Browser;
let body: string;
let page: Page;

beforeAll(async () => {
  browser = await launchChromium();
  // The page is bundled once, and the same HTML is served to every test.
  body = await bundlePage("tests/browser/aimedPressPage.tsx", "aimedPressPage", {});
});
afterAll(() => browser?.close());

beforeEach(async () => {
  page = await browser.newPage({ viewport: { width: 390, height: 500 }, hasTouch: true });
  // All requests are answered here, so the localhost address needs no server behind it.
  await page.route("**/*", (route) => route.fulfill({ body, contentType: "text/html" }));
  await page.goto("http://localhost/buttons");
  await page.evaluate(() => aimedPressPage.open());
  await isReady();
  // Vitest runs a function returned from `beforeEach` as the cleanup of that test.
  return () => page.close();
});

const button = () => page.getByRole("button", { name: "Remove" });
/**
 * `aria-disabled` is present while the button refuses presses and absent once it is ready.
 */
const isWaiting = () => button().and(page.locator("[aria-disabled]")).waitFor();
const isReady = () => button().and(page.locator(":not([aria-disabled])")).waitFor();
const removals = () => page.evaluate(() => aimedPressPage.removals);

test.each([
  "a notice that appears above it",
  "a list that scrolls by itself",
  "a picker that no longer covers it",
  "a press on another button",
] as const)("a press that meets the button only because of %s does nothing", async (name) => {
  // The cover has to be in place, and the button ready again beneath it, before taking the cover
  // away can be the obstacle.
  if (name === "a picker that no longer covers it") {
    await page.evaluate(() => aimedPressPage.cover());
    await isWaiting();
    await isReady();
  }
  // The obstacle and the press share one call into the page. Two calls would give the button time
  // to notice the change in between.
  await page.evaluate((obstacle) => {
    aimedPressPage.obstacles[obstacle]();
    aimedPressPage.press("Remove");
  }, name);
  expect(await removals()).toBe(0);
  await isReady();
  // A real click must still work, which proves that the button was not simply dead.
  await button().click();
  expect(await removals()).toBe(1);
});

test("a press from before the button was ready does nothing, however late it arrives", async () => {
  await page.evaluate(() => aimedPressPage.obstacles["a notice that appears above it"]());
  await isWaiting();
  // An event's time stamp is set when it is created, so this press dates from the waiting period
  // although it is dispatched later.
  const press = await page.evaluateHandle(() => new MouseEvent("click", { bubbles: true }));
  await isReady();
  await button().evaluate((element, event) => element.dispatchEvent(event), press);
  expect(await removals()).toBe(0);
  await button().click();
  expect(await removals()).toBe(1);
});

async function turnWheel(): Promise<void> {
  await page.mouse.move(200, 350);
  await page.mouse.wheel(0, 100);
}

async function swipe(): Promise<void> {
  // Playwright's touchscreen can only tap, so the drag is sent through the DevTools protocol, in
  // steps of 10 pixels.
  const devtools = await page.context().newCDPSession(page);
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...touchPoints: object[]) =>
    devtools.send("Input.dispatchTouchEvent", { type, touchPoints } as never);
  await touch("touchStart", { x: 200, y: 350 });
  for (let y = 340; y >= 240; y -= 10) await touch("touchMove", { x: 200, y });
  await touch("touchEnd");
}

async function pressPageDown(): Promise<void> {
  // With the focus on the button, the key scrolls the list around it.
  await button().focus();
  await page.keyboard.press("PageDown");
}

test.each([
  ["a key", pressPageDown],
  ["the wheel", turnWheel],
  ["a finger", swipe],
])("the reader can scroll with %s and press at once", async (_, scroll) => {
  const topOf = async () => (await button().boundingBox())?.y ?? 0;
  const before = await topOf();
  await scroll();
  // The press follows as soon as the list has moved more than 50 pixels, with no wait for the
  // button to settle.
  await expect.poll(topOf).toBeLessThan(before - 50);
  await page.evaluate(() => aimedPressPage.press("Remove"));
  expect(await removals()).toBe(1);
});
