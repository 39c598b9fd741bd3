/*
 * Drives the phone's pairing and tunnel code in Chromium against a local platform, which also
 * stands for the computer at the other end. One platform and one browser serve the whole run,
 * while the browser contexts are closed after each test. The test process offers codes, alters
 * messages and cuts the connection; the page pairs, opens tunnels and sends requests through them.
 * The services defined here echo data, stream without end or pass on pushed events. A phone must
 * be paired before it opens a tunnel, because the tunnel is made from the stored profile.
 */
import { claimCloudPairingMailbox } from "@zanvo/zoda/pairing";
import type { Browser } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import type { LocalPlatform } from "../../dev/platform/main";
import type { Service } from "../../dev/platform/serve";
import { launchChromium, openPhone } from "./chromium";
import { pairPhone, startTunnelPlatform } from "./pairedPhone";

/**
 * Exists in the page alone. Functions given to `evaluate` run there, so they may use `phone` but
 * no variable of this file, unless it is passed as an argument.
 */
declare const phone: typeof import("./tunnelPage");

let browser: Browser;
let platform: LocalPlatform;
/**
 * Has no value until a phone requests "/hubs/control", and then writes to the stream opened last.
 */
let pushEvent: (event: string) => void;

const computerServices: Service = {
  async fetch(request) {
    switch (new URL(request.url).pathname) {
      case "/tenfold": {
        const body = Buffer.from(await request.arrayBuffer());
        // Ten copies in a row: the 1,000,000 bytes that `comesBackTenfold` posts return as
        // 10,000,000.
        return new Response(Buffer.concat(Array(10).fill(body)));
      }
      case "/endless":
        // Hands out 64 KiB whenever the reader wants more and never closes, so a download is still
        // under way whenever the connection is cut.
        return new Response(
          new ReadableStream({ pull: (body) => body.enqueue(new Uint8Array(65_536)) }),
        );
      case "/hubs/control": {
        // Nothing closes the writer, so the response stays open and carries each event when it is
        // pushed.
        const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
        const writer = writable.getWriter();
        pushEvent = (event) => void writer.write(Buffer.from(event));
        return new Response(readable, { headers: { "content-type": "text/event-stream" } });
      }
      default:
        return null;
    }
  },
};

beforeAll(async () => {
  platform = await startTunnelPlatform([computerServices]);
  browser = await launchChromium();
});

afterEach(async () => {
  // The platform outlives the test, so a message hook that the test installed must not stay for
  // the next one.
  platform.computer.tamper();
  await Promise.all(browser.contexts().map((context) => context.close()));
});

afterAll(async () => {
  // If `beforeAll` failed, either variable may be unset, and an error here would hide the first
  // one.
  await browser?.close();
  await platform?.close();
});

test.each(["code", "link"] as const)(
  "a phone pairs by %s and stays paired after a reload",
  async (pairBy) => {
    const { page, failures } = await pairPhone(browser, platform, pairBy);
    await page.reload();
    expect(await page.evaluate(() => phone.vault.listProfiles())).toMatchObject([
      { transportPreference: "webrtc", pairedMachine: { machineId: platform.computer.machine.id } },
    ]);
    const isWhole = page.evaluate(async () =>
      phone.comesBackTenfold((await phone.openTunnel()).transport),
    );
    expect(await isWhole).toBe(true);
    expect(failures).toEqual([]);
  },
);

test("a phone starts a session on its computer's machine through the tunnel", async () => {
  const { page } = await pairPhone(browser, platform);
  const sessions = await page.evaluate(async () => {
    // Shadows the page's own `fetch`, so the three requests below go through the tunnel.
    const { fetch } = (await phone.openTunnel()).transport;
    const { workspaces } = await (await fetch("/v3/bootstrap")).json();
    const body = JSON.stringify({ execution_environment_id: workspaces[0].executionEnvironmentId });
    await fetch("/v1/agent-sessions", { method: "POST", body });
    return (await (await fetch("/v1/sessions")).json()).sessions;
  });
  expect(sessions).toMatchObject([
    { executionTarget: { machineId: platform.computer.machine.id } },
  ]);
});

