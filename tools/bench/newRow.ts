import { launchChromium } from "../../tests/browser/chromium";
import { bundlePage } from "../typeScriptModules.mjs";

declare global {
  /** The exports of the page's script. */
  const newRowPage: typeof import("./support/newRowPage");
}

const ROUNDS = 5;
/** Only an isolated page gets a clock that is finer than 0.1 ms. */
const FINE_CLOCK = {
  "content-type": "text/html",
  "cross-origin-opener-policy": "same-origin",
  "cross-origin-embedder-policy": "require-corp",
};

/** What one new row costs, from the fetched page to the items of the transcript on the screen. */
export async function run() {
  const body = await bundlePage("tools/bench/support/newRowPage.ts", "newRowPage", {});
  const browser = await launchChromium();
  try {
    const page = await browser.newPage();
    await page.route("**/*", (route) => route.fulfill({ body, headers: FINE_CLOCK }));
    await page.goto("http://localhost/bench");
    const measure = (rows: number) => page.evaluate((count) => newRowPage.timeNewRow(count), rows);
    let short = Infinity;
    let long = Infinity;
    for (let round = 0; round < ROUNDS; round += 1) {
      short = Math.min(short, await measure(3000));
      long = Math.min(long, await measure(30_000));
    }
    return [
      {
        name: "one new row, at 30,000 rows against 3,000",
        ratio: long / short,
        detail: `${long.toFixed(2)} ms against ${short.toFixed(2)} ms`,
        aim: 2,
      },
    ];
  } finally {
    await browser.close();
  }
}
