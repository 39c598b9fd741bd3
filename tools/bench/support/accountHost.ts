/** A code host that is signed in to an account whose server lies in memory. */
import { setTimeout as delay } from "node:timers/promises";
import { Encryption } from "@zanvo/sync";
import { bootstrapStandaloneZanvoZodaHost } from "@zanvo/zoda/codeHost/hostBootstrap";
import { createListeners } from "@zanvo/zoda/lib/store";
import { ACCOUNT_KEY, type EncryptedSession } from "./encryptedSessions";

const SERVER_URL = "https://code.example";
const ACCOUNT_ID = "acct_1";
/** A good connection. */
const RESPONSE_MS = 20;
const PREVIEW_ROWS = 8;

/**
 * The host reaches its server only through the fetch function and the two listener lists below. A
 * caller opens the account, may then raise row counts and send updates or events, and closes it at
 * the end. The list of requests grows until the caller empties it.
 */
export function createAccountHost(sessions: readonly EncryptedSession[]) {
  /** How many rows of a session exist; all of them unless set. */
  const rowCounts = new Map<string, number>();
  const requests: string[] = [];
  const updates = createListeners<[unknown]>();
  const events = createListeners<[unknown]>();

  // An unset count is undefined, and a slice with that end takes all rows. The count is looked up
  // on each call, so a raised one shows in the next answer.
  const rowsOf = ({ id, rows }: EncryptedSession) => rows.slice(0, rowCounts.get(id));
  const toRow = (session: EncryptedSession) => {
    const { id, dataEncryptionKey, metadata } = session;
    // At most the last 8 rows. A session without rows has no last message, and JSON leaves that
    // field out.
    const lastMessages = rowsOf(session).slice(-PREVIEW_ROWS);
    return {
      id,
      dataEncryptionKey,
      metadata,
      metadataVersion: 1,
      active: true,
      createdAt: 1,
      lastMessageAt: lastMessages.at(-1)?.createdAt,
      lastMessages,
    };
  };
  // Serialized once in advance, so that a request for the list costs no work while a benchmark is
  // timing. Later changes to the row counts don't alter it.
  const list = JSON.stringify({ sessions: sessions.map(toRow) });
  const respond = ({ pathname, searchParams }: URL): string => {
    if (pathname === "/v1/sessions") return list;
    // "/v1/sessions/open/messages" splits into an empty part, "v1", "sessions", "open" and
    // "messages", so the id is at index 3.
    const session = sessions.find(({ id }) => pathname.split("/")[3] === id);
    if (!session || pathname.includes("by-local-id")) return JSON.stringify({ pending: true });
    if (!pathname.endsWith("/messages")) return JSON.stringify({ session: toRow(session) });
    // The sequence number serves as a count of rows to skip, which requires rows numbered from 1
    // without gaps. With 100 rows, 20 to skip and a limit of 50, the answer holds 50 of the
    // remaining 80 and says there are more.
    const rows = rowsOf(session).slice(Number(searchParams.get("after_seq")));
    const messages = rows.slice(0, Number(searchParams.get("limit")));
    return JSON.stringify({ messages, hasMore: messages.length < rows.length });
  };

  const { host, dispose } = bootstrapStandaloneZanvoZodaHost({
    serverPersistence: true,
    serverUrl: SERVER_URL,
    accessToken: "token",
    accountContentKey: ACCOUNT_KEY,
    syncCrypto: Encryption,
    syncUpdates: {
      create: () => ({ onUpdate: updates.subscribe, onEphemeral: events.subscribe }),
    },
    async fetchImpl(url) {
      const address = new URL(String(url), SERVER_URL);
      // Noted before the delay, so requests still waiting for their answer count too.
      requests.push(address.pathname);
      await delay(RESPONSE_MS);
      return new Response(respond(address), { headers: { "Content-Type": "application/json" } });
    },
  });
  host.ui = { ...host.ui, accountSession: { accountId: ACCOUNT_ID, serverUrl: SERVER_URL } };
  return {
    host,
    requests,
    rowCounts,
    sendUpdate: (body: object) => updates.emit({ body }),
    sendEvent: events.emit,

    /** What the account runtime does once the account is unlocked. */
    async open(): Promise<void> {
      // These rows carry no message previews; the session list requested below does.
      const rows = sessions.map((session) => ({ ...toRow(session), lastMessages: undefined }));
      const bootstrap = { authSchema: 3, accountId: ACCOUNT_ID, machines: [], workspaces: [] };
      await host.hydrateAccountBootstrap({ ...bootstrap, sessions: rows }, ACCOUNT_ID);
      // Not awaited, so opening ends while the list is still on its way.
      void host.sessions.refreshSessions();
    },
    close(): void {
      host.clearAccountData();
      dispose();
    },
  };
}
