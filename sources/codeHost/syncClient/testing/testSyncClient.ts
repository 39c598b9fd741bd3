/** A sync client with a real store, on a scripted server and fake timers. */
import { AES256Encryption, decodeUTF8, Encryption, encodeUTF8 } from "@zanvo/sync";
import { parseJson } from "@zanvo/zoda/lib/records";
import { createListeners } from "@zanvo/zoda/lib/store";
import type { SyncReconnect } from "@zanvo/zoda/realtime/syncUpdateTransport";
import { createStandaloneZanvoZodaStore } from "@zanvo/zoda/store/zodaStore";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { onTestFinished, vi } from "vitest";
import { createStandaloneSyncClient } from "../syncClient";
import type { SyncClientDeps } from "../syncClientTypes";
import { resetTranscriptPriority } from "../transcripts/transcriptPriority";
import { ScriptedServer } from "./scriptedServer";

/**
 * These patterns are matched against the method and path of a request. `LIST` is anchored at its
 * end so that it leaves out single sessions, and `PAGE` needs the query right after `/messages`,
 * which leaves out lookups by local id.
 */
export const SESSION = "sess_1";
export const LIST = /^GET \/v1\/sessions$/;
export const REFRESH = /^GET \/v1\/sessions\//;
export const PAGE = /^GET .*\/messages\?/;
export const LOOKUP = /by-local-id/;
const SERVER_URL = "https://code.example";

/** Runs everything that is due within the time. */
export const advance = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);

/**
 * The encryptions and the wrapped key are made before the clock is faked, and the AES spies are in
 * place before the client exists. Nothing is started: the caller adds sessions and calls `start`.
 */
export async function createTestSyncClient(overrides: Partial<SyncClientDeps> = {}) {
  const accountKey = new Uint8Array(32).fill(7);
  const encryption = await Encryption.create(accountKey);
  const server = await ScriptedServer.create(encryption);
  // The first `create` call yields `encryption`, the second a separate object with the same
  // account key, and later calls the first one again. A restarted client therefore gets a
  // different instance.
  const spareEncryptions = [encryption, await Encryption.create(accountKey)];
  storeRecordsInClear();
  vi.useFakeTimers();

  const store = createStandaloneZanvoZodaStore();
  const owner = { accountId: "acct_1", serverUrl: SERVER_URL, hostScopeId: "read-host-1" };
  const hub = createTestHub();
  const deps = {
    store,
    // The scope is built anew on each call, so it follows the store's current epoch and any change
    // a test makes to `owner`.
    readCurrentOwnerScope: () => ({ ...owner, runtimeEpoch: store.getSnapshot().accountEpoch }),
    fetchJson: server.fetchJson,
    fetchJsonForIdentity: (_identity, path, init) => server.fetchJson(path, init),
    getAuthenticatedAccountId: () => owner.accountId,
    getAccessToken: async () => "token",
    getServerUrl: () => owner.serverUrl,
    getAccountContentKey: async () => accountKey,
    crypto: { create: vi.fn(async () => spareEncryptions.shift() ?? encryption) },
    updateTransport: { create: () => hub.transport },
    deliverSessionNotification: vi.fn(),
    dismissSessionNotification: vi.fn(),
    deliverAccountNotification: vi.fn(),
    onError: vi.fn(),
  } satisfies SyncClientDeps;
  // Overrides reach the client only. The returned `deps` still holds the defaults, so a test that
  // overrides a mock must keep its own reference to it.
  const client = createStandaloneSyncClient({ ...deps, ...overrides });
  // The client is stopped while the clock is still fake, the one its timers were made on.
  // Transcript priority is module state and would otherwise carry over into the next test.
  onTestFinished(() => {
    client.stop();
    resetTranscriptPriority();
    vi.useRealTimers();
    vi.restoreAllMocks();
  });

  const transcript = (id = SESSION) => store.getSnapshot().sessionMessages.get(id);
  return {
    client,
    server,
    store,
    hub,
    deps,
    owner,
    encryption,
    transcript,
    session: (id = SESSION) => store.getSnapshot().sessions.get(id),
    sessionIds: () => [...store.getSnapshot().sessions.keys()],
    texts: (id = SESSION) => transcript(id)?.messages.map(({ text }) => text),
    /** What the host does when an account is closed. */
    clearAccount(): void {
      // The client stops before the store is emptied, so that it has dropped its own state by the
      // time the account's data goes.
      client.stop();
      store.getSnapshot().clearAccountData();
    },
  };
}

