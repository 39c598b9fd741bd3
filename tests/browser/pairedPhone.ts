import type { Browser } from "playwright-core";
import { type LocalPlatform, startLocalPlatform } from "../../dev/platform/main";
import type { Service } from "../../dev/platform/serve";
import { localSettings } from "../../tools/localSettings.mjs";
import { bundlePage } from "../../tools/typeScriptModules.mjs";
import { openPhone } from "./chromium";

/** Globals that exist in every phone page. */
declare const phone: typeof import("./tunnelPage");
declare const compareCode: (shown: string) => Promise<void>;

/** Starts the local platform with a page that acts as a phone without screens. */
export function startTunnelPlatform(computerServices: readonly Service[]): Promise<LocalPlatform> {
  return startLocalPlatform({
    port: 0,
    computerServices,
    pages: ({ origin }) => [phonePage(origin)],
  });
}

function phonePage(origin: string): Service {
  const settings = localSettings(new URL(origin).host);
  const page = bundlePage("tests/browser/tunnelPage.ts", "phone", settings);
  return {
    async fetch({ url }) {
      if (new URL(url).pathname !== "/") return null;
      return new Response(await page, { headers: { "content-type": "text/html" } });
    },
  };
}

/** Opens a new phone and pairs it with the offer's code or link. */
export async function pairPhone(
  browser: Browser,
  platform: LocalPlatform,
  pairBy: "code" | "link" = "code",
): ReturnType<typeof openPhone> {
  const opened = await openPhone(browser, platform.origin);
  const { page } = opened;
  const offer = await platform.offerPairing();
  await page.exposeFunction("compareCode", async (shown: string) => {
    if ((await offer.verificationCode()) !== shown) throw new Error("The two codes differ.");
    await offer.approve();
  });
  await page.evaluate((typed) => phone.pair(typed, compareCode), offer[pairBy]);
  return opened;
}
