import type { BrowserContext, Page } from "playwright-core";
import { bundlePage } from "../../tools/typeScriptModules.mjs";

declare global {
  /** The exports of `composerPage`, inside that page. */
  const composerPage: typeof import("./composerPage");
}

let bundle: Promise<string> | undefined;

/** Pages of one context are windows of one browser profile. */
export async function openComposerPage(context: BrowserContext, accountId = "ada"): Promise<Page> {
  bundle ??= bundlePage("tests/browser/composerPage.tsx", "composerPage", {});
  const body = `${await bundle}<body><script>composerPage.open()</script>`;
  const page = await context.newPage();
  await page.route("**/*", (route) => route.fulfill({ body, contentType: "text/html" }));
  await page.goto(`http://localhost/composer#${accountId}`);
  return page;
}
