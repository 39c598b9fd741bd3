/*
 * Measures how much the protected tunnel slows down large HTTP bodies, by sending the same number
 * of bytes over it and over a plain WebRTC data channel. Both connect a Chromium page with this
 * process and are opened once, before the rounds, so setup is not timed. Each round runs four
 * transfers one after another: down and up, each bare and then tunnelled. The clocks run inside
 * the page, which keeps Playwright's own round trips out of the times. `describe` then turns the
 * rounds of one direction into a single ratio.
 */
import type { JSHandle, Page } from "playwright-core";
import type { RTCDataChannel as ComputerChannel } from "werift";
import { LoopbackConnection } from "../../dev/platform/pairedComputerLink";
import type { Service } from "../../dev/platform/serve";
import { launchChromium } from "../../tests/browser/chromium";
import { pairPhone, startTunnelPlatform } from "../../tests/browser/pairedPhone";

/**
 * Exists only in the page, so it may be used only inside functions passed to `evaluate` or
 * `evaluateHandle`.
 */
declare const phone: typeof import("../../tests/browser/tunnelPage");

const BYTES = 4_000_000;
/**
 * Odd, so that the median is a real round.
 */
const ROUNDS = 11;
/** The tunnel's fragment size. */
const MESSAGE_BYTES = 32_768;
/**
 * Both ends of the bare channel pause above this amount, so that neither queues the whole body at
 * once.
 */
const MAX_UNSENT_BYTES = 1_048_576;

/** The milliseconds that each path took for the same bytes, measured back to back. */
interface Comparison {
  readonly bare: number;
  readonly tunnel: number;
}

const bodies: Service = {
  async fetch(request) {
    if (new URL(request.url).pathname !== "/bytes") return null;
    // The answer waits for the whole body, so an upload's time covers all of its bytes.
    await request.arrayBuffer();
    return new Response(request.method === "GET" ? new Uint8Array(BYTES) : null);
  },
};

/**
 * Compares HTTP bodies through the protected tunnel, between Chromium and the paired computer in
 * this process, with the same bytes on a bare data channel.
 */
export async function run(): Promise<{ name: string; ratio: number; detail: string }[]> {
  const platform = await startTunnelPlatform([bodies]);
  const browser = await launchChromium();
  try {
    const { page } = await pairPhone(browser, platform);
    const channel = await openBareChannel(page);
    const tunnel = await page.evaluateHandle(() => phone.openTunnel());

    const down: Comparison[] = [];
    const up: Comparison[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      down.push({
        bare: await channel.evaluate(receive, BYTES),
        tunnel: await tunnel.evaluate(async ({ transport }) => {
          const start = performance.now();
          await (await transport.fetch("/bytes")).arrayBuffer();
          return performance.now() - start;
        }),
      });
      up.push({
        bare: await channel.evaluate(send, [BYTES, MESSAGE_BYTES, MAX_UNSENT_BYTES]),
        tunnel: await tunnel.evaluate(async ({ transport }, bytes) => {
          const start = performance.now();
          await transport.fetch("/bytes", { method: "POST", body: new Uint8Array(bytes) });
          return performance.now() - start;
        }, BYTES),
      });
    }
    return [describe("towards the phone", down), describe("from the phone", up)];
  } finally {
    await browser.close();
    await platform.close();
  }
}

/** Reports the median round, because other load on the machine can slow down single ones. */
function describe(direction: string, rounds: readonly Comparison[]) {
  // 40 ms bare against 80 ms through the tunnel gives 0.5; higher is better for the tunnel.
  const sorted = rounds.map((times) => ({ ...times, ratio: times.bare / times.tunnel }));
  sorted.sort((one, other) => one.ratio - other.ratio);
  // Index 5 of the eleven rounds sorted by ratio. Both times come from that same round, so they
  // match the ratio.
  const { ratio, tunnel, bare } = sorted[ROUNDS >> 1] as (typeof sorted)[number];
  return {
    name: `protected tunnel, ${direction}`,
    ratio,
    detail: `${BYTES / 1e6} MB in ${tunnel.toFixed(0)} ms, bare data channel ${bare.toFixed(0)} ms`,
  };
}

