/** The built browser client beside the local platform, and the steps that most of its tests share. */
import { resolve } from "node:path";
import type { Browser, BrowserContextOptions, Page } from "playwright-core";
import { createDeviceVault } from "../../dev/platform/browser/deviceVault";
import { sessionWorkerScript } from "../../dev/platform/browser/sessionWorkerScript";
import { webClientPages } from "../../dev/platform/browser/webClientPages";
import { type LocalPlatform, startLocalPlatform } from "../../dev/platform/main";
import { type Service, serve } from "../../dev/platform/serve";
import { LOCAL_PLATFORM_PORT } from "../../tools/localSettings.mjs";

export interface WebClient {
  /** At "localhost", because passkeys do not work at an IP address. */
  readonly address: string;
  readonly platform: LocalPlatform;
  readonly deviceVault: ReturnType<typeof createDeviceVault>;
  close(): Promise<void>;
}

export interface WebClientOptions {
  readonly agentPaceMs?: number;
  /** These get each request to the platform first. */
  readonly services?: readonly Service[];
  /** A build for the local platform's fixed port. */
  readonly build?: string;
}

export async function startWebClient(options: WebClientOptions = {}): Promise<WebClient> {
  const {
    agentPaceMs = 0,
    services = [],
    build = process.env.ZANVO_WEB_BUILD ?? "build/web-local",
  } = options;
  const deviceVault = createDeviceVault({ offered: false });
  const platform = await startLocalPlatform({
    port: LOCAL_PLATFORM_PORT,
    agentPaceMs,
    pages: () => [...services, deviceVault],
  });
  const pages = await serve([sessionWorkerScript(), webClientPages(resolve(build))]);
  return {
    address: pages.origin.replace("127.0.0.1", "localhost"),
    platform,
    deviceVault,
    async close() {
      await Promise.all([pages.close(), platform.close()]);
    },
  };
}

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
