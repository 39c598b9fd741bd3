/*
 * Serves the finished build from a local server and opens it in a phone-sized page, to prove that
 * the client starts at all.
 */
import { fileURLToPath } from "node:url";
import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type RunningServer, serve } from "../../dev/platform/serve";
import { staticFiles } from "../../dev/platform/staticFiles";
import { launchChromium, openPhone } from "./chromium";

/**
 * The test does not create this folder, so the client has to be built beforehand.
 */
const build = fileURLToPath(new URL("../../build/phone-in-browser", import.meta.url));

let browser: Browser;
let server: RunningServer;

beforeAll(async () => {
  browser = await launchChromium();
  server = await serve([staticFiles(build)]);
});

afterAll(async () => {
  await browser?.close();
  await server?.close();
});

test("the built client draws its first screen without an error", async () => {
  const { page, failures } = await openPhone(browser, server.origin);
  await page.getByText("Zanvo").first().waitFor();
  // Covers uncaught errors up to the moment the text appears.
  expect(failures).toEqual([]);
});
