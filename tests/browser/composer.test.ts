/*
 * Drives the message composer in a real browser: shared drafts, keyboard use, layout on small
 * windows and accessibility. Each test has its own browser context, and the pages opened within it
 * share storage, as windows of one profile do. Tests act through the visible controls and reach
 * into `composerPage.harness` only to set the session's state or read what was sent. Most checks
 * poll, because the page updates some time after an action.
 */
import type { Browser, BrowserContext, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { seriousViolations } from "./accessibility";
import { launchChromium } from "./chromium";
import { openComposerPage } from "./openComposerPage";

const PATIENCE = { timeout: 15_000 };

let browser: Browser;
let profile: BrowserContext;
/**
 * Shared by all tests; the cleanup empties it with `splice`, so one test's error does not fail the
 * next.
 */
const failures: string[] = [];

beforeAll(async () => {
  browser = await launchChromium();
});
beforeEach(async () => {
  profile = await browser.newContext({
    viewport: { width: 900, height: 700 },
    reducedMotion: "reduce",
  });
  // Listening on the context covers all its pages, including second windows.
  profile.on("weberror", (failure) => failures.push(failure.error().message));
});
afterEach(async () => {
  await profile.close();
  expect(failures.splice(0)).toEqual([]);
});
afterAll(() => browser?.close());

const input = (page: Page) => page.getByRole("textbox", { name: "Message" });
/**
 * Returns a polling assertion, not the text, so the caller must await the matcher that it adds.
 */
const textOf = (page: Page) => expect.poll(() => input(page).inputValue(), PATIENCE);
const focusOf = (page: Page) =>
  expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel), PATIENCE);

