/** The built client's own account runtime, for the operations that no screen calls yet. */
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import type { ProviderAuthorizationHost } from "@zanvo/zoda/providers/signIn";
import type { Browser, Page } from "playwright-core";
import * as v from "valibot";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createOpenRouterStandIn } from "../../dev/platform/providers/openRouter";
import { launchChromium } from "./chromium";
import { chooseFromMenu, createAccount } from "./gate/gateScreens";
import { openBrowser, PATIENT } from "./webClient";
import { startWebSite, type WebSite } from "./webSite";

/**
 * These are `var` because a global `let` or `const` would not be typed as a property of
 * `globalThis`, which the setup assigns to.
 */
declare global {
  /** The host of the open account and its sign-in service, inside the page. */
  var openHost: StandaloneZanvoZodaHost;
  var openSignIn: ProviderAuthorizationHost;
}

const openRouter = createOpenRouterStandIn();
let browser: Browser;
let site: WebSite;
let page: Page;
let failures: string[];
/** Everything that the page has received over its WebSockets. */
let socketText: string;

beforeAll(async () => {
  [browser, site] = await Promise.all([launchChromium(), startWebSite()]);
  site.services.unshift(openRouter);
});

// Each test gets a fresh page and account. The socket listener is attached before the account is
// created, because frames received earlier would be missing from `socketText`.
beforeEach(async () => {
  ({ page, failures } = await openBrowser(browser, site.pageUrl));
  socketText = "";
  page.on("websocket", (socket) =>
    socket.on("framereceived", ({ payload }) => {
      socketText += payload;
    }),
  );
  await createAccount(page);
  await page.evaluate(() => {
    const { host } = Reflect.get(globalThis, "__zanvoZodaDefaultHostState__");
    globalThis.openHost = host;
    globalThis.openSignIn = host.ui.providerAuthorization;
  });
});

// The context closes first, popups included, so errors raised up to that moment still count.
afterEach(async () => {
  await page.context().close();
  expect(failures).toEqual([]);
});

// The optional calls matter when the setup failed and left a variable unset.
afterAll(() => Promise.all([browser?.close(), site?.close()]));

async function startSession(): Promise<string> {
  const started = await page.evaluate(async () => {
    const [workspace] = await openHost.workspaces.listWorkspaces();
    return openHost.api.fetchJson("/v1/agent-sessions", {
      method: "POST",
      body: JSON.stringify({
        execution_environment_id: workspace?.executionEnvironmentId,
        workspace_id: workspace?.id,
      }),
    });
  });
  // The reply is untyped, so the schema makes a missing id fail here and not in a later call.
  const sessionId = v.parse(v.object({ session_id: v.string() }), started).session_id;
  // The session was created by a direct request, so the host is asked to load it before a test
  // uses it.
  await page.evaluate((id) => openHost.sessions.refreshSession(id), sessionId);
  return sessionId;
}

/** The outcome is the sign-in's result, or the message of its error. */
async function startPopupSignIn() {
  // Waiting begins before the sign-in does, or a popup that opens at once could be missed.
  const opened = page.waitForEvent("popup");
  // Not awaited, since the sign-in cannot end before the popup has been used. Catching the error
  // inside the page turns a cancelled sign-in into a plain string.
  const outcome = page.evaluate(() =>
    openSignIn
      .connect({ providerId: "openrouter-api-key", methodId: "openrouter-account" })
      .catch((error: Error) => error.message),
  );
  const popup = await opened;
  const authorize = popup.getByRole("link", { name: "Authorize" });
  // `outcome` is returned inside an object on purpose: an async function that returned the bare
  // promise would wait for it, and the caller could never act on the popup.
  return { popup, outcome, callbackUrl: await authorize.getAttribute("href") };
}

test("a session reads a file, shows Git status and runs a terminal", async () => {
  const sessionId = await startSession();
  // The write passes the hash from the read just before it. Git status is read last, so it has to
  // show the file as modified but not staged.
  const { file, status } = await page.evaluate(async (id) => {
    const { sessions } = openHost;
    const file = await sessions.readFile(id, "README.md");
    await sessions.writeFile(id, "README.md", "Changed\n", {
      encoding: "utf8",
      expectedHash: file.hash,
    });
    return { file, status: await sessions.getGitStatusFiles(id) };
  }, sessionId);
  expect(Buffer.from(file.content, file.encoding).toString()).toContain("# Sample project");
  expect(status).toMatchObject({
    branch: "main",
    unstagedFiles: [{ fullPath: "README.md", status: "modified" }],
  });

  // Terminal output arrives over the WebSocket, so the test first waits until something has come
  // through it.
  await vi.waitUntil(() => socketText !== "", PATIENT);
  // The handle keeps the terminal object in the page, where the later steps read its id.
  const terminal = await page.evaluateHandle((id) => openHost.sessions.openTerminal(id), sessionId);
  await terminal.evaluate(
    ({ terminalId }, id) => openHost.sessions.writeTerminal(id, terminalId, "typed in Chromium"),
    sessionId,
  );
  await expect.poll(() => socketText, PATIENT).toContain("typed in Chromium");
  await terminal.evaluate(
    ({ terminalId }, id) => openHost.sessions.closeTerminal(id, terminalId),
    sessionId,
  );
  await expect.poll(() => socketText, PATIENT).toContain('"event":"exit"');
});

test("a server-managed sign-in opens the provider's page and stores the account", async () => {
  // The route belongs to the context, so it also answers the page that the sign-in opens, without
  // any network access.
  await page.context().route("https://provider.zanvo.example/**", (route) => route.fulfill());
  const providerPage = page.context().waitForEvent("page");
  const result = await page.evaluate(async () => {
    const request = { providerId: "local", methodId: "account" };
    const step = await openSignIn.connect(request);
    const continuationId = step.kind === "continuation" ? step.continuation.id : undefined;
    return openSignIn.complete({ ...request, continuationId, choiceId: "team" });
  });
  expect(result).toMatchObject({ kind: "server-stored", account: { provider: "local" } });
  // A null opener means that the provider's page has no reference back to the client's window.
  expect(await (await providerPage).evaluate(() => window.opener === null)).toBe(true);
});

test("the popup sign-in returns through the client's own callback page with a key", async () => {
  const { popup, outcome, callbackUrl } = await startPopupSignIn();
  // The callback page closes itself, so nothing waits for the navigation.
  await popup.evaluate((url) => void setTimeout(() => location.assign(url ?? "")), callbackUrl);
  // The key must be the newest one, as earlier tests may have added to the shared list.
  expect(await outcome).toEqual({
    kind: "credentials",
    values: { apiKey: openRouter.issuedKeys.at(-1) },
  });
  await expect.poll(() => popup.isClosed(), PATIENT).toBe(true);
});

test("closing the account cancels its popup sign-in", async () => {
  const { popup, outcome } = await startPopupSignIn();
  await chooseFromMenu(page, "Close this account");
  await expect.poll(() => popup.isClosed(), PATIENT).toBe(true);
  // The client's page stays open, so the pending call can still deliver the message of its error.
  expect(await outcome).toBe("OpenRouter sign-in was cancelled.");
});
