/** The phone of `npm start`: pairing ends in the signed-in client, which works through the tunnel. */
import { readFileSync } from "node:fs";
import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { type LocalPlatform, startLocalPlatform } from "../../dev/platform/main";
import { staticFiles } from "../../dev/platform/staticFiles";
import { LOCAL_PLATFORM_PORT } from "../../tools/localSettings.mjs";
import { projectPath } from "../../tools/vitePage.mjs";
import { launchChromium } from "./chromium";
import { pairByCode, press, startPhone } from "./phoneScreens";
import { pressAllowOnSight } from "./webClient";

/**
 * The prefix leaves out the project's name. The button also marks the end of pairing and of
 * reopening, as it shows only in the signed-in client.
 */
const NEW_SESSION = /^New session in /;

let browser: Browser;
let platform: LocalPlatform;
let phone: Page;
let failures: string[];

beforeAll(async () => {
  // The script is read from `build/mobile-ui` at once, so a missing build fails this hook before a
  // browser starts.
  platform = await startLocalPlatform({
    port: LOCAL_PLATFORM_PORT,
    pages: () => [staticFiles(projectPath("build/phone-in-browser"))],
    mobileUiScript: readFileSync(projectPath("build/mobile-ui/page.js")),
    agentPaceMs: 0,
  });
  browser = await launchChromium();
});

// The phone is new for each test, but the platform is shared. A test that turns the computer off
// has to turn it on again for the next one.
beforeEach(async () => {
  ({ page: phone, failures } = await startPhone(browser, platform, { hasCompanion: true }));
  await pairByCode(phone, platform);
  await phone.getByRole("button", { name: NEW_SESSION }).waitFor();
});

afterEach(async () => {
  // Closing comes before the check, so a failed expectation leaves no context open.
  await phone.context().close();
  expect(failures).toEqual([]);
});

afterAll(async () => {
  // Either one is still undefined if `beforeAll` failed before setting it.
  await browser?.close();
  await platform?.close();
});

test("a paired phone runs a session, and has it again after a restart", async () => {
  await press(phone, NEW_SESSION);
  await phone.evaluate(pressAllowOnSight);
  await send("Cheer up the greeting");
  await sees("Allow every command for this session");
  await press(phone, "Allow");
  await sees("The greeting is now a little");
  // After the reload the session is found by this title, so the title has to exist first.
  await phone.getByRole("heading", { name: "Cheer up the greeting" }).waitFor();

  await phone.reload();
  await press(phone, /Cheer up the greeting/);
  await phone.getByText("The greeting is now a little").waitFor();
});

test("an account whose computer is off says so, and opens at the next try", async () => {
  await press(phone, "Account menu");
  await phone.getByText("Close this account").tap();
  // The computer goes off only after the account is closed, so the next opening starts without a
  // connection.
  await platform.computer.setOn(false);
  // The handshake takes a minute to give up. With the computer off, no real work competes with this clock.
  await phone.clock.install();
  await phone.getByText(/^Last used/).tap();
  await phone.getByText("Connecting to your computer…").waitFor();
  // Leaving during the first attempt and opening again checks that the abandoned attempt does not
  // block the second.
  await press(phone, "Back to accounts");
  await phone.getByText(/^Last used/).tap();
  const failure = phone.getByText("Could not open this account");
  // Small steps also reach timers that start between two steps, which one big jump would miss. A
  // minute takes about 60 passes.
  while (!(await failure.isVisible())) await phone.clock.fastForward(1000);

  // The loop has moved the page's clock ahead of real time. This sets it back without firing
  // timers, before real work resumes.
  await phone.clock.setSystemTime(Date.now());
  await platform.computer.setOn(true);
  await press(phone, "Try again");
  await phone.getByRole("button", { name: NEW_SESSION }).waitFor();
});

test("each of two accounts opens again after the restart into its own mobile UI", async () => {
  // `hasCompanion` only marks the companion as installed. The phone's own server is switched on
  // here, before an account is created on it.
  await platform.setPhoneServerRuns(true);
  await press(phone, "Account menu");
  await phone.getByText("Close this account").tap();
  await press(phone, "Create on this phone");
  await press(phone, "Create account");
  await phone.getByRole("checkbox").tap();
  await press(phone, "Continue");
  await press(phone, "Download");
  await phone.getByText("This phone has accepted it.").waitFor();

  await press(phone, "Remove this update");
  await phone.getByText("· Local computer").tap();
  await phone.getByRole("button", { name: NEW_SESSION }).waitFor();
});

test("a broken tunnel is replaced, and the message that it lost can be sent again", async () => {
  await press(phone, NEW_SESSION);
  // The composer is there before the session is.
  await sees("Write a message below to put the agent to work.");
  await platform.computer.setOn(false);
  await send("echo Back again");
  await sees(/^Reconnecting…/);
  await sees("Your message may not have been sent.");

  await platform.computer.setOn(true);
  // The box is not filled again, so this works only if the composer still holds the lost text.
  await press(phone, "Send message");
  // The anchors keep the sent message, "echo Back again", from counting as its own output.
  await sees(/^Back again$/);
});

async function send(text: string): Promise<void> {
  await phone.getByRole("textbox", { name: "Message" }).fill(text);
  await press(phone, "Send message");
}

/** Long enough for two of the tunnel's polls, which are ten seconds apart. */
const sees = (text: string | RegExp): Promise<void> =>
  phone.getByText(text).first().waitFor({ timeout: 30_000 });