async function pressKeys(page: Page, ...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

test("a draft appears in a second window and survives a reload, for its account only", async () => {
  const [first, second] = [await openComposerPage(profile), await openComposerPage(profile)];
  // The same profile but another account, so separate storage cannot be the reason that its input
  // stays empty.
  const stranger = await openComposerPage(profile, "bob");
  await input(first).pressSequentially("Hello");
  await textOf(second).toBe("Hello");
  await input(second).press("End");
  await input(second).pressSequentially(" there");
  await textOf(first).toBe("Hello there");
  await textOf(stranger).toBe("");

  // The caret of the first window stands at the start while the second one adds text at the end.
  // "So: " lands in front only if that update leaves the caret alone.
  await input(first).press("Home");
  await input(second).pressSequentially("!");
  await textOf(first).toBe("Hello there!");
  await input(first).pressSequentially("So: ");
  await textOf(second).toBe("So: Hello there!");

  // With the other window gone, the text after the reload can only come from what was stored.
  await second.close();
  await first.reload();
  await textOf(first).toBe("So: Hello there!");
});

test("a file is completed in the middle of the text and the message sent, by keyboard", async () => {
  const page = await openComposerPage(profile);
  // Four steps left from the end put the caret between the two spaces, so the completion has text
  // on both sides.
  await input(page).fill("See  now");
  await pressKeys(page, "ArrowLeft", "ArrowLeft", "ArrowLeft", "ArrowLeft");
  await page.keyboard.type("@gr");
  await page.getByText("suggestion 1 of 2").waitFor();
  // Enter accepts the second suggestion here and must not send the message. The comma shows that
  // the caret ends up right behind the path.
  await pressKeys(page, "ArrowDown", "Enter", ",");
  await textOf(page).toBe("See @src/greeting.test.ts, now");

  // Tab leaves the input for a button, and Enter presses it.
  await pressKeys(page, "End", "Tab", "Enter");
  await textOf(page).toBe("");
  await focusOf(page).toBe("Message");
  expect(await page.evaluate(() => composerPage.harness.sent)).toEqual([
    "See @src/greeting.test.ts, now",
  ]);
});

test("undo takes back what was typed in one go, not its last letter", async () => {
  const page = await openComposerPage(profile);
  await input(page).pressSequentially("Keep this");
  await pressKeys(page, "ControlOrMeta+a");
  await input(page).pressSequentially("oops");
  await pressKeys(page, "ControlOrMeta+z");
  await textOf(page).toBe("Keep this");
});

test("the input grows with its text up to a limit, and shrinks again", async () => {
  const page = await openComposerPage(profile);
  const heights: (number | undefined)[] = [];
  for (const lines of [1, 3, 20, 1]) {
    await input(page).fill(Array.from({ length: lines }, () => "line").join("\n"));
    heights.push((await input(page).boundingBox())?.height);
  }
  // Three lines add two rows of 22 pixels to the 38 of one line: 82. Twenty lines would need 456,
  // so the limit of 120 applies.
  expect(heights).toEqual([38, 82, 120, 38]);
});

test("a long draft leaves room for the conversation on a page that is zoomed to 400%", async () => {
  const page = await openComposerPage(profile);
  // A window of 1280 by 1024 has this many CSS pixels left at 400% zoom.
  await page.setViewportSize({ width: 320, height: 256 });
  await input(page).fill("one\ntwo\nthree\nfour\nfive");
  await expect.poll(async () => (await input(page).boundingBox())?.height).toBeLessThan(60);
});

test.each([
  [900, 700],
  [390, 430],
])("on %i × %i, a queued message opens without moving a button", async (width, height) => {
  const page = await openComposerPage(profile);
  await page.setViewportSize({ width, height });
  // The page takes its height from the window once, when it opens, so a new size needs a reload.
  await page.reload();
  // The session has to be busy for the button that queues a message.
  await page.evaluate(() => composerPage.harness.updateSession({ thinking: true }));
  const log = Array.from({ length: 200 }, (_, index) => `${index} settled`).join("\n");
  for (const text of ["First", log, "Third"]) {
    await input(page).fill(text);
    await page.getByRole("button", { name: "Queue instead" }).click();
    await textOf(page).toBe("");
  }
  await input(page).fill("one\ntwo\nthree\nfour\nfive");
  // Takes in the Send buttons of the queue and of the composer, so a shift in either shows up.
  const places = () =>
    page
      .getByRole("button", { name: /^Send/ })
      .evaluateAll((all) => all.map((each) => Math.round(each.getBoundingClientRect().y)));
  const before = await places();
  await page.getByRole("button", { name: /^0 settled/ }).click();
  const opened = page.getByRole("region", { name: "Queued message" });
  await opened.press("End");
  await expect.poll(() => opened.evaluate((node) => node.scrollTop)).toBeGreaterThan(2000);
  // Clicking the last line proves that the end of the long message can really be reached.
  await opened.getByText("199 settled").click();
  expect(await places()).toEqual(before);
  expect(before.at(-1)).toBeLessThan(height - 40);
});

test("a message can be sent on a window lower than its composer", async () => {
  const page = await openComposerPage(profile);
  await page.setViewportSize({ width: 740, height: 110 });
  await page.reload();
  await input(page).fill("one\ntwo\nthree\nfour");
  const button = await page.getByRole("button", { name: "Send message" }).boundingBox();
  expect(button && button.y + button.height).toBeLessThan(110);
});

// The number is how many presses of Tab lead from the opened picker to the choice.
test.each([
  ["Permission mode: Ask", "Plan", "Permission mode: Plan", 3],
  ["Model: Scripted large", "Auto routing", "Model: Auto routing", 5],
])(
  "the picker of %j works by keyboard and gives the focus back",
  async (pill, choice, after, tabs) => {
    const page = await openComposerPage(profile);
    // Escape comes first because it changes nothing, so the button keeps its name for the second
    // round. Space then selects the choice, and the focus returns to a button with the new name.
    for (const key of ["Escape", "Space"]) {
      await page.getByRole("button", { name: pill }).press("Enter");
      await page.getByRole("radio", { name: choice }).waitFor();
      await pressKeys(page, ...Array.from({ length: tabs }, () => "Tab"));
      await focusOf(page).toBe(choice);
      await pressKeys(page, key);
      await focusOf(page).toContain(key === "Escape" ? pill : after);
    }
  },
);

test.each(["dark", "light"])("axe finds nothing serious in the %s theme", async (theme) => {
  const page = await openComposerPage(profile);
  await page.evaluate((name) => localStorage.setItem("zanvo-zoda.theme", name), theme);
  // The theme is read at start, so the stored name takes effect with the reload.
  await page.reload();

  // Builds a crowded screen for one check: a queued message that is open, and the suggestions
  // above the input.
  await page.evaluate(() => composerPage.harness.updateSession({ thinking: true }));
  await input(page).fill("Later");
  await page.getByRole("button", { name: "Queue instead" }).click();
  await textOf(page).toBe("");
  await page.getByRole("button", { name: "Later", exact: true }).click();
  await input(page).pressSequentially("@");
  await page.getByTestId("native-autocomplete-popup").waitFor();
  expect(await seriousViolations(page)).toEqual([]);
  await pressKeys(page, "Escape");

  // Each picker is checked while open and closed again, so that it does not cover the next button.
  for (const name of [/^Model/, /^Reasoning/, /^Permission/]) {
    await page.getByRole("button", { name }).click();
    await page.getByRole("radio", { checked: true }).waitFor();
    expect(await seriousViolations(page)).toEqual([]);
    await pressKeys(page, "Escape");
  }
});
