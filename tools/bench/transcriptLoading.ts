/** The sync client from fetched pages to the store, with real encryption and no network. */
import { createDecipheriv } from "node:crypto";
import { setImmediate } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import {
  DATA_KEY,
  type EncryptedSession,
  encryptSession,
  startClient,
} from "./support/encryptedSessions";
import { median, milliseconds } from "./support/timing";

const ROUNDS = 3;
/**
 * Twenty whole turns of twenty rows.
 */
const ROWS_PER_VISITED_SESSION = 400;
/**
 * A sealed row starts with one byte that is skipped here, then twelve bytes of IV up to this
 * offset, then the ciphertext with its tag at the end.
 */
const IV_END = 13;
const TAG_BYTES = 16;

/**
 * `bare` decrypts and parses the medium session without a client; the others load the session of
 * that size through one.
 */
type Measurement = "bare" | "small" | "medium" | "large";

export async function run(): Promise<{ name: string; ratio: number; detail: string }[]> {
  // First, so that no garbage of the other measurements is counted into its baseline.
  const heap = await heapGrowth();
  const small = await encryptSession("small", 5000);
  const medium = await encryptSession("medium", 10_000);
  const large = await encryptSession("large", 50_000);
  // The time is dropped. This load warms up the client's code, which would otherwise make the
  // first round slower.
  await loadWhole(small);

  // Each round times all four, so that a ratio compares runs made close together.
  const rounds: Record<Measurement, number>[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    rounds.push({
      bare: await decryptAndParse(medium),
      medium: await loadWhole(medium),
      small: await loadWhole(small),
      large: await loadWhole(large),
    });
  }
  const compare = (name: string, top: Measurement, bottom: Measurement) => {
    const time = (side: Measurement) => median(rounds.map((round) => round[side])).toFixed(0);
    // The median of the ratios, not the ratio of the medians, so it may differ from the times in
    // `detail`. Rounds of 100/200, 300/400 and 120/300 ms give 0.5, while the detail shows 120
    // against 300.
    const ratio = median(rounds.map((round) => round[top] / round[bottom]));
    return { name, ratio, detail: `${time(top)} ms against ${time(bottom)} ms` };
  };
  // The first ratio should be high: at 1, loading would cost no more than decrypting and parsing.
  // The second should be low: ten times the rows take ten times as long if loading is linear.
  return [
    compare(
      "transcript of 10,000 rows, bare decrypting against loading; aim 0.5 or more",
      "bare",
      "medium",
    ),
    compare("transcript of 50,000 rows against 5,000; aim 12 or less", "large", "small"),
    await timerDelay(small),
    heap,
  ];
}

const TIMER_MS = 50;

/** Whether touches and timers are served while a transcript opens on a phone. */
async function timerDelay(session: EncryptedSession) {
  const { subtle } = crypto;
  const decrypt = subtle.decrypt;
  // This replaces the method for the whole process, so other measurements must not run meanwhile,
  // and the original is put back before the result is computed.
  subtle.decrypt = decryptOnThisThread;
  const waits: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) waits.push(await longestWait(session));
  subtle.decrypt = decrypt;
  const wait = median(waits);
  return {
    name: "longest wait of a 50 ms timer while 5,000 rows open, against 50 ms; aim 2 or less",
    ratio: wait / TIMER_MS,
    detail: `${wait.toFixed(0)} ms`,
  };
}

/**
 * Returns the longest gap between two ticks. The gap includes the timer's own 50 ms, so an
 * undisturbed load gives a ratio of about 1, and a gap of 120 ms gives 2.4.
 */
async function longestWait(session: EncryptedSession): Promise<number> {
  let longest = 0;
  let last = performance.now();
  const tick = (): void => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  };
  const timer = setInterval(tick, TIMER_MS);
  await loadWhole(session);
  // Counts the stretch since the last tick. If loading blocked the thread until its end, no timer
  // would have fired to record it.
  tick();
  clearInterval(timer);
  return longest;
}

