/** What most tests of the browser client share. */
import type { Browser, BrowserContextOptions, Locator, Page } from "playwright-core";

export const PATIENT = { timeout: 20_000 };

/** A window with storage of its own. Uncaught errors and React's warnings end up in `failures`. */
export async function openBrowser(
  browser: Browser,
  address: string,
  options: BrowserContextOptions = {},
): Promise<{ page: Page; failures: string[] }> {
  const context = await browser.newContext({
    viewport: { width: 1440, height: 900 },
    reducedMotion: "reduce",
    ...options,
  });
  const failures: string[] = [];
  context.on("weberror", (failure) =>
    failures.push(failure.error().stack ?? failure.error().message),
  );
  context.on("console", (message) => {
    // The browser itself reports every failed request, the expected ones too.
    const isRequestReport = /^Failed to load resource|^WebSocket connection/.test(message.text());
    if (message.type() === "error" && !isRequestReport) failures.push(message.text());
  });
  const page = await context.newPage();
  await page.goto(address);
  return { page, failures };
}

export const button = (page: Page, name: string | RegExp) =>
  page.getByRole("button", { name, exact: true });

/**
 * For a press on a button that acts on the agent. While Playwright waits for a button, it scrolls, and one
 * that moves takes no press.
 */
export const readyButton = (place: Page | Locator, name: string | RegExp) =>
  place.getByRole("button", { name, exact: true, disabled: false });

/** Runs in the page. The press is meant for what stood there before, so it must not allow anything. */
export function pressAllowOnSight(): void {
  new MutationObserver((_, observer) => {
    const allow = document.querySelector<HTMLElement>("[role=button][aria-label=Allow]");
    if (!allow) return;
    observer.disconnect();
    allow.click();
  }).observe(document.body, { childList: true, subtree: true });
}
