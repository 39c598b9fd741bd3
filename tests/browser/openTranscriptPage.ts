/*
 * Bundles the transcript test page and opens it in a new browser page, where each request is
 * answered with that same HTML, so no web server is needed.
 */
import type { Browser, Page } from "playwright-core";
import { bundlePage } from "../../tools/typeScriptModules.mjs";

declare global {
  /** The exports of `transcriptPage`, inside that page. */
  const transcriptPage: typeof import("./transcriptPage");
}

export async function openTranscriptPage(browser: Browser): Promise<Page> {
  const body = await bundlePage("tests/browser/transcriptPage.tsx", "transcriptPage", {});
  const page = await browser.newPage({ viewport: { width: 900, height: 700 } });
  // Set before `goto`, which would otherwise look for a real server.
  await page.route("**/*", (route) => route.fulfill({ body, contentType: "text/html" }));
  await page.goto("http://localhost/transcript");
  return page;
}