/** The phone's native cipher works like this, behind the same asynchronous interface. */
const decryptOnThisThread: SubtleCrypto["decrypt"] = async (algorithm, _key, data) => {
  const { iv } = algorithm as AesGcmParams;
  const sealed = Buffer.from((data as Uint8Array).slice());
  // A `CryptoKey` does not hand out its bytes here, so the key argument is ignored and only data
  // sealed with `DATA_KEY` can be opened.
  const decipher = createDecipheriv("aes-256-gcm", DATA_KEY, iv as Uint8Array);
  // Web Crypto expects the tag behind the ciphertext, while Node's decipher takes it separately.
  // If it does not match, `final` throws and the promise rejects.
  decipher.setAuthTag(sealed.subarray(-TAG_BYTES));
  const plaintext = [decipher.update(sealed.subarray(0, -TAG_BYTES)), decipher.final()];
  // A `Buffer` may be a window into a larger pool. The copy makes `.buffer` exactly as long as the
  // plaintext.
  return new Uint8Array(Buffer.concat(plaintext)).buffer;
};

/**
 * The least work that any load must do: decode, decrypt and parse row by row. Importing the key
 * stays outside the timed part.
 */
async function decryptAndParse({ rows }: EncryptedSession): Promise<number> {
  const key = await crypto.subtle.importKey("raw", DATA_KEY, "AES-GCM", false, ["decrypt"]);
  const decoder = new TextDecoder();
  const records: unknown[] = [];
  return milliseconds(async () => {
    for (const { content } of rows) {
      const sealed = Buffer.from(content.c, "base64");
      const algorithm = { name: "AES-GCM", iv: sealed.subarray(1, IV_END) };
      const plaintext = await crypto.subtle.decrypt(algorithm, key, sealed.subarray(IV_END));
      records.push(JSON.parse(decoder.decode(plaintext)));
    }
  });
}

async function loadWhole(session: EncryptedSession): Promise<number> {
  // A new client and store each time, so no load finds rows of an earlier one. Starting them is
  // not timed.
  const { client, rowsInStore } = await startClient([session]);
  const time = await milliseconds(() => client.loadMessages(session.id));
  // A load that skipped rows would otherwise pass for a fast one.
  if (rowsInStore(session.id) !== session.rows.length) throw new Error("Rows were lost.");
  return time;
}

/** Counts only what the client holds, not the process or the server's rows. */
async function heapGrowth() {
  const sessions = [];
  for (let index = 0; index < 200; index += 1) {
    // A clone has flat strings. Concatenated ones would shrink when served, and hide a leak.
    sessions.push(
      structuredClone(await encryptSession(`visited${index}`, ROWS_PER_VISITED_SESSION)),
    );
  }
  // Taken once the sessions exist, so their rows are part of the baseline.
  const before = await liveHeapMegabytes();
  const { client, server } = await startClient(sessions);
  server.copy = true;
  const heapAfterVisiting = async (visited: readonly EncryptedSession[]): Promise<number> => {
    for (const { id } of visited) {
      client.markSessionVisible(id);
      await client.loadMessages(id);
      client.leaveSession(id);
    }
    return (await liveHeapMegabytes()) - before;
  };
  const after20 = await heapAfterVisiting(sessions.slice(0, 20));
  // Visits the other 180 with the same client and baseline, which makes 200 in total. If each
  // session left its rows behind, the ratio would move towards 10; if none did, it would stay near
  // 1.
  const after200 = await heapAfterVisiting(sessions.slice(20));
  client.stop();
  return {
    name: "heap after visiting 200 sessions against 20; aim 1.5 or less",
    ratio: after200 / after20,
    detail: `${after200.toFixed(1)} MB against ${after20.toFixed(1)} MB`,
  };
}

/** V8 drops unused bytecode and finalized objects only after several collections. */
async function liveHeapMegabytes(): Promise<number> {
  // The flag affects only contexts created after it is set, hence the new context for each `gc()`.
  setFlagsFromString("--expose-gc");
  for (let collection = 0; collection < 12; collection += 1) {
    runInNewContext("gc()");
    // Lets the event loop turn, so that finalization callbacks can run before the next collection.
    await setImmediate();
  }
  return process.memoryUsage().heapUsed / 1e6;
}
