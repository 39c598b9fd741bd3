import { type Browser, chromium, type Page } from "playwright-core";
import { findChromium } from "../../tools/setup.mjs";

/** Launches Chromium with WebRTC allowed on the loopback address, where all its traffic stays. */
export async function launchChromium(): Promise<Browser> {
  const executablePath = await findChromium();
  if (!executablePath) throw new Error("Install Chromium, or name its program in ZANVO_CHROMIUM.");
  return chromium.launch({
    executablePath,
    args: [
      "--allow-loopback-in-peer-connection",
      // Without the last two, every window spends two seconds of CPU on an unseen address bar.
      "--disable-features=WebRtcHideLocalIpsWithMdns,WebUIOmniboxPopup,WebUIOmniboxAimPopup",
      "--disable-background-networking",
      "--disable-component-update",
      "--disable-quic",
      "--disable-sync",
      "--no-first-run",
    ],
  });
}

/** Opens a phone-sized page with its own storage. Uncaught errors are collected in `failures`. */
export async function openPhone(
  browser: Browser,
  address: string,
): Promise<{ page: Page; failures: string[] }> {
  const context = await browser.newContext({
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    isMobile: true,
  });
  const page = await context.newPage();
  const failures: string[] = [];
  page.on("pageerror", (error) => failures.push(error.message));
  await page.goto(address);
  return { page, failures };
}
