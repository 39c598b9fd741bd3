/** `npm start` serves the browser client from its sources, which no other test does. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createInterface } from "node:readline";
import { expect, onTestFinished, test } from "vitest";
import { projectPath } from "../../tools/vitePage.mjs";
import { launchChromium } from "./chromium";
import { createAccount } from "./gate/gateScreens";
import { button, openBrowser } from "./webClient";

/** Resolves with the address that it prints. */
async function npmStart(): Promise<string> {
  // The test runner's NODE_ENV would hide what happens in a terminal, which has none.
  const env = { ...process.env };
  Reflect.deleteProperty(env, "NODE_ENV");
  const start = spawn(process.execPath, [projectPath("tools/start.mjs")], {
    env,
    stdio: ["ignore", "pipe", "inherit"],
  });
  const exited = once(start, "exit");
  onTestFinished(async () => {
    start.kill();
    await exited;
  });
  for await (const line of createInterface(start.stdout)) {
    if (line.startsWith("Open ")) return line.slice("Open ".length);
  }
  throw new Error("npm start ended without printing an address.");
}

test("the printed address leads to a browser client that keeps an account for one run", async () => {
  const startPage = await (await fetch(await npmStart())).text();
  const [, address = ""] = /href="([^"]+)"[^>]*>Open the browser client/.exec(startPage) ?? [];
  const browser = await launchChromium();
  onTestFinished(() => browser.close());

  const { page, failures } = await openBrowser(browser, address);
  await createAccount(page);
  await page.goto(address);
  await button(page, "New session in Sample project").waitFor();

  // Without this run's cookie, the stored profile counts as one of an earlier run.
  await page.context().clearCookies();
  await page.goto(address);
  await button(page, "Get started").waitFor();
  expect(failures).toEqual([]);
}, 240_000);
