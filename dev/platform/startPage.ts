/*
 * Starts the local platform together with a web page for trying it by hand. The page shows the
 * phone client in a frame, and its controls post to `/surroundings/do/<action>`, where a table of
 * actions turns them into calls on the platform. The current pairing offer and the slowness switch
 * live in memory on the server, and the page asks for the state of the pairing every second. The
 * browser client enters through a route of its own, which clears storage left over from an earlier
 * run.
 */
import type { PairingOffer } from "./devicePairings";
import { type LocalPlatform, startLocalPlatform } from "./main";
import { FEED_OBJECTS } from "./publishedFeed";
import type { Service } from "./serve";

/**
 * Counts for each part, so a download of ten parts fetched one after another takes at least 30
 * seconds.
 */
const SLOW_PART_MS = 3000;

export interface StartPageOptions {
  /** Where the client itself is served. */
  readonly clientAddress: string;
  /** Where the browser client is served. */
  readonly browserAddress: string;
  /** Where the page of all controls is served. */
  readonly controlsAddress: string;
  /** What the phone downloads from the computer after pairing. */
  readonly mobileUiScript: Uint8Array;
}

export async function startPlatformWithPage(
  port: number,
  options: StartPageOptions,
): Promise<LocalPlatform> {
  // One object shared by the page, which sets it, and the service on the computer, which reads it
  // at each request. A plain boolean would be copied and the switch would do nothing.
  const pace = { isSlow: false };
  return startLocalPlatform({
    port,
    mobileUiScript: options.mobileUiScript,
    pages: (platform) => [createStartPage(platform, pace, options)],
    computerServices: [createSlowness(pace)],
  });
}

interface Pace {
  isSlow: boolean;
}

/** Slows the mobile UI download, so that there is time to press something during it. */
function createSlowness(pace: Pace): Service {
  return {
    async fetch({ url }) {
      // Only requests with an `offset` are parts of the download, so other requests to the
      // computer keep their speed. The result is null in every case: the service delays a request
      // but never answers it.
      const isPart = new URL(url).searchParams.has("offset");
      if (pace.isSlow && isPart) await new Promise((resolve) => setTimeout(resolve, SLOW_PART_MS));
      return null;
    },
  };
}

/**
 * A page that shows the phone next to controls for the computer's side and for injecting failures.
 */
function createStartPage(platform: LocalPlatform, pace: Pace, options: StartPageOptions): Service {
  // Made once per start, so it tells this run from earlier ones in `enterBrowserClient`.
  const runId = crypto.randomUUID();
  // There is one offer at a time, for a phone or for a browser. The actions below replace or clear
  // it, and the pairing route reports it.
  let offer: PairingOffer | null = null;

  // The keys are the action names in the URL and have to match the `data-do` and `data-set`
  // attributes in the page. Values arrive as text, so a checkbox counts as on only if it sends
  // exactly "true".
  const actions: Record<string, (value: string) => unknown> = {
    async offer() {
      // The earlier offer is withdrawn before a new one is made. A failure to cancel is ignored,
      // so an offer that is already over does not block the next.
      await offer?.cancel().catch(() => undefined);
      offer = await platform.offerPairing();
    },
    async offerToBrowser() {
      await offer?.cancel().catch(() => undefined);
      offer = await platform.offerBrowserPairing();
    },
    sharedVaultIsOffered: (value) => {
      platform.deviceVault.offered = value === "true";
    },
    async approve() {
      await offer?.approve();
      // Reached only if the approval succeeded; otherwise the offer stays and can be approved
      // again. Once it is null, the pairing route reports no code and the page hides both boxes.
      offer = null;
    },
    cut: () => platform.computer.cut(),
    computerIsOn: (value) => platform.computer.setOn(value === "true"),
    computerIsSlow: (value) => {
      pace.isSlow = value === "true";
    },
    computerServesMobileUi: (value) => platform.setComputerServesMobileUi(value === "true"),
    computerMobileUiIsSpoiled: (value) => platform.computerMobileUi.spoil(value === "true"),
    feedObjectIsSpoiled: (value) =>
      platform.feed.spoil(FEED_OBJECTS.find((object) => object === value) ?? null),
    phoneServerRuns: (value) => platform.setPhoneServerRuns(value === "true"),
  };

  return {
    async fetch(request) {
      const { pathname, searchParams } = new URL(request.url);
      if (request.method === "GET" && pathname === "/") {
        // The page's script reads the key back from this address and compares it with the one it
        // stored, which is how it notices a new run.
        const client = `${options.clientAddress}/?publisherKey=${platform.publisherKey}`;
        return new Response(page(client, options), {
          headers: { "content-type": "text/html; charset=utf-8" },
        });
      }
      if (pathname === "/surroundings/browser") return enterBrowserClient(request, runId);
      if (pathname === "/surroundings/pairing") {
        // There is no code until a device has claimed the offer, and a failed request for it
        // counts as none. Without an offer the fields are undefined and `Response.json` leaves
        // them out, so the page receives an empty object.
        const verificationCode = await offer?.verificationCode().catch(() => null);
        return Response.json({ code: offer?.code, link: offer?.link, verificationCode });
      }
      // For `/surroundings/do/cut` this finds the action `cut`. A path of another form finds none,
      // and the request is left unanswered with null.
      const action = actions[/^\/surroundings\/do\/(\w+)$/.exec(pathname)?.[1] ?? ""];
      if (request.method !== "POST" || !action) return null;
      // Awaited, so the 204 means that the action is done. The page asks for the pairing right
      // after it and already finds the new offer.
      await action(searchParams.get("value") ?? "");
      return new Response(null, { status: 204 });
    },
  };
}