export type TestSyncClient = Awaited<ReturnType<typeof createTestSyncClient>>;

/** A client that has listed one session. */
export async function startTestSyncClient(sessionFields = {}) {
  const test = await createTestSyncClient();
  test.server.addSession(SESSION, sessionFields);
  await test.client.start();
  // Emptying the array in place drops the requests made by `start`, so a test counts only those it
  // causes itself.
  test.server.requests.length = 0;
  return test;
}

export const userText = (text: string) => ({ role: "user", content: { type: "text", text } });

/**
 * The counter belongs to the module, so envelope ids stay unique across the clients of a test
 * file.
 */
let nextEnvelopeId = 1;
export const agentEvent = (ev: object, turn = "turn_1") => ({
  role: "session",
  content: { id: `event_${nextEnvelopeId++}`, role: "agent", agent: "agent_root", turn, ev },
});

export const agentText = (text: string) => agentEvent({ t: "text", text });

/**
 * Stands in for the realtime transport: the client subscribes through `transport`, and tests emit
 * through the other functions.
 */
function createTestHub() {
  const updates = createListeners<[unknown]>();
  const events = createListeners<[unknown]>();
  const reconnects = createListeners<[SyncReconnect | undefined]>();
  // Awaiting an emit also runs the timers that are due at once and the promise work around them,
  // so a test can check the outcome right after. Later timers still need `advance`.
  const thenAdvance =
    <Value>(emit: (value: Value) => void) =>
    async (value: Value): Promise<void> => {
      emit(value);
      await advance();
    };
  return {
    transport: {
      onUpdate: updates.subscribe,
      onEphemeral: events.subscribe,
      onReconnect: reconnects.subscribe,
      start: vi.fn(),
      stop: vi.fn(),
    },
    update: thenAdvance((body: object) => updates.emit({ body })),
    ephemeral: thenAdvance<object>(events.emit),
    // A reconnect states that its session activity is authoritative, while `poll` notifies the
    // same listeners without a value.
    reconnect: () => thenAdvance(reconnects.emit)({ authoritativeSessionActivity: true }),
    poll: () => thenAdvance(reconnects.emit)(undefined),
  };
}

/** Real AES runs on another thread, where fake timers cannot wait for it. tests/sessions covers it. */
function storeRecordsInClear(): void {
  // Spying on the prototype covers each AES instance, whichever encryption created it.
  vi.spyOn(AES256Encryption.prototype, "encrypt").mockImplementation(async (records) =>
    records.map((record) => encodeUTF8(JSON.stringify(record))),
  );
  vi.spyOn(AES256Encryption.prototype, "decrypt").mockImplementation(readClearRecords);
}

async function readClearRecords(sealed: readonly Uint8Array[]): Promise<unknown[]> {
  // A record that parses to nothing becomes null, so the result keeps one entry per input, in the
  // same order.
  return sealed.map((bytes) => parseJson(decodeUTF8(bytes)) ?? null);
}

/** Makes the next decryption wait until the returned function is called. */
export function holdNextDecryption(): () => void {
  // Only the next call is held, and the ones after it decrypt at once. The spy must already be
  // installed, so create the test client first.
  const released = deferred();
  vi.mocked(AES256Encryption.prototype.decrypt).mockImplementationOnce((sealed) =>
    released.promise.then(() => readClearRecords(sealed)),
  );
  return released.resolve;
}
