import { launchChromium } from "../../tests/browser/chromium";
import { bundlePage } from "../typeScriptModules.mjs";
import { compareBest } from "./support/timing";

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
    const figure = await compareBest(
      ROUNDS,
      () => measure(30_000),
      () => measure(3000),
    );
    return [{ ...figure, name: "one new row, at 30,000 rows against 3,000", aim: 2 }];
  } finally {
    await browser.close();
  }
}
