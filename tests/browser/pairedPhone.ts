import type { Browser } from "playwright-core";
import { type LocalPlatform, startLocalPlatform } from "../../dev/platform/main";
import type { Service } from "../../dev/platform/serve";
import { localSettings } from "../../tools/localSettings.mjs";
import { bundlePage } from "../../tools/typeScriptModules.mjs";
import { openPhone } from "./chromium";

/** What stands in every page of a phone. */
declare const phone: typeof import("./tunnelPage");
declare const compareCode: (shown: string) => Promise<void>;

/** The local platform with a page that is a phone without screens. */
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

/** A phone of its own that is paired by what `road` takes of the offer. */
export async function pairPhone(
  browser: Browser,
  platform: LocalPlatform,
  road: "code" | "link" = "code",
): ReturnType<typeof openPhone> {
  const opened = await openPhone(browser, platform.origin);
  const { page } = opened;
  const offer = await platform.offerPairing();
  await page.exposeFunction("compareCode", async (shown: string) => {
    if ((await offer.verificationCode()) !== shown) throw new Error("The two codes differ.");
    await offer.approve();
  });
  await page.evaluate((typed) => phone.pair(typed, compareCode), offer[road]);
  return opened;
}
