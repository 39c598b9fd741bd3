/** The steps that most tests of the browser client share. */
import type { Browser, BrowserContextOptions, Page } from "playwright-core";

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

/** From the first screen to the open account. */
export async function createAccount(
  page: Page,
  name = "Ada",
  firstButton = "Get started",
): Promise<void> {
  await button(page, firstButton).click();
  await page.getByTestId("authv3-account-name-input").fill(name);
  await button(page, "Create account").click();
  await page.getByTestId("authv3-recovery-confirm").click();
  await button(page, "Continue").click();
  await button(page, "Account menu").waitFor();
}
