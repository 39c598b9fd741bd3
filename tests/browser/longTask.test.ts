/** An hour of an agent's work, followed by a reader who looks things up, answers, steers and stops. */
import type { Browser, Locator } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { launchChromium } from "./chromium";
import { createAccount } from "./gate/gateScreens";
import { button, openBrowser, PATIENT, readyButton } from "./webClient";
import { startWebSite, type WebSite } from "./webSite";

const VIEWPORT = { width: 1000, height: 700 };
const SAID = [
  "I will first look at how the shop computes its totals.",
  "Now the tests of the first eight.",
  "I take this into account from here on: “Mind the refunds”",
  "All modules use whole cents now. The next steps need your permission.",
];
/** Why the agent asks for the last two permissions, the last one first. */
const REASONS = ["Show the change on the staging server", "Add a module"];
const BRIEF = { timeout: 2000 };

let browser: Browser;
let site: WebSite;

beforeAll(async () => {
  [browser, site] = await Promise.all([launchChromium(), startWebSite()]);
});

afterAll(async () => {
  await browser?.close();
  await site?.close();
});

test("what is open stays open, and the reader stays in place until a message is sent", async () => {
  const { page, failures } = await openBrowser(browser, site.pageUrl, { viewport: VIEWPORT });
  const transcript = page.getByRole("region", { name: "Transcript" });
  const text = (content: string | RegExp) => transcript.getByText(content, { exact: true });
  const requests = transcript.getByRole("heading", { name: / this .+\?$/ });
  const isInSight = async (target: Locator) => {
    const { y = VIEWPORT.height } = (await target.boundingBox()) ?? {};
    return y > 0 && y < VIEWPORT.height;
  };
  const allow = readyButton(transcript, "Allow");
  const send = async (message: string) => {
    await page.getByRole("textbox", { name: "Message" }).fill(message);
    await page.keyboard.press("Enter");
  };
  /** Turns the wheel to the button, or presses it. What the agent does meanwhile can move it away again. */
  const reachFor = async (target: Locator) => {
    const [view, place] = await Promise.all([transcript.boundingBox(), target.boundingBox(BRIEF)]);
    if (!view || !place) return;
    const distance = place.y + place.height / 2 - (view.y + view.height / 2);
    if (Math.abs(distance) < view.height / 2 - place.height) await target.click(BRIEF);
    else await page.mouse.wheel(0, distance);
  };

  await createAccount(page);
  await button(page, "New session in Sample project").click();
  await page.getByText("No messages yet").waitFor();
  await send("a long task");
  await readyButton(transcript, /^Keep them/).click(PATIENT);
  await text("Approve this plan?").waitFor(PATIENT);

  const output = text(/added 214 packages/);
  await button(page, /^Ran \d+ commands, Listed/).click();
  await button(page, "Run npm ci").click();
  await output.waitFor();
  await send("Mind the refunds");
  await expect.poll(() => isInSight(text("Mind the refunds")), PATIENT).toBe(true);

  // Rows that arrive at the same moment can undo a single scroll; a reader goes on.
  const scrollUp = async () => {
    await output.scrollIntoViewIfNeeded();
    return button(page, "Jump to latest message").isVisible();
  };
  await expect.poll(scrollUp, PATIENT).toBe(true);
  const place = await output.boundingBox();
  // The plan is out of sight, as if it were approved on another device.
  await allow.dispatchEvent("click");
  await page.getByText("5 requests are waiting for you.").waitFor(PATIENT);
  expect(await output.boundingBox()).toEqual(place);
  for (const said of SAID) expect(await text(said).count(), said).toBe(1);

  await button(page, "Show").click();
  await transcript.hover();
  for (const reason of REASONS) {
    const request = transcript.getByRole("group").filter({ hasText: reason });
    const open = await requests.count();
    const countAfterPress = async () => {
      const count = await requests.count();
      if (count === open) await reachFor(readyButton(request, "Allow"));
      return count;
    };
    await expect.poll(countAfterPress, PATIENT).toBe(open - 1);
  }
  await readyButton(page, "Stop generating").click();
  await text("Turn stopped before finishing.").waitFor(PATIENT);
  await expect.poll(() => requests.count()).toBe(0);
  expect(await output.count()).toBe(1);
  expect(failures).toEqual([]);
});