/**
 * Opens a data channel from the page to this process, which sends bytes on request and acknowledges
 * those it receives.
 */
async function openBareChannel(page: Page): Promise<JSHandle<RTCDataChannel>> {
  const computer = new LoopbackConnection();
  // Set before the connection is negotiated, so that the page's channel is not missed.
  computer.ondatachannel = ({ channel }) => serveBytes(channel);
  const connection = await page.evaluateHandle(() => new RTCPeerConnection());
  const channel = await connection.evaluateHandle((own) => {
    // The channel has to exist before the offer, which otherwise would not ask for data channels.
    const created = own.createDataChannel("bare");
    // `receive` reads `byteLength`, which a `Blob` does not have.
    created.binaryType = "arraybuffer";
    return created;
  });
  const offer = await connection.evaluate(async (own) => {
    await own.setLocalDescription();
    // Candidates are not sent separately, so the offer must contain them all. The event also fires
    // when gathering begins, hence the loop.
    while (own.iceGatheringState !== "complete") {
      await new Promise((resolve) => own.addEventListener("icegatheringstatechange", resolve));
    }
    return own.localDescription?.sdp ?? "";
  });
  await computer.setRemoteDescription({ type: "offer", sdp: offer });
  await computer.setLocalDescription();
  const answer = computer.localDescription?.sdp ?? "";
  await connection.evaluate(
    (own, sdp) => own.setRemoteDescription({ type: "answer", sdp }),
    answer,
  );
  await channel.evaluate((own) => new Promise((resolve) => own.addEventListener("open", resolve)));
  return channel;
}

function serveBytes(channel: ComputerChannel): void {
  // Runs on across rounds without a reset. An upload waits for its acknowledgement before the next
  // one starts, so each ends on a multiple of `BYTES`: 4,000,000, then 8,000,000.
  let received = 0;
  channel.onmessage = async ({ data }) => {
    if (typeof data !== "string") {
      received += data.length;
      if (received % BYTES === 0) channel.send("received");
      return;
    }
    // A text message asks for a download: 122 full messages and a last one of 2,304 bytes.
    for (let left = BYTES; left > 0; left -= MESSAGE_BYTES) {
      while (channel.bufferedAmount > MAX_UNSENT_BYTES) {
        await new Promise((resolve) => setTimeout(resolve, 1));
      }
      channel.send(Buffer.alloc(Math.min(left, MESSAGE_BYTES)));
    }
  };
}

/**
 * Playwright runs the source of this function in the page, where the constants of this module do
 * not exist, so sizes come in as arguments. The same holds for `send`.
 */
function receive(channel: RTCDataChannel, bytes: number): Promise<number> {
  const start = performance.now();
  let received = 0;
  // The handler below is still in time, because messages arrive only after this synchronous code
  // has finished.
  channel.send("send");
  return new Promise((resolve) => {
    channel.onmessage = ({ data }) => {
      received += data.byteLength;
      if (received === bytes) resolve(performance.now() - start);
    };
  });
}

async function send(
  channel: RTCDataChannel,
  [bytes = 0, messageBytes = 0, maxUnsentBytes = 0]: number[],
): Promise<number> {
  const start = performance.now();
  // Listens before the first byte leaves, so the acknowledgement cannot be missed.
  const received = new Promise((resolve) => {
    channel.onmessage = resolve;
  });
  // The event fires once the queue has fallen to this amount, which is exactly when the loop may
  // go on. The queue exceeds it by one message at most.
  channel.bufferedAmountLowThreshold = maxUnsentBytes;
  for (let left = bytes; left > 0; left -= messageBytes) {
    if (channel.bufferedAmount > maxUnsentBytes) {
      await new Promise((resolve) => {
        channel.onbufferedamountlow = resolve;
      });
    }
    channel.send(new Uint8Array(Math.min(left, messageBytes)));
  }
  // The bytes may still be queued here; only the computer's acknowledgement ends the measurement.
  await received;
  return performance.now() - start;
}
