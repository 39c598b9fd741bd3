/*
 * Encrypts and decrypts messages with the client's session encryption and with bare AES-GCM calls
 * under the same data key, and reports the bare time divided by the client's. In each batch both
 * sides encrypt first, and each then decrypts what it has produced itself. A batch adds one pair
 * of times for either direction, and the medians are taken over these pairs.
 */
import { type DecryptedSessionMessage, Encryption } from "@zanvo/sync";
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { median, milliseconds } from "./support/timing";

const MESSAGES = 1000;
const TEXT_LENGTH = 2000;
const ROUNDS = 20;
/** Small enough that both sides of a comparison run under the same machine load. */
const BATCH = 50;

/**
 * Compares the client's session message encryption with raw AES-256-GCM calls on the same bytes.
 * The two alternate batch by batch, one message at a time, and the median is reported.
 */
export async function run(): Promise<{ name: string; ratio: number; detail: string }[]> {
  const dataKey = crypto.getRandomValues(new Uint8Array(32));
  const account = await Encryption.create(crypto.getRandomValues(new Uint8Array(32)));
  await account.initializeSessions([["session", dataKey]]);
  const session = account.getSessionEncryption("session");
  if (!session) throw new Error("The session has no encryption.");
  const key = await crypto.subtle.importKey("raw", dataKey, "AES-GCM", false, [
    "encrypt",
    "decrypt",
  ]);

  const encrypting: Comparison[] = [];
  const decrypting: Comparison[] = [];
  // 20,000 messages in batches of 50 make 400 pairs of times. The count runs on through all
  // rounds, so each message starts with a number of its own.
  for (let first = 0; first < MESSAGES * ROUNDS; first += BATCH) {
    // The repeated line alone has 2100 characters, so the cut always leaves exactly 2000.
    const records = Array.from({ length: BATCH }, (_, index) => ({
      role: "user",
      text: `${first + index} ${"A line of a message. ".repeat(100)}`.slice(0, TEXT_LENGTH),
    }));
    // Done before the clock starts: the bare side is timed on ready bytes, while the client is
    // handed the records themselves.
    const plaintexts = records.map((record) => encodeUtf8(JSON.stringify(record)));

    const sealed: { iv: Uint8Array<ArrayBuffer>; ciphertext: ArrayBuffer }[] = [];
    const ciphertexts: string[] = [];
    encrypting.push({
      bare: await milliseconds(async () => {
        for (const plaintext of plaintexts) {
          // GCM needs a fresh nonce for every message under the same key. It is kept with the
          // ciphertext because decrypting needs it again.
          const iv = crypto.getRandomValues(new Uint8Array(12));
          const ciphertext = await crypto.subtle.encrypt({ name: "AES-GCM", iv }, key, plaintext);
          sealed.push({ iv, ciphertext });
        }
      }),
      client: await milliseconds(async () => {
        for (const record of records) ciphertexts.push(await session.encryptRawRecord(record));
      }),
    });

    const rows = ciphertexts.map((c, index) => ({
      id: `${first + index}`,
      seq: first + index,
      content: { t: "encrypted", c },
      createdAt: 0,
    }));
    // Declared outside the timed function so that the check below can read the result without
    // being timed.
    let messages: (DecryptedSessionMessage | null)[] = [];
    decrypting.push({
      bare: await milliseconds(async () => {
        for (const { iv, ciphertext } of sealed) {
          await crypto.subtle.decrypt({ name: "AES-GCM", iv }, key, ciphertext);
        }
      }),
      client: await milliseconds(async () => {
        messages = await session.decryptMessages(rows);
      }),
    });
    // Compares content and order. A message that could not be decrypted is null here, which
    // differs from its record and so also ends the run.
    if (JSON.stringify(messages.map((message) => message?.content)) !== JSON.stringify(records)) {
      throw new Error("The messages came back changed.");
    }
  }
  return [result("encrypting", encrypting), result("decrypting", decrypting)];
}

interface Comparison {
  readonly bare: number;
  readonly client: number;
}

function result(name: string, batches: readonly Comparison[]) {
  // Scales the median batch up to 1000 messages, which are 20 batches: 5 ms for a batch becomes
  // 100 ms.
  const wholeTime = (side: keyof Comparison): string =>
    (median(batches.map((batch) => batch[side])) * (MESSAGES / BATCH)).toFixed(0);
  return {
    name: `session messages, ${name}`,
    ratio: median(batches.map(({ bare, client }) => bare / client)),
    detail: `${MESSAGES} of 2 KB in ${wholeTime("client")} ms, bare AES-256-GCM ${wholeTime("bare")} ms`,
  };
}
