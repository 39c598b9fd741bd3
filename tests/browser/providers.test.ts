import type { Browser, BrowserContext, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { pngDisc, svgFile } from "../../dev/platform/providers/artwork";
import { PROVIDER_CATALOG, snapshotFamily } from "../../dev/platform/providers/catalog";
import { createOpenRouterStandIn } from "../../dev/platform/providers/openRouter";
import { type RunningServer, serve } from "../../dev/platform/serve";
import { startTestPlatform, type TestPlatform } from "../../dev/platform/testing/testPlatform";
import { bundlePage } from "../../tools/typeScriptModules.mjs";
import { launchChromium } from "./chromium";

declare global {
  /** The exports of `providersPage`, inside that page. */
  const providersPage: typeof import("./providersPage");
  /** Message listeners and broadcast channels that are still open. */
  var openListeners: Set<unknown>;
}

const openRouter = createOpenRouterStandIn();
let browser: Browser;
let platform: TestPlatform;
let providerServer: RunningServer;
let pageServer: RunningServer;
let context: BrowserContext;
let page: Page;
/**
 * Filled by the `pageerror` handler and emptied after each test.
 */
const failures: string[] = [];

beforeAll(async () => {
  [browser, platform, providerServer] = await Promise.all([
    launchChromium(),
    startTestPlatform(),
    serve([openRouter]),
  ]);
  // The provider's origin is built into the bundle, so that server has to be listening before the
  // page is bundled.
  const html = await bundlePage("tests/browser/providersPage.tsx", "providersPage", {
    EXPO_PUBLIC_ZANVO_OPENROUTER_ORIGIN: providerServer.origin,
  });
  // The same HTML answers any path. A server of its own gives the page another origin than the
  // provider, which the test of foreign messages relies on.
  pageServer = await serve([
    { fetch: () => new Response(html, { headers: { "content-type": "text/html" } }) },
  ]);
});

beforeEach(async () => {
  context = await browser.newContext();
  page = await context.newPage();
  // Attached before `goto`, so that errors during loading count too.
  page.on("pageerror", (error) => failures.push(error.message));
  await page.goto(pageServer.origin);
  const { serverUrl, accountId, accessToken } = await platform.createAccount({ enrolled: false });
  await page.evaluate((account) => providersPage.openAccount(account), {
    serverUrl,
    accountId,
    accessToken,
  });
});

afterEach(async () => {
  // The platform outlives the test, so an interceptor left in place would change the answers in
  // the next one.
  platform.interceptRequests();
  await context.close();
  // `splice(0)` returns the errors and empties the array, so one test's errors do not fail the
  // next test as well.
  expect(failures.splice(0)).toEqual([]);
});

afterAll(async () => {
  await Promise.all(
    [browser, platform, providerServer, pageServer].map((running) => running?.close()),
  );
});

describe("against the local platform", () => {
  test("the catalog resolves, and a typed key becomes an integration account", async () => {
    const { providers, availability, listed } = await page.evaluate(async () => {
      // Read once before the account exists, so that the listing at the end would reveal an
      // outdated answer kept by the page.
      await providersPage.listIntegrationAccounts();
      await providersPage.createIntegrationAccount({
        provider: "local",
        authMethodId: "api-key",
        credentials: { apiKey: "typed-key" },
      });
      return {
        providers: await providersPage.listLlmProviders(),
        availability: await providersPage.signIn.availability({
          providerId: "local",
          methodId: "api-key",
        }),
        listed: await providersPage.listIntegrationAccounts(),
      };
    });
    expect(
      providers.map(({ family, availability }) => [family?.label, availability.execution.state]),
    ).toEqual([
      ["Local platform", "available"],
      ["OpenRouter", "available"],
    ]);
    expect(availability).toEqual({ available: true, selectedTransport: "credential-form" });
    expect(listed).toMatchObject({ accounts: [{ provider: "local", authMethodId: "api-key" }] });
  });

  test("a server-managed sign-in opens a page, asks for a choice and stores the account", async () => {
    const { result, openedUrls } = await page.evaluate(async () => {
      const request = { providerId: "local", methodId: "account" };
      const step = await providersPage.signIn.connect(request);
      // Only a step of kind "continuation" carries an id. With another kind, `complete` gets
      // undefined and the expectations below decide.
      const continuationId = step.kind === "continuation" ? step.continuation.id : undefined;
      const result = await providersPage.signIn.complete({
        ...request,
        continuationId,
        choiceId: "team",
      });
      return { result, openedUrls: providersPage.openedUrls };
    });
    expect(openedUrls).toEqual([expect.stringMatching(/^https:/)]);
    expect(result).toMatchObject({ kind: "server-stored", account: { provider: "local" } });
  });
});

describe("provider marks", () => {
  async function showMarks(...ids: string[]): Promise<void> {
    await page.evaluate(async (providerIds) => {
      await providersPage.listLlmProviders();
      providersPage.showMarks(providerIds);
    }, ids);
  }

  /** Resolves once the browser has decoded all three marks, which it refuses for malformed SVG. */
  async function expectArtwork(id: string): Promise<void> {
    // An attribute selector takes the id as it is, whereas `#id` would need some characters
    // escaped.
    const images = page.locator(`[id="${id}"] img`);
    await expect.poll(() => images.count()).toBe(3);
    await images.evaluateAll((all: HTMLImageElement[]) =>
      Promise.all(all.map((image) => image.decode())),
    );
  }

  test("verified artwork is shown, and one changed byte leaves the fallback", async () => {
    const tampered = PROVIDER_CATALOG.families[1]?.branding.colorPng.url ?? "";
    platform.interceptRequests(async (request, proceed) => {
      const response = await proceed();
      if (!request.url.endsWith(tampered)) return response;
      const bytes = Buffer.from(await response.arrayBuffer());
      // Flipping the lowest bit changes the byte whatever it was: 6 becomes 7, and 7 becomes 6.
      // The length stays the same, so only a check of the content can notice.
      bytes.writeUInt8(bytes.readUInt8(50) ^ 1, 50);
      return new Response(bytes, response);
    });
    // The wait starts before the marks are shown, or a fast request could finish unnoticed.
    const delivered = page.waitForEvent("requestfinished", (request) =>
      request.url().endsWith(tampered),
    );
    await showMarks("openrouter-api-key");
    await delivered;
    // These marks start later, so the tampered file has been checked by the time they show.
    await showMarks("local");
    await expectArtwork("local");
    // Only the colour PNG was altered, yet all three marks of the family have to fall back.
    expect(
      await page.locator("#openrouter-api-key").getByTestId("provider-mark-fallback").count(),
    ).toBe(3);
  });

  test("hostile artwork runs nothing and loads nothing", async () => {
    // Each way of loading gets its own path below this one, so a recorded request tells which
    // element caused it.
    const trap = `${platform.origin}/trap`;
    // Going through `top` would reach the page's title from inside a frame too. The single quotes
    // let the code fit into double-quoted attributes.
    const attack = `fetch('${trap}/script');top.document.title='attacked'`;
    const svg = svgFile(`<svg viewBox="0 0 24 24" onload="${attack}">
      <script>${attack}</script>
      <style>@import url(${trap}/style);</style>
      <image href="${trap}/image" width="24" height="24" onerror="${attack}"/>
      <use xlink:href="${trap}/use#shape"/>
      <foreignObject width="24" height="24"><iframe xmlns="http://www.w3.org/1999/xhtml" src="${trap}/frame"/></foreignObject>
      <a href="${trap}/link"><rect width="24" height="24" fill="currentColor" onclick="${attack}"/></a>
    </svg>`);
    const png = pngDisc("#000000");
    const family = snapshotFamily({
      localId: "hostile",
      label: "Hostile",
      accentColor: "#000000",
      svg,
      png,
    });
    // The provider list is replaced by one that holds only the hostile family. Its files are
    // served unaltered under their own hashes, so they pass the check that rejected the changed
    // byte, and the way they are displayed has to contain them.
    platform.interceptRequests(({ url }, proceed) => {
      if (url.endsWith("/v1/llm/providers"))
        return Response.json({ ...PROVIDER_CATALOG, families: [family] });
      const file = [svg, png].find(({ sha256 }) => url.endsWith(sha256));
      return file
        ? new Response(file.bytes, { headers: { "content-type": file.mediaType } })
        : proceed();
    });
    const trapped = () => platform.requests.filter(({ path }) => path.startsWith("/trap"));

    await showMarks(family.id);
    await expectArtwork(family.id);
    // The link and its rectangle fill the whole view box, so this click would hit both if the
    // drawing were interactive.
    await page.getByRole("img", { name: "Hostile mark" }).click();
    // One more round trip to the platform gives a late request from the artwork time to be
    // recorded before the count.
    await page.evaluate(() => providersPage.listIntegrationAccounts());
    expect(trapped()).toEqual([]);
    expect(await page.title()).not.toBe("attacked");

    // As markup of the page the same file does attack, so the checks above can fail.
    await page.evaluate(
      (markup) => document.body.insertAdjacentHTML("beforeend", markup),
      svg.bytes.toString(),
    );
    // Script elements inserted as markup do not run, so it is the event attributes that change the
    // title here.
    await expect.poll(() => page.title()).toBe("attacked");
    expect(trapped()).not.toEqual([]);
  });
});

describe("the popup sign-in", () => {
  const CANCELLED = { zoda: "cancelled", message: "OpenRouter sign-in was cancelled." };
  const outcome = () => page.evaluate(() => providersPage.popupOutcome);

  // Has to run before a sign-in starts, because listeners added earlier would not be counted.
  // Patching the shared prototype covers windows and broadcast channels alike, since both are
  // event targets.
  beforeEach(() =>
    page.evaluate(() => {
      const open = new Set<unknown>();
      globalThis.openListeners = open;
      const track = (
        method: "addEventListener" | "removeEventListener",
        note: (listener: unknown) => void,
      ) => {
        // The proxy takes note of "message" listeners and then makes the original call with the
        // same receiver and arguments, so the page behaves as before.
        EventTarget.prototype[method] = new Proxy(EventTarget.prototype[method], {
          apply(original, target, args) {
            if (args[0] === "message") note(args[1]);
            return Reflect.apply(original, target, args);
          },
        });
      };
      track("addEventListener", (listener) => open.add(listener));
      track("removeEventListener", (listener) => open.delete(listener));
    }),
  );

  // Runs before the file's own `afterEach` closes the context. However a sign-in ended, its popup
  // has to be gone and its listeners removed. The page count is polled because a popup may still
  // be closing.
  afterEach(async () => {
    await expect.poll(() => context.pages().length).toBe(1);
    expect(await page.evaluate(() => openListeners.size)).toBe(0);
  });

  async function openPopup() {
    // Both start together, since the popup can open before `evaluate` returns.
    const [popup] = await Promise.all([
      page.waitForEvent("popup"),
      page.evaluate(() => providersPage.startPopupSignIn()),
    ]);
    const callback = new URL(
      (await popup.getByRole("link", { name: "Authorize" }).getAttribute("href")) ?? "",
    );
    // A waiting sign-in holds two message listeners. `expectStillWaiting` looks for the same
    // number.
    expect(await page.evaluate(() => openListeners.size)).toBe(2);
    // The callback address supplies the values: `/x/N?code=C` gives the nonce N and the code C.
    const message = {
      type: "zanvo-code-openrouter-oauth",
      nonce: callback.pathname.split("/").at(-1),
      zoda: callback.searchParams.get("code"),
    };
    return { popup, callback, message };
  }

  /** The callback page closes itself, so nothing waits for the navigation. */
  async function navigate(popup: Page, url: string): Promise<void> {
    // The timer lets `evaluate` return before the navigation destroys the page it runs in. `void`
    // drops the timer's id, and the wait for the close is already in place by then.
    await Promise.all([
      popup.waitForEvent("close"),
      popup.evaluate((address) => void setTimeout(() => location.assign(address)), url),
    ]);
  }

  async function expectStillWaiting(): Promise<void> {
    // This round trip gives a wrongly accepted message time to take effect. Cancelling afterwards
    // proves that no other outcome came first, and it removes the listeners that `afterEach`
    // counts.
    await page.evaluate(() => providersPage.listLlmProviders());
    expect(await page.evaluate(() => openListeners.size)).toBe(2);
    await page.evaluate(() => providersPage.cancelPopupSignIn());
    expect(await outcome()).toEqual(CANCELLED);
  }

  test("exchanges the code and its verifier for a key", async () => {
    const { popup, callback } = await openPopup();
    await navigate(popup, callback.href);
    expect(await outcome()).toEqual({
      kind: "credentials",
      values: { apiKey: openRouter.issuedKeys.at(-1) },
    });
  });

  test("a code that was issued for another challenge gives no key", async () => {
    const { popup, callback } = await openPopup();
    const forged = new URL(popup.url());
    // An S256 challenge is 32 bytes in unpadded base64url, thus 43 characters. This one is well
    // formed but does not belong to the page's verifier.
    forged.searchParams.set("code_challenge", "A".repeat(43));
    const code = /code=(\w+)/.exec(await (await fetch(forged)).text())?.[1];
    // Only the query is replaced. The path keeps the right state, so the callback is accepted and
    // the exchange is what fails.
    await navigate(popup, new URL(`?code=${code}`, callback).href);
    expect(await outcome()).toEqual({
      zoda: "exchange-failed",
      message: "OpenRouter sign-in could not be completed.",
    });
  });

  test("a denial is reported as one", async () => {
    const { popup, callback } = await openPopup();
    await navigate(popup, new URL("?error=access_denied", callback).href);
    expect(await outcome()).toMatchObject({ zoda: "authorization-denied" });
  });

  test("a callback with another state is ignored", async () => {
    const { popup, callback } = await openPopup();
    // A relative address without a slash replaces the last path segment: `/x/N?code=C` becomes
    // `/x/AAA…?code=C`. The code stays valid and only the state is wrong.
    await navigate(popup, new URL(`${"A".repeat(43)}${callback.search}`, callback).href);
    await expectStillWaiting();
  });

  test("the right message from another origin or another window is ignored", async () => {
    const { popup, message } = await openPopup();
    // The handle keeps the array in the page, so later reads include origins that arrive after
    // this call.
    const received = await page.evaluateHandle(() => {
      const origins: string[] = [];
      // Assigning `onmessage` bypasses the patched `addEventListener`, so the count of two stays
      // as it is.
      window.onmessage = ({ origin }) => origins.push(origin);
      return origins;
    });
    // The popup is the right window, but it still shows the provider's origin. The next message
    // has the page's origin but comes from the page's own window.
    await popup.evaluate((data) => window.opener.postMessage(data, "*"), message);
    await page.evaluate((data) => window.postMessage(data, "*"), message);
    // Both messages must have arrived before the sign-in can be said to ignore them. Sorting makes
    // their order irrelevant.
    await expect
      .poll(async () => (await received.jsonValue()).sort())
      .toEqual([providerServer.origin, pageServer.origin].sort());
    await expectStillWaiting();
  });

  // Such a popup reads as closed while the user is still signing in, so `closed` cannot end a run.
  test("a provider whose opener policy isolates the popup still gives a key", async () => {
    // Set on the context, because the popup's page does not exist yet.
    await context.route(`${providerServer.origin}/auth?*`, async (route) => {
      const headers = { "content-type": "text/html", "cross-origin-opener-policy": "same-origin" };
      await route.fulfill({ response: await route.fetch(), headers });
    });
    const { popup, callback } = await openPopup();
    // Confirms that the isolation took effect. The result now has to reach the page by another way
    // than `window.opener`.
    expect(await popup.evaluate(() => window.opener)).toBeNull();
    // `navigate` would wait for the popup to close itself. Here the test closes it at the end, so
    // that `afterEach` finds one page.
    await popup.evaluate((url) => void setTimeout(() => location.assign(url)), callback.href);
    expect(await outcome()).toMatchObject({ kind: "credentials" });
    await popup.close();
  });

  test("after the popup is closed, the sign-in ends at its time limit", async () => {
    // Installed before the sign-in starts, so that its time limit runs on the clock that the test
    // moves.
    await page.clock.install();
    const { popup } = await openPopup();
    await popup.close();
    // Five minutes pass at once. The outcome has to be the timeout, as closing the popup alone
    // does not end the run.
    await page.clock.fastForward(300_000);
    expect(await outcome()).toEqual({
      zoda: "timeout",
      message: "OpenRouter sign-in timed out. Try again.",
    });
  });
});
