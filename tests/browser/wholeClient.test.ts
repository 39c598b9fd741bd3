/** The browser client as a newcomer meets it: from a new account to an approved tool call. */
import { deferred } from "@zanvo/zoda/testing/deferred";
import { THEME_PREF_KEY } from "@zanvo/zoda/ui/theme/zodaTheme";
import type { Browser, Locator, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import type { Service } from "../../dev/platform/serve";
import { seriousViolations, tabTo } from "./accessibility";
import { launchChromium } from "./chromium";
import { chooseFromMenu, createAccount } from "./gate/gateScreens";
import { button, openBrowser, pressAllowOnSight, readyButton } from "./webClient";
import { startWebSite, type WebSite } from "./webSite";

const WIDE = { width: 1440, height: 900 };
/**
 * Narrow enough that one pane replaces another and the navigation is hidden.
 */
const NARROW = { width: 390, height: 844 };

let browser: Browser;
let site: WebSite;
/**
 * Set by `openClient` or directly by a test. Each test must do one of the two, because `afterEach`
 * uses `page` and `failures`.
 */
let page: Page;
let failures: string[];

/** These decide about each sent message and each new session before the server gets it: null lets it pass. */
let onSend: (() => Promise<Response | null>) | null = null;
let onStart: (() => Promise<Response | null>) | null = null;
/**
 * With no hook set, the answer is null and the request goes on. A hook can hold a request by
 * returning a promise that is still pending, then let it pass with null or answer in the server's
 * place.
 */
const faults: Service = {
  fetch({ method, url }) {
    if (method !== "POST") return null;
    if (url.endsWith("/messages")) return onSend?.() ?? null;
    return url.endsWith("/agent-sessions") ? (onStart?.() ?? null) : null;
  },
};

beforeAll(async () => {
  [browser, site] = await Promise.all([launchChromium(), startWebSite()]);
  // In front of the other services, so the hooks see a request before the platform acts on it.
  site.services.unshift(faults);
});

afterEach(async () => {
  onSend = null;
  onStart = null;
  // Takes the failures out before the context closes, so errors caused by closing do not count.
  // The check comes last, so a failing test still closes its context.
  const seen = failures.splice(0);
  await page.context().close();
  expect(seen).toEqual([]);
});

afterAll(async () => {
  await browser?.close();
  await site?.close();
});

const transcript = () => page.getByRole("region", { name: "Transcript" });
const composer = () => page.getByRole("textbox", { name: "Message" });
/**
 * Takes the first match, because the same text may stand in several places and Playwright refuses
 * to wait for an ambiguous locator.
 */
const shows = (text: string | RegExp, within: Locator = transcript()) =>
  within.getByText(text).first().waitFor();

async function openClient(viewport = WIDE): Promise<void> {
  ({ page, failures } = await openBrowser(browser, site.pageUrl, { viewport }));
}

async function startSession(): Promise<void> {
  // Compares with the earlier address, since the page may already show another session. The empty
  // transcript then proves that the new one is on screen.
  const before = page.url();
  await button(page, "New session in Sample project").click();
  await page.waitForURL((url) => url.href !== before);
  await shows("No messages yet", page.getByRole("main"));
}

async function send(text: string): Promise<void> {
  await composer().fill(text);
  await button(page, "Send message").click();
}

test("a newcomer starts a session, allows a command, and reads the answer and the diff", async () => {
  await openClient();
  await createAccount(page);
  await shows("Local machine", page.getByRole("navigation"));
  await startSession();
  await composer().fill("Change the greeting");
  // Installed before the message is sent, so it presses Allow the moment the button appears. Such
  // an early press must have no effect: otherwise no button would be left for the deliberate press
  // below.
  await page.evaluate(pressAllowOnSight);
  // A newcomer double-clicks, and types on.
  await button(page, "Send message").dblclick();
  // Typed without a click on the field: the focus must be there after sending, and again after
  // Allow, so that the two parts make "Thanks".
  await page.keyboard.type("Tha");
  await shows("git status");
  await readyButton(page, "Allow").click();
  await page.keyboard.type("nks");
  expect(await composer().inputValue()).toBe("Thanks");

  await transcript().getByRole("heading", { name: "Done" }).waitFor();
  await shows("I am a scripted agent.");
  await shows("Allowed once");
  await transcript()
    .getByRole("button", { name: /greeting\.ts/ })
    .first()
    .click();
  await shows('export const greeting = "Hello";');
});

test("whoever types gets two lines sent, the answer in sight, and an opened session to type in", async () => {
  await openClient({ width: 1000, height: 500 });
  await createAccount(page);
  for (const name of ["first", "second"]) {
    await startSession();
    // The later messages find the transcript scrolled.
    for (let count = 1; count <= 3; count += 1) {
      // Nothing focuses the field here. The keys arrive only if the new session has put the focus
      // there, and later if sending has kept it.
      await page.keyboard.type(`echo ${name}`);
      await page.keyboard.press("Shift+Enter");
      await page.keyboard.type(`answer ${count}`);
      await page.keyboard.press("Enter");
      // The exact text leaves out the sent message, which starts with "echo", and finds the
      // agent's answer of two lines.
      const answer = transcript().getByText(`${name}\nanswer ${count}`, { exact: true }).last();
      await expect.poll(() => isInSight(answer), { timeout: 20_000 }).toBe(true);
      // Waits for the turn to end, so that the next Enter sends a message instead of meeting a
      // running turn.
      await button(page, "Stop generating").waitFor({ state: "hidden" });
    }
  }
  const original = page.url();
  await page.getByRole("navigation").getByRole("button", { name: /first/ }).click();
  await page.waitForURL((url) => url.href !== original);
  // Opening an existing session must focus its field too, and choosing a mode must give the focus
  // back, so that " it" lands behind "Plan".
  await page.keyboard.type("Plan");
  await button(page, /^Permission mode: Ask/).click();
  await page.getByRole("radio", { name: "Plan" }).click();
  await page.keyboard.type(" it");
  expect(await composer().inputValue()).toBe("Plan it");
});

test("a session that starts slowly has all that was typed since the press on New", async () => {
  await openClient();
  await createAccount(page);
  let started = deferred<null>();
  // Reads `started` at each request, so the new promise assigned further down holds back the
  // second session in the same way.
  onStart = () => started.promise;
  await button(page, "New session in Sample project").click();
  // The session does not exist yet. These keys must be kept and stand in front of what is typed
  // after it has opened.
  await page.keyboard.type("echo first half");
  started.resolve(null);
  await page.waitForURL(/\/sessions\//);
  await page.keyboard.type(", second half");
  await page.keyboard.press("Enter");
  // Anchored at the start, so the sent message with its "echo" does not match and the agent's
  // answer has to arrive.
  await shows(/^first half, second half$/);

  started = deferred();
  await button(page, "New session in Sample project").click();
  await page.keyboard.type("echo sent early");
  // Even Enter comes before the session exists, so the message has to wait and be sent once the
  // session has started.
  await page.keyboard.press("Enter");
  started.resolve(null);
  await shows(/^sent early$/);
});

/**
 * Checks the vertical extent alone, and the whole target must fit. In a frame from 100 to 400, a
 * target at 350 with height 60 ends at 410 and is not in sight. An element without a box counts as
 * out of sight.
 */
async function isInSight(target: Locator): Promise<boolean> {
  const [place, frame] = [await target.boundingBox(), await transcript().boundingBox()];
  if (!place || !frame) return false;
  return place.y >= frame.y && place.y + place.height <= frame.y + frame.height;
}

test("a turn can be stopped, a queued message sent, and the conversation forked", async () => {
  await openClient();
  await createAccount(page);
  await startSession();
  // The scripted agent works on this message until it is stopped, which leaves time to queue
  // another.
  await send("wait");
  await button(page, "Stop generating").waitFor();
  await composer().fill("echo from the queue");
  await button(page, "Queue instead").click();
  const queue = page.getByRole("list", { name: "Queued messages" });
  await shows("echo from the queue", queue);
  await readyButton(page, "Stop generating").click();
  await button(page, "Stop generating").waitFor({ state: "hidden" });
  // Stopping the turn leaves the queued message in its list, from where it is sent by hand.
  await readyButton(queue, /^Send/).click();
  await shows(/^from the queue$/);
  await button(page, "Stop generating").waitFor({ state: "hidden" });

  const original = page.url();
  await button(page, "Fork from here").last().click();
  await page.waitForURL((url) => url.href !== original);
  // The fork must bring the earlier conversation along.
  await shows(/^from the queue$/);
  await send("echo only in the fork");
  await shows(/^only in the fork$/);
  await page.goBack();
  await page.waitForURL(original);
  // Waits for the fork's message to go, because the address can change before the transcript does.
  // The original must not have received it.
  await transcript().getByText("only in the fork").first().waitFor({ state: "hidden" });
  await shows(/^from the queue$/);
});

test("a session that is not on screen asks for approval by a toast, which answering takes away", async () => {
  await openClient();
  await createAccount(page);
  await startSession();
  // Holds the first session's message until a second session is open, so the approval is asked for
  // while its session is off screen.
  const elsewhere = deferred<null>();
  onSend = () => elsewhere.promise;
  await send("Change the greeting");
  await startSession();
  elsewhere.resolve(null);

  const toast = page.getByRole("status").filter({ hasText: "Approval needed" });
  await shows("Change the greeting · Run git status", toast);
  await shows("Needs you", page.getByRole("navigation"));
  await button(page, "Activity, 1 unread").waitFor();
  await page.getByRole("button", { name: /Change the greeting.*Needs you/ }).click();
  await readyButton(page, "Allow").click();
  await toast.waitFor({ state: "hidden" });
  // Names match exactly, so a bare "Activity" means that the unread count has gone.
  await button(page, "Activity").waitFor();
});

test("the place and an unsent draft survive a reload, the back button and a failed send", async () => {
  await openClient(NARROW);
  await createAccount(page);
  await shows("No sessions yet.", page.getByRole("main"));
  await startSession();
  await composer().fill("echo un");
  await page.reload();
  await expect.poll(() => composer().inputValue(), { timeout: 30_000 }).toBe("echo un");
  // Typed without a click: after the reload the field must have the focus, with the caret behind
  // "echo un", to give "echo unsent".
  await page.keyboard.type("sent");
  await page.goBack();
  await button(page, "Account menu").waitFor();
  await page.goForward();

  // Refuses the message before the platform gets it. The draft must stay in the field, so that the
  // second press can send it.
  onSend = async () => Response.json({ error: "refused", message: "Not today." }, { status: 400 });
  await button(page, "Send message").click();
  await page.getByRole("alert").waitFor();
  expect(await composer().inputValue()).toBe("echo unsent");
  onSend = null;
  await button(page, "Send message").click();
  await shows(/^unsent$/);

  await page.goto(`${site.pageUrl}/sessions/sess_unknown`);
  await page.getByText("This session is not available").waitFor();
});

test("a session that could not be read says so, and opens at the next try", async () => {
  await openClient(NARROW);
  await createAccount(page);
  await startSession();
  await send("echo still here");
  await shows(/^still here$/);
  // Matches the list and addresses below it, but not "/v1/agent-sessions". The reload then finds
  // the server yet cannot read the session.
  await page.route(/\/v1\/sessions\b/, (route) => route.abort());
  await page.reload();
  await page.getByText("This session could not be loaded").waitFor();
  // The error screen must not show the raw session id in place of a title.
  expect(await page.getByText(/^sess_/).count()).toBe(0);
  await page.unrouteAll();
  // The host also retries by itself when its connection comes up, which removes the button.
  await expect
    .poll(
      async () => {
        // Presses the button if it is there and does nothing otherwise. A normal click would wait
        // for a button that the host's own retry may have removed.
        await button(page, "Try again").evaluateAll((buttons: HTMLElement[]) =>
          buttons[0]?.click(),
        );
        return transcript()
          .getByText(/^still here$/)
          .count();
      },
      { timeout: 30_000 },
    )
    .toBe(1);
});

test("another account opens at its own list, not at the first account's session", async () => {
  await openClient();
  await createAccount(page);
  await startSession();
  await chooseFromMenu(page, "Add Zanvo account");
  await createAccount(page, "Grace");
  // The address of the first account's session must not carry over to the second account.
  await page.getByText("No session is open").waitFor();
});

test("on a narrow window the keyboard focus moves to the pane that replaces another", async () => {
  await openClient(NARROW);
  await createAccount(page);
  await startSession();
  for (const [name, pane] of [
    ["Back to sessions", "Sessions"],
    ["Activity", "Activity"],
    ["Close activity", "Sessions"],
  ] as const) {
    await button(page, name).press("Enter");
    // The pane itself must hold the focus, not something inside it: both locators have to match
    // the same element.
    await page.getByRole("main", { name: pane }).and(page.locator(":focus")).waitFor();
  }
});

test("a lost hub connection is announced until it is back", async () => {
  await openClient();
  await createAccount(page);
  // Without an established connection, `drop` would have nothing to cut and no notice would
  // appear.
  await expect.poll(() => site.hub.connectionCount(), { timeout: 30_000 }).toBe(1);
  await startSession();
  // Without a token the client cannot reconnect, so the notice stays until the route is removed
  // instead of flashing by.
  await page.route("**/v1/realtime/token", (route) => route.abort());
  site.hub.drop();
  await page.getByText("Reconnecting…").waitFor();
  await page.unrouteAll();
  await page.getByText("Reconnecting…").waitFor({ state: "hidden" });
});

test("the agent's text loads nothing and leads only to web addresses", async () => {
  await openClient();
  await createAccount(page);
  await startSession();
  const requests: string[] = [];
  // Listens before the message is sent, so no request made during rendering is missed.
  page.on("request", (request) => requests.push(request.url()));
  await send(
    'echo [run](javascript:alert(1)) ![pixel](http://127.0.0.1:9/leak.png) <img src="/leak"> [docs](https://docs.example/) end',
  );
  await transcript().getByRole("link", { name: "docs" }).last().waitFor();
  // The answer must be complete before the links and requests are judged, as later text could
  // still add some.
  await button(page, "Stop generating").waitFor({ state: "hidden" });
  // The script address gives no link, and the image becomes a plain link with its description. A
  // set, since a link may appear more than once.
  expect(new Set(await transcript().getByRole("link").allTextContents())).toEqual(
    new Set(["pixel", "docs"]),
  );
  expect(requests.filter((url) => url.includes("leak"))).toEqual([]);
});

test("another page cannot frame the client, even if its server sends no headers", async () => {
  await openClient();
  const stranger = "http://stranger.example/";
  const body = `<iframe src="${site.pageUrl}"></iframe>`;
  await page.route(stranger, (route) => route.fulfill({ contentType: "text/html", body }));
  await page.goto(stranger);
  // The last frame is the embedded one. Its address is Chromium's error page, so the browser
  // itself refused to show the client there.
  expect(page.frames().at(-1)?.url()).toBe("chrome-error://chromewebdata/");

  await page.route(`${site.pageUrl}/`, async (route) => {
    const response = await route.fetch();
    // Drops the header that forbids framing. The client now loads in the frame, and its own check
    // has to stop it.
    const { "content-security-policy": _, ...headers } = response.headers();
    await route.fulfill({ response, headers });
  });
  await page.goto(stranger);
  await page.frameLocator("iframe").getByText("does not run inside another page").waitFor();
});

test("a page whose script does not arrive says so after a while", async () => {
  // Starts on an empty page, so the route is in place before the client is first loaded.
  ({ page, failures } = await openBrowser(browser, "about:blank"));
  await page.route("**/assets/*.js", (route) => route.abort());
  await page.goto(site.pageUrl);
  const notice = page.getByText("Zanvo has not loaded yet.");
  expect(await notice.isVisible()).toBe(false);
  // The notice appears through an animation, so jumping to the end replaces the wait. The check
  // before it proves that the notice does not show at once.
  await page.evaluate(() => {
    for (const animation of document.getAnimations()) animation.finish();
  });
  expect(await notice.isVisible()).toBe(true);
  expect(await seriousViolations(page)).toEqual([]);

  await page.unrouteAll();
  await page.reload();
  await button(page, "Get started").waitFor();
  expect(await notice.count()).toBe(0);
});

test("the whole way works by keyboard alone, and every stop shows its focus", async () => {
  await openClient();
  await press(button(page, "Get started"));
  await press(button(page, "Create account"));
  // The recovery confirmation is toggled with Space, whereas the buttons take Enter.
  await press(page.getByTestId("authv3-recovery-confirm"), "Space");
  await press(button(page, "Continue"));
  await press(button(page, "New session in Sample project"));

  await typeAndPress("Change the greeting", "Send message");
  await press(button(page, "Allow"));
  await shows("I am a scripted agent.");
  await press(
    transcript()
      .getByRole("button", { name: /greeting\.ts/ })
      .first(),
  );
  await shows('export const greeting = "Hello";');

  await typeAndPress("wait", "Send message");
  await shows("Working until you stop me.");
  await typeAndPress("ask me", "Queue instead");
  await press(button(page, "Stop generating"));
  await shows("Turn stopped before finishing.");
  await press(button(page, "Send now: ask me"));
  // The pressed button goes away with the queued message, so the focus must move to the field
  // instead of getting lost.
  await composer().and(page.locator(":focus")).waitFor();
  await press(button(page, /^Activity, /));
  await press(button(page, /Yes, approve/));
  await page.getByText("Chose approve").waitFor();
  await press(button(page, "Close activity"));

  const original = page.url();
  await press(button(page, "Fork from here").last());
  await page.waitForURL((url) => url.href !== original);
  // Holds the fork's message until the original session is open, so the approval is announced by a
  // toast that the keyboard must reach.
  const elsewhere = deferred<null>();
  onSend = () => elsewhere.promise;
  await typeAndPress("Once more", "Send message");
  const sessions = page.getByRole("navigation").getByRole("button", { name: /greeting/ });
  await tabTo(sessions.first());
  // Moves within the session list by arrow key, from the first match towards the last, which is
  // the original session.
  await page.keyboard.press("ArrowDown");
  await press(sessions.last());
  await page.waitForURL(original);
  elsewhere.resolve(null);
  const toast = page.getByRole("status").filter({ hasText: "Run git status" });
  await press(toast.getByRole("button", { name: "Open" }));
  await shows("Once more");
  await button(page, "Allow").waitFor();
}, 180_000);

/**
 * Moves to the target with the keyboard, then presses. The key goes to whatever has the focus, so
 * a target that lost it meanwhile would not be pressed.
 */
async function press(target: Locator, key = "Enter"): Promise<void> {
  await tabTo(target);
  // A button that acts on the agent takes no press at first.
  await target.and(page.locator(':not([aria-disabled="true"])')).waitFor();
  await page.keyboard.press(key);
}

async function typeAndPress(text: string, buttonName: string): Promise<void> {
  // The field may still hold the previous message for a moment, and text typed then would be added
  // to it.
  await expect.poll(() => composer().inputValue(), { timeout: 30_000 }).toBe("");
  await tabTo(composer());
  await page.keyboard.type(text);
  await press(button(page, buttonName));
}

test.each(["dark", "light"])("no %s screen has a serious accessibility fault", async (theme) => {
  // Stored before the first load, so the client starts in this theme and the welcome screens are
  // checked in it too.
  const localStorage = [{ name: THEME_PREF_KEY, value: theme }];
  ({ page, failures } = await openBrowser(browser, site.pageUrl, {
    storageState: { cookies: [], origins: [{ origin: site.pageUrl, localStorage }] },
  }));
  await page.locator(`html.${theme}`).waitFor();
  await expectAccessible(button(page, "Get started"));
  await button(page, "Get started").click();
  await expectAccessible(button(page, "Create account"));
  await button(page, "Create account").click();
  await page.getByTestId("authv3-recovery-confirm").click();
  await expectAccessible(button(page, "Continue"));
  await button(page, "Continue").click();

  await startSession();
  // One session waits for approval off screen while the other asks a question, so the later
  // screens have toasts, badges and activity entries to check.
  const elsewhere = deferred<null>();
  onSend = () => elsewhere.promise;
  await send("Change the greeting");
  await startSession();
  elsewhere.resolve(null);
  await send("ask me");
  await shows("I raised a question for you.");
  const toast = page.getByRole("status").filter({ hasText: "Run git status" });
  await expectAccessible(page.getByRole("status").last());
  await toast.getByRole("button", { name: "Open" }).click();
  await expectAccessible(button(page, "Allow"));
  await page.goto(site.pageUrl);
  await expectAccessible(page.getByText("Needs you"));
  await button(page, /^Activity, /).click();
  await page.getByText("First release").waitFor();
  await page.getByText("Clear all").waitFor();
  await expectAccessible(button(page, /Yes, approve/));
});

/** Checks the screen that shows `landmark`, in a narrow and in a wide window. */
async function expectAccessible(landmark: Locator): Promise<void> {
  for (const viewport of [NARROW, WIDE]) {
    await page.setViewportSize(viewport);
    // A resize takes effect a little later. Once the navigation is hidden, the narrow layout is in
    // place and not the wide one still on screen. The wide window comes last and stays for the
    // steps that follow.
    if (viewport === NARROW) await page.getByRole("navigation").waitFor({ state: "hidden" });
    await landmark.waitFor();
    // The message names the landmark and the width, such as 390, since the theme alone would not
    // tell which screen failed.
    expect(await seriousViolations(page), `${landmark} at ${viewport.width}`).toEqual([]);
  }
}

test("the accessibility checks report a wrong label, faint text and a hidden focus", async () => {
  ({ page, failures } = await openBrowser(browser, "about:blank"));
  // Each fault is deliberate: the label "Remove" lacks the visible "Clear all", the button hides
  // its outline, and the text has a contrast of about 3 to 1, below the 4.5 that WCAG asks of
  // normal text.
  await page.setContent(`<html lang="en"><title>Faults</title><body style="background: #171718">
    <button aria-label="Remove" style="outline: none">Clear all</button>
    <p style="color: #646467">Too faint to read</p>`);
  // Compares the full list, so the checks must find these two faults and report nothing else.
  expect(await seriousViolations(page)).toEqual([
    expect.stringMatching(/^color-contrast/),
    expect.stringMatching(/^label-content-name-mismatch/),
  ]);
  await expect(tabTo(button(page, "Remove"))).rejects.toThrow("The focus is not visible");
});