/**
 * The browser client's server forwards this request, so the response speaks for the client's origin.
 * Profiles of an earlier run belong to accounts that no longer exist and could never be unlocked.
 */
function enterBrowserClient(request: Request, runId: string): Response {
  const cookie = `zanvo-local-run=${runId}`;
  const headers = new Headers({ location: "/", "set-cookie": `${cookie}; Max-Age=31536000` });
  // The first visit of a run brings no cookie with its id, so the browser is told to clear the
  // origin's storage. Later visits bring it and keep their profiles. The "storage" directive
  // spares cookies, so the one set in the same response survives.
  if (!request.headers.get("cookie")?.includes(cookie)) headers.set("clear-site-data", '"storage"');
  return new Response(null, { status: 302, headers });
}

/**
 * The whole page is one template literal: `${...}` is filled in here on the server, while the
 * script in it runs in the browser. That script therefore joins strings with `+`, because a
 * backtick would end the literal and `${` would be evaluated here. `client` is written with
 * `JSON.stringify`, which makes it a valid string in the script.
 */
function page(client: string, { browserAddress, controlsAddress }: StartPageOptions): string {
  // A `data-do` button posts its action without a value, a `data-set` control posts its state, and
  // a `data-link` button restarts the phone with that link. Each `data-set` control also posts
  // once on loading, so the platform takes on what the page shows, and the `checked` attributes
  // are the starting state of a fresh page. The code to type shows while an offer has no
  // verification code, and the approval box replaces it once there is one. Another phone is simply
  // another `.localhost` host name, whose storage starts out empty.
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Zanvo on the local platform</title>
<link rel="icon" href="data:,">
<style>
  body { margin: 32px; background: #17181c; color: #e8e8ea; font: 15px/1.5 sans-serif }
  main { display: flex; flex-wrap: wrap; gap: 40px; align-items: flex-start; margin-top: 16px }
  #device { position: relative; width: 390px; height: 844px; border: 1px solid #55565c; border-radius: 14px; overflow: hidden }
  #device p { margin: 0; padding: 380px 40px; text-align: center }
  iframe { position: absolute; inset: 0; width: 100%; height: 100%; border: 0 }
  section { max-width: 420px; margin-bottom: 28px }
  h1 { margin: 0; font-size: 22px }
  body > p { margin: 4px 0; color: #b6b7bd }
  h2 { margin: 0 0 8px; font-size: 17px }
  body > h2 { margin: 24px 0 4px }
  button, select { font: inherit; padding: 6px 12px; margin: 4px 8px 4px 0 }
  label { display: block; margin: 6px 0 }
  output { display: block; font: 600 22px/1.5 monospace; letter-spacing: 2px }
  a { color: #8ab4ff }
</style>
<h1>Zanvo on the local platform</h1>
<p>The servers and the computer are stand-ins, and the agent is scripted: it calls no model. Everything is forgotten when <code>npm start</code> ends.</p>
<p>Send the agent any message to see a command, a diff and a response. <code>a long task</code> shows everything that an agent can do. It also knows <code>wait</code>, <code>fail</code>, <code>ask me</code> and <code>echo</code> with a text.</p>
<h2>In the browser</h2>
<p><a href="${browserAddress}/surroundings/browser" target="_blank">Open the browser client</a> and create an account, or see <a href="${controlsAddress}" target="_blank">all controls on one page</a>.</p>
<label><input type="checkbox" data-set="sharedVaultIsOffered"> The server keeps the profiles of all browsers (reload the client after a change)</label>
<h2>On a phone</h2>
<p>The app as it is installed, and what is around it. Press “Connect a device” first. Once paired, the phone polls its computer, so a response can take ten seconds to show.</p>
<main>
  <div id="device">
    <p>The app is being built. The first time this takes a minute. If it fails, the terminal says why.</p>
    <iframe id="phone" title="The phone" allow="camera; clipboard-write; web-share"></iframe>
  </div>
  <div>
    <section>
      <h2>The computer</h2>
      <button data-do="offer">Connect a device</button>
      <button data-do="offerToBrowser">Connect a browser</button>
      <div id="offered" hidden>
        Choose “Pair using code” on the phone, or “Connect from another device” in the browser, and type:
        <output id="code"></output>
        <button id="pairingLink">Open the pairing link instead</button>
      </div>
      <div id="claimed" hidden>
        The device has to show this code as well:
        <output id="verification"></output>
        <button data-do="approve">Approve</button>
      </div>
      <label><input type="checkbox" data-set="computerIsOn" checked> It is on</label>
      <label><input type="checkbox" data-set="computerIsSlow"> It is slow</label>
      <label><input type="checkbox" data-set="computerServesMobileUi" checked> It serves the mobile UI</label>
      <label><input type="checkbox" data-set="computerMobileUiIsSpoiled"> One byte of that UI is changed</label>
      <button data-do="cut">Cut the connection</button>
    </section>
    <section>
      <h2>The published feed</h2>
      <label>One changed byte in
        <select data-set="feedObjectIsSpoiled">
          <option value="">nothing</option>
          ${FEED_OBJECTS.map((object) => `<option>${object}</option>`).join("")}
        </select>
      </label>
    </section>
    <section>
      <h2>The phone</h2>
      <label><input type="checkbox" id="companion"> Zanvo Android Service is installed</label>
      <label><input type="checkbox" data-set="phoneServerRuns"> Its server runs</label>
      <button id="restart">Restart the app</button>
      <button id="another">Take another phone</button>
      <button data-link="zanvocode:///run-here">Start with the Run here link</button>
      <button data-link="zanvocode:///review-demo">Start with the demo link</button>
    </section>
  </div>
</main>
<script>
const element = (id) => document.getElementById(id);
const post = (action, value = "") =>
  fetch("/surroundings/do/" + action + "?value=" + encodeURIComponent(value), { method: "POST" });

let pairing = {};
async function showPairing() {
  // The request fails once the platform has stopped, which also ends its pairing.
  pairing = await fetch("/surroundings/pairing").then((response) => response.json(), () => ({}));
  element("code").textContent = pairing.code;
  element("verification").textContent = pairing.verificationCode;
  element("offered").hidden = !pairing.code || Boolean(pairing.verificationCode);
  element("claimed").hidden = !pairing.verificationCode;
}
setInterval(showPairing, 1000);

for (const button of document.querySelectorAll("[data-do]")) {
  button.onclick = () => post(button.dataset.do).then(showPairing);
}
for (const input of document.querySelectorAll("[data-set]")) {
  input.onchange = () => post(input.dataset.set, input.type === "checkbox" ? input.checked : input.value);
  // A browser may bring back what was chosen before the page was loaded anew.
  input.onchange();
}

const client = new URL(${JSON.stringify(client)});

// A new address alone would not load the page again where only its link differs.
function startPhone(link) {
  const address = new URL(client);
  if (element("companion").checked) address.searchParams.set("companion", "");
  address.searchParams.set("start", Date.now());
  if (link) address.hash = "link=" + encodeURIComponent(link);
  element("phone").src = address;
}
element("restart").onclick = () => startPhone();
element("another").onclick = takeAnotherPhone;

function takeAnotherPhone() {
  // Every host name has its own storage.
  localStorage.phoneHost = client.hostname = "phone-" + Date.now() + ".localhost";
  startPhone();
}

// A phone of an earlier run is paired with a computer that no longer exists, and keeps its mobile UI.
const publisherKey = client.searchParams.get("publisherKey");
client.hostname = localStorage.phoneHost ?? client.hostname;
if ((localStorage.publisherKey ?? publisherKey) === publisherKey) startPhone();
else takeAnotherPhone();
localStorage.publisherKey = publisherKey;

element("pairingLink").onclick = () => startPhone(pairing.link);
for (const button of document.querySelectorAll("[data-link]")) {
  button.onclick = () => startPhone(button.dataset.link);
}
element("companion").onchange = ({ target }) => {
  const server = document.querySelector("[data-set=phoneServerRuns]");
  server.checked = target.checked;
  server.onchange();
  startPhone();
};
</script>
</html>`;
}
