/** Encrypted sessions of realistic turns, and sync clients that read them from memory. */
import { Encryption, encodeBase64 } from "@zanvo/sync";
import {
  zodaSessionTurnStartLocalId,
  zodaSessionTurnTerminalLocalId,
} from "@zanvo/zoda/codeHost/syncClient/receipts/receiptRows";
import { createStandaloneSyncClient } from "@zanvo/zoda/codeHost/syncClient/syncClient";
import { createStandaloneZanvoZodaStore } from "@zanvo/zoda/store/zodaStore";

/**
 * Returned by `getAccountContentKey` in `startClient` as well, so the client can unwrap the data
 * keys that `encryptSession` wraps with it.
 */
export const ACCOUNT_KEY = new Uint8Array(32).fill(1);
/**
 * Shared by all generated sessions. The benchmarks that decrypt rows by themselves use it directly
 * instead of unwrapping it.
 */
export const DATA_KEY = new Uint8Array(32).fill(2);
/**
 * The client's identity and the binding inside each turn both come from here, so account and
 * session records agree.
 */
const OWNER = { accountId: "acct_1", serverUrl: "https://code.example", hostScopeId: "bench" };

interface Row {
  readonly id: string;
  readonly seq: number;
  readonly localId: string | null;
  readonly createdAt: number;
  readonly content: { readonly t: "encrypted"; readonly c: string };
}

export interface EncryptedSession {
  readonly id: string;
  readonly dataEncryptionKey: string;
  readonly metadata: string;
  readonly rows: readonly Row[];
}

/**
 * Seals whole turns of twenty rows until there are enough, then cuts the surplus. For 50 rows it
 * seals three turns, 60 rows, and drops the last ten, so the session ends in the middle of a turn.
 */
export async function encryptSession(name: string, rowCount: number): Promise<EncryptedSession> {
  const id = `sess_${name}`;
  const account = await Encryption.create(ACCOUNT_KEY);
  const encryptor = await account.openEncryption(DATA_KEY);
  const rows: Row[] = [];
  while (rows.length < rowCount) {
    // The accepted message is the question, the first record of the turn, so its id has to be the
    // one that row gets below: x1 for the first turn, x21 for the second.
    const turn = turnRecords(id, `msg_${name}x${rows.length + 1}`);
    const sealed = await encryptor.encrypt(turn.map(({ record }) => record));
    for (const [index, bytes] of sealed.entries()) {
      // Numbers run from 1 without gaps, so row n sits at index n - 1. `fetchJson` relies on this
      // when it uses `after_seq` as an index.
      const seq = rows.length + 1;
      const content = { t: "encrypted", c: encodeBase64(bytes) } as const;
      const localId = turn[index]?.localId ?? null;
      rows.push({ id: `msg_${name}x${seq}`, seq, localId, createdAt: seq, content });
    }
  }
  const [metadata] = await encryptor.encrypt([{ title: name }]);
  return {
    id,
    dataEncryptionKey: encodeBase64(await account.encryptEncryptionKey(DATA_KEY)),
    metadata: encodeBase64(metadata ?? new Uint8Array()),
    rows: rows.slice(0, rowCount),
  };
}

