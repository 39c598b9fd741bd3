import type { PairingOffer } from "./devicePairings";
import { type LocalPlatform, startLocalPlatform } from "./main";
import type { Service } from "./serve";

export interface StartPageOptions {
  /** Where the client itself is served. */
  readonly clientAddress: string;
  /** Where all controls stand on one page. */
  readonly controlsAddress: string;
}

export async function startPlatformWithPage(
  port: number,
  options: StartPageOptions,
): Promise<LocalPlatform> {
  return startLocalPlatform({ port, pages: (platform) => [createStartPage(platform, options)] });
}

/** The phone beside its surroundings: what a person sees and does at the computer, and what can go wrong. */
function createStartPage(platform: LocalPlatform, options: StartPageOptions): Service {
  let offer: PairingOffer | null = null;

  const actions: Record<string, (value: string) => unknown> = {
    async offer() {
      await offer?.cancel().catch(() => undefined);
      offer = await platform.offerPairing();
    },
    approve: () => offer?.approve(),
    cut: () => platform.computer.cut(),
    computerServesMobileUi: (value) => platform.setComputerServesMobileUi(value === "true"),
    computerMobileUiIsSpoiled: (value) => platform.computerMobileUi.spoil(value === "true"),
    feedObjectIsSpoiled: (value) =>
      platform.feed.spoil(SPOILABLE.find((object) => object === value) ?? null),
    phoneServerRuns: (value) => platform.setPhoneServerRuns(value === "true"),
  };

  return {
    async fetch(request) {
      const { pathname, searchParams } = new URL(request.url);
      if (request.method === "GET" && pathname === "/") {
        const client = `${options.clientAddress}/?publisherKey=${platform.publisherKey}`;
        return new Response(page(client, options.controlsAddress), {
          headers: { "content-type": "text/html; charset=utf-8" },
        });
      }
      if (pathname === "/surroundings/pairing") {
        const verificationCode = await offer?.verificationCode().catch(() => null);
        return Response.json({ code: offer?.code, link: offer?.link, verificationCode });
      }
      const action = actions[/^\/surroundings\/do\/(\w+)$/.exec(pathname)?.[1] ?? ""];
      if (request.method !== "POST" || !action) return null;
      await action(searchParams.get("value") ?? "");
      return new Response(null, { status: 204 });
    },
  };
}

const SPOILABLE = ["pointer", "descriptor", "manifest", "asset"] as const;

function page(client: string, controls: string): string {
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Zanvo on the local platform</title>
<style>
  body { margin: 32px; background: #17181c; color: #e8e8ea; font: 15px/1.5 sans-serif }
  main { display: flex; flex-wrap: wrap; gap: 40px; align-items: flex-start }
  iframe { width: 390px; height: 844px; border: 1px solid #55565c; border-radius: 14px }
  section { max-width: 420px; margin-bottom: 28px }
  h1 { margin: 0 0 20px; font-size: 22px }
  h2 { margin: 0 0 8px; font-size: 17px }
  button, select { font: inherit; padding: 6px 12px; margin: 4px 8px 4px 0 }
  label { display: block; margin: 6px 0 }
  output { display: block; min-height: 1.5em; font: 600 22px/1.5 monospace; letter-spacing: 2px }
  a { color: #8ab4ff }
</style>
<h1>Zanvo on the local platform</h1>
<main>
  <iframe id="phone" title="The phone" src="${client}" allow="camera; clipboard-write; web-share"></iframe>
  <div>
    <section>
      <h2>The computer</h2>
      <button data-do="offer">Connect a device</button>
      <output id="code"></output>
      <div id="claimed" hidden>
        The phone has to show this code as well:
        <output id="verification"></output>
        <button data-do="approve">Approve</button>
      </div>
      <button data-do="cut">Cut the connection</button>
      <label><input type="checkbox" data-set="computerServesMobileUi" checked> It serves the mobile UI</label>
      <label><input type="checkbox" data-set="computerMobileUiIsSpoiled"> One byte of that UI is changed</label>
    </section>
    <section>
      <h2>The published feed</h2>
      <label>One changed byte in
        <select data-set="feedObjectIsSpoiled">
          <option value="">nothing</option>
          ${SPOILABLE.map((object) => `<option>${object}</option>`).join("")}
        </select>
      </label>
    </section>
    <section>
      <h2>The phone</h2>
      <label><input type="checkbox" id="companion"> Zanvo Android Service is installed</label>
      <label><input type="checkbox" data-set="phoneServerRuns"> It runs</label>
      <button data-link="zanvocode:///run-here">Open the Run here link</button>
      <button data-link="zanvocode:///review-demo">Start with the demo link</button>
      <button id="restart">Restart the app</button>
    </section>
    <p><a href="${controls}">All controls on one page</a></p>
  </div>
</main>
<script>
const phone = document.getElementById("phone");
const show = (id, text) => { document.getElementById(id).textContent = text ?? "" };
const post = (action, value = "") =>
  fetch("/surroundings/do/" + action + "?value=" + encodeURIComponent(value), { method: "POST" });

for (const button of document.querySelectorAll("[data-do]")) {
  button.onclick = () => post(button.dataset.do);
}
for (const input of document.querySelectorAll("[data-set]")) {
  input.onchange = () => post(input.dataset.set, input.type === "checkbox" ? input.checked : input.value);
}

// A new address alone would not load the page again where only its link differs.
function startPhone(link) {
  const address = new URL(${JSON.stringify(client)});
  if (document.getElementById("companion").checked) address.searchParams.set("companion", "");
  address.searchParams.set("start", Date.now());
  if (link) address.hash = "link=" + encodeURIComponent(link);
  phone.src = address;
}
document.getElementById("companion").onchange = () => startPhone();
document.getElementById("restart").onclick = () => startPhone();
for (const button of document.querySelectorAll("[data-link]")) {
  button.onclick = () => startPhone(button.dataset.link);
}

setInterval(async () => {
  const pairing = await (await fetch("/surroundings/pairing")).json();
  show("code", pairing.code);
  show("verification", pairing.verificationCode);
  document.getElementById("claimed").hidden = !pairing.verificationCode;
}, 1000);
</script>
</html>`;
}