test("a used or unknown code is rejected", async () => {
  const { code } = await platform.offerPairing();
  // The test itself uses the code up first, so the phone below comes second.
  await claimCloudPairingMailbox(code, platform.origin);
  const { page } = await openPhone(browser, platform.origin);
  for (const typed of [code, "AAAAAAAAAA"]) {
    await expect(page.evaluate((text) => phone.pair(text, async () => {}), typed)).rejects.toThrow(
      "Cloud pairing failed: This pairing code has expired or is unknown.",
    );
  }
  // A rejected code must not leave a half-made profile behind.
  expect(await page.evaluate(() => phone.vault.listProfiles())).toEqual([]);
});

test("replayed, forged and foreign frames change nothing", async () => {
  const { page } = await pairPhone(browser, platform);
  const openTunnel = () => page.evaluateHandle(() => phone.openTunnel());
  const ask = (tunnel: Awaited<ReturnType<typeof openTunnel>>): Promise<string> =>
    tunnel.evaluate(async ({ transport }) => {
      const answer = await transport.fetch("/tenfold", { method: "POST", body: "0123456789" });
      return answer.text();
    });

  const earlier: Uint8Array[] = [];
  platform.computer.tamper({
    messages(message) {
      // Records the first tunnel's messages while passing them on unchanged, to serve as foreign
      // ones in the second tunnel.
      earlier.push(message);
      return [message];
    },
  });
  const first = await openTunnel();
  await ask(first);
  await first.evaluate(({ close }) => close());

  const second = await openTunnel();
  platform.computer.tamper({
    messages(message) {
      const forged = Uint8Array.from(message);
      // Inverts the last byte, so the copy surely differs: 15 becomes -16, which the array stores
      // as 240. The length stays the same.
      forged.set([~(message.at(-1) ?? 0)], message.length - 1);
      // The order matters: foreign and forged messages arrive before the genuine one and must not
      // spoil its acceptance. The second copy of the genuine one is the replay.
      return [...earlier, forged, message, message];
    },
  });
  expect(await ask(second)).toBe("0123456789".repeat(10));
  // A set, because the same rejection is reported for many frames and their number does not
  // matter.
  expect(new Set(await second.evaluate(({ reports }) => reports))).toEqual(
    new Set([
      "Protected tunnel rejected a daemon frame. Error: The daemon protected frame is not authenticated.",
      "Protected tunnel rejected a daemon frame. Error: The daemon sent a replayed protected frame.",
    ]),
  );
});

test("a dropped connection is re-established", async () => {
  // Two phones on one platform, so that a single cut meets both an idle tunnel and one in the
  // middle of a download.
  const [quiet, busy] = [await pairPhone(browser, platform), await pairPhone(browser, platform)];

  const tunnel = await quiet.page.evaluateHandle(() => phone.openTunnel());
  const events = await tunnel.evaluateHandle(async ({ transport }) => {
    const { body } = await transport.openEventStream("/hubs/control");
    return body?.pipeThrough(new TextDecoderStream()).getReader();
  });
  const nextEvent = () => events.evaluate(async (reader) => (await reader?.read())?.value);
  pushEvent("before");
  expect(await nextEvent()).toBe("before");

  const transport = await busy.page.evaluateHandle(() => phone.openLastingTransport());
  const download = await transport.evaluateHandle(async ({ fetch }) => {
    const reader = (await fetch("/endless")).body?.getReader();
    // Waits for the first chunk, so the download has really begun before the cut.
    await reader?.read();
    return reader;
  });

  await platform.computer.cut();
  // Nothing was in flight here, so the same tunnel continues.
  pushEvent("after");
  expect(await nextEvent()).toBe("after");
  expect(await tunnel.evaluate(({ transport }) => phone.comesBackTenfold(transport))).toBe(true);
  // Here data was lost, which requires a new tunnel.
  const end = download.evaluate(async (reader) => {
    // Reads on past chunks that had already arrived. As the service never ends the stream, the
    // loop is left through the rejection.
    while (!(await reader?.read())?.done);
  });
  await expect(end).rejects.toThrow("Tunnel transport closed.");
  // The same transport object must work again, now over a new tunnel.
  expect(await transport.evaluate((lasting) => phone.comesBackTenfold(lasting))).toBe(true);
  expect([...quiet.failures, ...busy.failures]).toEqual([]);
});
