/** A code server in memory whose responses a test can hold back or replace. */
import { type Encryption, encodeBase64 } from "@zanvo/sync";
import { asArray, asRecord, parseJson, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { deferred } from "@zanvo/zoda/testing/deferred";

/**
 * Within a session `seq` starts at 1 and has no gaps, because `append` derives it from the number
 * of rows. Paging relies on this.
 */
export interface StoredRow {
  readonly id: string;
  readonly seq: number;
  readonly localId: string | null;
  readonly createdAt: number;
  readonly content: { readonly t: string; readonly c: string };
}

/**
 * `messages` only grows in place, whereas `row` and `queue` are replaced by new values when they
 * change.
 */
interface StoredSession {
  row: UnknownRecord;
  readonly messages: StoredRow[];
  queue: UnknownRecord[];
}

export interface ReceivedRequest {
  /** The method, a space and the path. */
  readonly line: string;
  readonly body: UnknownRecord;
}

/**
 * Calling `respond` performs the normal handling, including its changes to the server. An
 * interceptor that doesn't call it leaves the server as it was. What it returns becomes the
 * response.
 */
type Interceptor = (respond: () => unknown, request: ReceivedRequest) => unknown;

/** The "ciphertext" of the test client is the record's JSON in base64. */
export const seal = (record: unknown): string =>
  Buffer.from(JSON.stringify(record)).toString("base64");
export const unseal = (ciphertext: unknown): unknown =>
  parseJson(Buffer.from(String(ciphertext), "base64").toString());

/**
 * Carries `status` and `zoda` on the error itself, which is the shape that
 * `SyncClientDeps.fetchJson` promises for its rejections.
 */
export function refusal(status: number, zoda?: string): Error {
  return Object.assign(new Error(`HTTP ${status}`), { status, zoda });
}

/**
 * A request enters through `fetchJson`, which records it, gives a waiting interceptor the chance
 * to take over, and otherwise routes it through `respond`. Tests change the same sessions directly
 * with `append`, `enqueue` and `changeSession`. Messages and queue entries share one id counter,
 * so after `msg_1` the next queue entry is `queued_2`.
 */
export class ScriptedServer {
  readonly sessions = new Map<string, StoredSession>();
  readonly requests: ReceivedRequest[] = [];
  private interceptors: { readonly pattern: RegExp; readonly run: Interceptor }[] = [];
  private nextId = 1;

  constructor(private readonly wrappedKey: string) {}

  /**
   * Wrapping the key is asynchronous, which a constructor cannot await. The key is wrapped once
   * and used for every session whose fields don't replace it.
   */
  static async create(encryption: Encryption): Promise<ScriptedServer> {
    const wrappedKey = await encryption.encryptEncryptionKey(new Uint8Array(32));
    return new ScriptedServer(encodeBase64(wrappedKey));
  }

  /**
   * `fields` is spread last and so overrides the defaults. Adding an id again replaces the
   * session, with an empty transcript and queue.
   */
  addSession(id: string, fields: UnknownRecord = {}): void {
    const row = {
      id,
      active: true,
      createdAt: Date.now(),
      dataEncryptionKey: this.wrappedKey,
      metadata: seal({ title: id }),
      metadataVersion: 1,
      ...fields,
    };
    this.sessions.set(id, { row, messages: [], queue: [] });
  }

  changeSession(id: string, fields: UnknownRecord): void {
    const session = this.session(id);
    session.row = { ...session.row, ...fields };
  }

  /**
   * The record is given in clear and sealed here. The first row of a session gets seq 1.
   */
  append(sessionId: string, record: unknown, localId: string | null = null): StoredRow {
    const { messages } = this.session(sessionId);
    const content = { t: "encrypted", c: seal(record) };
    const id = `msg_${this.nextId++}`;
    const row = { id, seq: messages.length + 1, localId, createdAt: Date.now(), content };
    messages.push(row);
    return row;
  }

  /**
   * Unlike `append`, this stores the content as given, so the caller seals it. Positions come from
   * the shared counter: they rise, but may skip numbers.
   */
  enqueue(sessionId: string, content: unknown, localId: unknown = null): UnknownRecord {
    const position = this.nextId++;
    const entry = { id: `queued_${position}`, localId, content, position, version: 1 };
    this.session(sessionId).queue.push(entry);
    return entry;
  }

  /**
   * An unknown id throws a 404 refusal. Within the async `fetchJson` that becomes a rejected
   * request.
   */
  session(id: string): StoredSession {
    const session = this.sessions.get(id);
    if (!session) throw refusal(404, "session_not_found");
    return session;
  }

  received(pattern: RegExp): ReceivedRequest[] {
    return this.requests.filter(({ line }) => pattern.test(line));
  }

  /** Replaces the handling of the next matching request. */
  next(pattern: RegExp, run: Interceptor): void {
    // The interceptor waits until a matching request arrives, and serves only that one.
    this.interceptors.push({ pattern, run });
  }

  /**
   * The request is still recorded, but since `respond` is not called it changes nothing on the
   * server.
   */
  refuseNext(pattern: RegExp, status: number, zoda?: string): void {
    this.next(pattern, () => Promise.reject(refusal(status, zoda)));
  }

  /** Handles the next matching request at once, but delivers its response only on release. */
  holdNext(pattern: RegExp): () => void {
    const released = deferred();
    // The response is computed before the wait, so it shows the server as it was when the request
    // came in. Rows appended while it is held are missing from it.
    this.next(pattern, (respond) => {
      const response = respond();
      return released.promise.then(() => response);
    });
    return released.resolve;
  }

  /**
   * An arrow function in a field keeps its `this` when it is handed over detached, as the test
   * client does.
   */
  readonly fetchJson = async (path: string, init: RequestInit = {}): Promise<unknown> => {
    const method = init.method ?? "GET";
    const request = { line: `${method} ${path}`, body: asRecord(parseJson(String(init.body))) };
    this.requests.push(request);
    // With several matches the one registered first wins. It is removed before it runs, so a
    // repeated request, even one made meanwhile, gets the next interceptor or the normal handling.
    const interceptor = this.interceptors.find(({ pattern }) => pattern.test(request.line));
    this.interceptors = this.interceptors.filter((other) => other !== interceptor);
    // The clone keeps the client from sharing objects with the server, so neither side's later
    // changes reach the other.
    const respond = () => structuredClone(this.respond(method, path, request.body));
    return interceptor ? interceptor.run(respond, request) : respond();
  };

  private respond(method: string, path: string, body: UnknownRecord): unknown {
    const { pathname, searchParams } = new URL(path, "https://code.example");
    // `/v1/sessions/sess_1/messages` splits into an empty string, `v1`, `sessions`, `sess_1` and
    // `messages`. Dropping three parts leaves the id and the resource, whatever the version
    // prefix.
    const [id, resource, entry] = pathname.split("/").slice(3).map(decodeURIComponent);
    if (!id) return { sessions: [...this.sessions.values()].map(sessionRow) };
    const session = this.session(id);
    if (!resource) return { session: sessionRow(session) };
    if (resource === "queued-messages") return this.respondForQueue(method, id, entry, body);
    if (resource !== "messages") return {};
    if (method === "POST") {
      const posted = asArray(body.messages).map(asRecord);
      return { messages: posted.map((row) => this.accept(id, row)) };
    }
    if (entry === "by-local-id") {
      const message = session.messages.find((row) => row.localId === searchParams.get("local_id"));
      return message ? { message } : { pending: true };
    }
    // Because seq has no gaps, `after_seq` doubles as an array index. With five rows,
    // `after_seq=2` and `limit=2`, three rows are newer: the page holds 3 and 4, and `hasMore` is
    // true.
    const newer = session.messages.slice(Number(searchParams.get("after_seq")));
    const limit = Number(searchParams.get("limit"));
    return { messages: newer.slice(0, limit), hasMore: newer.length > limit };
  }

  private respondForQueue(
    method: string,
    sessionId: string,
    entryId: string | undefined,
    body: UnknownRecord,
  ): unknown {
    const session = this.session(sessionId);
    if (method === "GET") return { messages: session.queue };
    const entry = session.queue.find(({ id }) => id === entryId);
    if (!entry) return { message: this.enqueue(sessionId, body.content, body.localId) };
    // The entry leaves the queue first in all three cases. DELETE ends there, POST moves it into
    // the transcript, and another method puts it back at the end of the array with new content and
    // its old position.
    session.queue = session.queue.filter((other) => other !== entry);
    if (method === "DELETE") return null;
    if (method === "POST") return { message: this.accept(sessionId, entry) };
    session.queue.push({ ...entry, content: body.content, version: 2 });
    return { message: session.queue.at(-1) };
  }

  /**
   * The content arrives sealed and `append` seals what it gets, so it is opened first; otherwise
   * it would be sealed twice.
   */
  private accept(sessionId: string, { content, localId }: UnknownRecord): StoredRow {
    return this.append(sessionId, unseal(content), String(localId));
  }
}

/**
 * Of ten messages the last eight are listed, seq 3 to 10. The stored row is spread last, so a test
 * can override either derived field.
 */
function sessionRow({ row, messages }: StoredSession): UnknownRecord {
  return { lastMessages: messages.slice(-8), lastMessageAt: messages.at(-1)?.createdAt, ...row };
}
