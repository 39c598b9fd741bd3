/*
 * Pairs the phone's client, running in Chromium, with a local platform, then times its restarts
 * into the computer's UI against plain downloads of published files. Some functions here are
 * handed to the page and run there, so they can't use anything else from this module. The start-up
 * time gets across the restart through session storage, from which the benchmark collects it.
 * Independently of this, the sizes of two bundles on disk are compared.
 */
import { existsSync, readdirSync, statSync } from "node:fs";
import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { type LocalPlatform, startLocalPlatform } from "../../dev/platform/main";
import { staticFiles } from "../../dev/platform/staticFiles";
import { launchChromium } from "../../tests/browser/chromium";
import { pairByCode, press, startPhone } from "../../tests/browser/phoneScreens";
import { buildBundles } from "../build.mjs";
import { LOCAL_PLATFORM_PORT } from "../localSettings.mjs";

const build = fileURLToPath(new URL("../../build", import.meta.url));
const ROUNDS = 7;

/**
 * Compares the time from an unlocked account to the restart into the computer's mobile UI with a
 * plain download of the same size. Also reports the bundle size.
 */
export async function run(): Promise<{ name: string; ratio: number; detail: string }[]> {
  // Only missing folders are built. A folder that exists is used as it is, so delete it to measure
  // changed sources.
  const missing = ["phone-in-browser", "android"].filter((name) => !existsSync(`${build}/${name}`));
  if (missing.length > 0) await buildBundles(...missing);
  return [await measureStart(), weighBundle()];
}

async function measureStart() {
  const platform = await startLocalPlatform({
    port: LOCAL_PLATFORM_PORT,
    pages: () => [staticFiles(`${build}/phone-in-browser`)],
  });
  const browser = await launchChromium();
  try {
    const { page } = await startPhone(browser, platform);
    const files = await publishedFiles(platform);
    // An init script takes effect from the next page load on, so it has to be added before the
    // restarts that are timed.
    await page.addInitScript(noteTimes);
    await pairByCode(page, platform);
    const best = { start: Infinity, plain: Infinity };
    for (let round = 0; round < ROUNDS; round += 1) {
      // Waits until the computer's UI is on the screen, so that the plain download doesn't compete
      // with a start still under way.
      await page.getByRole("heading", { name: "Mobile UI from the paired computer" }).waitFor();
      best.plain = Math.min(best.plain, await page.evaluate(download, files));
      await press(page, "Remove this update");
      best.start = Math.min(best.start, await timeOfStart(page));
    }
    return {
      name: "start, from an open account to the downloaded UI",
      ratio: best.start / best.plain,
      detail: `${best.start.toFixed(0)} ms, a plain download of the same size ${best.plain.toFixed(0)} ms`,
    };
  } finally {
    await browser.close();
    await platform.close();
  }
}

/** The baseline's files: the feed's release is as large as the computer's and needs no login. */
async function publishedFiles({ feed }: LocalPlatform): Promise<string[]> {
  const { descriptor } = await readJson(feed.candidate.url);
  const { assets } = await readJson(descriptor.url);
  // Resolves each key against the descriptor's address, so that a relative one becomes a full
  // address the page can fetch.
  return Object.keys(assets).map((key) => new URL(assets[key].objectKey, descriptor.url).href);
}

async function readJson(address: string) {
  return (await fetch(address)).json();
}

/** Runs in the page. */
async function download(files: readonly string[]): Promise<number> {
  const start = performance.now();
  // One file after the other, each read to its end. Without "no-store", later rounds could be
  // served from the browser's cache and the baseline would shrink.
  for (const file of files) await (await fetch(file, { cache: "no-store" })).arrayBuffer();
  return performance.now() - start;
}

/** Runs in the page before its own scripts, and records the start-up time in session storage. */
function noteTimes(): void {
  // Zero means that the opening heading has not been seen yet. Only its first appearance sets the
  // time; later changes to the page leave it alone.
  let opened = 0;
  new MutationObserver(() => {
    const heading = document.querySelector("h1")?.textContent;
    if (opened === 0 && heading === "Opening Zanvo Zoda…") opened = performance.now();
  }).observe(document, { childList: true, subtree: true });
  // The page is hidden when the restart replaces it, which ends the measured span. Session storage
  // outlives this within the same tab, whereas the page's variables don't. A page that never
  // showed the heading writes nothing.
  addEventListener("pagehide", () => {
    if (opened > 0) sessionStorage.setItem("start", String(performance.now() - opened));
  });
}

async function timeOfStart(page: Page): Promise<number> {
  // Polls until a time is there, since null counts as not yet. Reading and removing happen in one
  // step, so no time is used for two rounds.
  const noted = await page.waitForFunction(() => {
    const time = sessionStorage.getItem("start");
    sessionStorage.removeItem("start");
    return time;
  });
  return Number(await noted.jsonValue());
}

/** Compares the size of the phone's bytecode with the same client's browser bundle. */
function weighBundle() {
  // Adds up the files at every depth, with a million bytes to the MB. Folders are left out, as
  // their own size says nothing about the scripts.
  const megabytes = (folder: string): number =>
    readdirSync(`${build}/${folder}/_expo/static/js`, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .reduce((sum, { parentPath, name }) => sum + statSync(`${parentPath}/${name}`).size, 0) / 1e6;
  const phone = megabytes("android");
  const browser = megabytes("phone-in-browser");
  return {
    name: "size of the phone's start-up bundle",
    ratio: phone / browser,
    detail: `${phone.toFixed(2)} MB of bytecode, the browser's script ${browser.toFixed(1)} MB`,
  };
}