/** `server.rowLimit` hides newer rows, and `server.copy` hands out rows as a real response would. */
export async function startClient(sessions: readonly EncryptedSession[]) {
  // Callers get this same object and may change it while the client runs; the next request sees
  // the new values.
  const server = { rowLimit: Number.POSITIVE_INFINITY, copy: false };
  const store = createStandaloneZanvoZodaStore();
  const client = createStandaloneSyncClient({
    store,
    crypto: Encryption,
    readCurrentOwnerScope: () => ({ ...OWNER, runtimeEpoch: 0 }),
    getAuthenticatedAccountId: () => OWNER.accountId,
    getServerUrl: () => OWNER.serverUrl,
    getAccessToken: async () => null,
    getAccountContentKey: async () => ACCOUNT_KEY,
    fetchJsonForIdentity: async () => ({ pending: true }),
    // Stands in for the server. The messages path of a known session gets a page of rows, and any
    // other path gets the list of sessions.
    async fetchJson(path) {
      const { pathname, searchParams } = new URL(path, OWNER.serverUrl);
      const session = sessions.find(({ id }) => pathname === `/v3/sessions/${id}/messages`);
      if (!session)
        return sessions.map(({ id, dataEncryptionKey }) => ({
          id,
          dataEncryptionKey,
          active: true,
        }));
      // The rows after number n start at index n. Without the parameter this is 0, the first row.
      const start = Number(searchParams.get("after_seq"));
      const available = Math.min(session.rows.length, server.rowLimit);
      // With 400 rows, `after_seq` 300 and `limit` 150, the end is 400: rows 301 to 400 and
      // nothing more. With a `rowLimit` of 340 it is 340, and `hasMore` is still false, so hidden
      // rows look as if they did not exist yet.
      const end = Math.min(start + Number(searchParams.get("limit")), available);
      const page = { messages: session.rows.slice(start, end), hasMore: end < available };
      // Without a copy the client receives the very objects and strings of the session, and what
      // it keeps of them would not show up as heap growth.
      return server.copy ? JSON.parse(JSON.stringify(page)) : page;
    },
  });
  await client.start();
  // Undefined while the store has no messages of the session, which callers comparing with an
  // expected count treat as a loss.
  const rowsInStore = (id: string) =>
    store.getSnapshot().sessionMessages.get(id)?.conversationMessagePositions?.length;
  return { client, server, store, rowsInStore };
}

/** Twenty rows: a question, reasoning, five tool calls (one behind a gate), an answer and the receipt. */
function turnRecords(sessionId: string, acceptedMessageId: string) {
  const turnId = `turn_${acceptedMessageId}`;
  const binding = { accountId: OWNER.accountId, sessionId, acceptedMessageId, turnId };
  // The sentence has 41 characters, so `prose(200)` is five sentences and 205 characters. Lengths
  // should be multiples of 40, because `repeat` drops a fraction.
  const prose = (length: number) => "The tests of **this** module pass again. ".repeat(length / 40);
  // Numbers the events in the order in which the array below is evaluated: `turn-start` is 1 and
  // the first usage 4. Moving an entry renumbers those after it.
  let events = 0;
  const event = (ev: object, localId: string | null = null) => {
    const id = `${turnId}_${++events}`;
    const content = { id, role: "agent", agent: "agent_root", turn: turnId, model: "model", ev };
    return { localId, record: { role: "session", content } };
  };
  // Start and end belong together through the same `call`; the outcome is spread into the end
  // only.
  const toolCall = (call: string, name: string, outcome: object) => [
    event({ t: "tool-call-start", call, name, args: { command: "npm test" } }),
    event({ t: "tool-call-end", call, ...outcome }),
  ];
  // A function, so that both uses in a turn get an id of their own.
  const usage = () => event({ t: "usage", promptTokens: 1000, completionTokens: 100 });
  const question = { role: "user", content: { type: "text", text: prose(200) }, meta: {} };
  // The start and the receipt at the end carry the same binding, which ties both to one accepted
  // message.
  const zodaTurnBinding = { schemaVersion: 1, binding };
  const zodaTurnReceipt = { ...zodaTurnBinding, executionOutcome: "completed" };
  return [
    { localId: `local_${turnId}`, record: question },
    event(
      { t: "turn-start", acceptedMessageId, zodaTurnBinding },
      zodaSessionTurnStartLocalId(acceptedMessageId),
    ),
    event({ t: "text", thinking: true, text: prose(400) }),
    event({ t: "text", text: prose(120) }),
    usage(),
    ...toolCall(`zoda:bash:${turnId}:1`, "zoda_permission", {
      permissions: { result: "approved" },
    }),
    ...[1, 2, 3, 4, 5].flatMap((call) =>
      toolCall(`${turnId}_call${call}`, "znv_bash", { result: prose(800) }),
    ),
    event({ t: "text", text: prose(800) }),
    usage(),
    event(
      { t: "turn-end", status: "completed", zodaTurnReceipt },
      zodaSessionTurnTerminalLocalId(acceptedMessageId),
    ),
  ];
}
