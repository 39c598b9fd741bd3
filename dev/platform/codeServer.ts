/*
 * Keeps each account's defaults, key-value pairs and event log in memory and serves them over HTTP
 * to the account that the request speaks for. Paths outside "/v1/" and unknown routes yield null,
 * and a request without an account gets a 401. A successful write is followed by a message through
 * the hub that says what kind of data changed, not its new value, so clients read it again here.
 * Published events work alike: the log holds the event, and the hub carries its id.
 */
import { isRecord } from "@zanvo/zoda/lib/records";
import type { ControlHub } from "./controlHub";
import type { Service } from "./serve";

export interface CodeServerOptions {
  /** The request's authenticated account id, or null. */
  readonly accountOf: (request: Request) => string | null;
  /** Notified of every write. */
  readonly hub: ControlHub;
}

export interface CodeServer extends Service {
  /** Stores a durable event and notifies the account's clients to read it. */
  publish(accountId: string, event: { readonly type: string; readonly data?: unknown }): void;
}

/**
 * Also the shape of a requested write, where `version` is the version to be replaced and not the
 * new one.
 */
interface StoredValue {
  readonly key: string;
  readonly value: string;
  readonly version: number;
}

interface AccountData {
  defaults: unknown;
  readonly values: Map<string, StoredValue>;
  /**
   * Events are only appended, which lets a position in the list serve as a cursor.
   */
  readonly events: unknown[];
}

/** The "/v1" API through which a client reads and writes its account's data. */
export function createCodeServer({ accountOf, hub }: CodeServerOptions): CodeServer {
  const accounts = new Map<string, AccountData>();

  // Creates the data at first use, so an event can be published before the account has made a
  // request.
  function dataOf(accountId: string): AccountData {
    const data = accounts.get(accountId) ?? { defaults: {}, values: new Map(), events: [] };
    accounts.set(accountId, data);
    return data;
  }

  function invalidate(accountId: string, entityType: string): void {
    hub.send(accountId, { type: "state.invalidate", payload: { topic: "entities", entityType } });
  }

  async function handleRequest(
    request: Request,
    url: URL,
    accountId: string,
  ): Promise<Response | null> {
    const data = dataOf(accountId);
    const route = `${request.method} ${url.pathname}`;
    switch (route) {
      case "POST /v1/realtime/token":
        return Response.json(hub.issueToken(accountId));
      case "GET /v1/events":
        return Response.json(pageOf(data.events, url.searchParams));
      case "GET /v1/account/defaults":
        return Response.json(data.defaults);
      case "PUT /v1/account/defaults":
        // The body is parsed before the assignment, so malformed JSON throws and leaves the old
        // defaults in place.
        data.defaults = await request.json();
        invalidate(accountId, "account-defaults");
        return Response.json(data.defaults);
      case "GET /v1/kv":
        return Response.json({ items: itemsOf(data.values, url.searchParams) });
      case "POST /v1/kv": {
        const response = mutate(data.values, await request.json());
        // A refused write has changed nothing, so there is nothing to read again.
        if (response.ok) invalidate(accountId, "kv");
        return response;
      }
    }
    // Matches a single path segment, so a slash inside a key must arrive encoded: "a%2Fb" reads
    // the key "a/b".
    const key = /^GET \/v1\/kv\/([^/]+)$/.exec(route)?.[1];
    if (key === undefined) return null;
    const stored = data.values.get(decodeURIComponent(key));
    return stored ? Response.json(stored) : Response.json({ error: "not_found" }, { status: 404 });
  }

  return {
    async fetch(request) {
      const url = new URL(request.url);
      if (!url.pathname.startsWith("/v1/")) return null;
      const accountId = accountOf(request);
      return accountId
        ? handleRequest(request, url, accountId)
        : Response.json({ error: "unauthorized" }, { status: 401 });
    },
    publish(accountId, event) {
      const eventId = crypto.randomUUID();
      // Stored before the hub is told, so a client that reacts at once finds the event.
      dataOf(accountId).events.push({ eventId, ...event });
      hub.send(accountId, { type: "domain.event", eventId });
    },
  };
}

/** The cursor is the number of events read so far. */
function pageOf(events: readonly unknown[], query: URLSearchParams): object {
  const start = Number(query.get("cursor") ?? 0);
  // With 250 events and the cursor at 200, the page holds 50 and the next cursor is "250". Reading
  // from there gives an empty page and the same cursor until a new event comes.
  const page = events.slice(start, start + Number(query.get("limit") ?? 200));
  return { events: page, nextCursor: String(start + page.length) };
}

function itemsOf(values: ReadonlyMap<string, StoredValue>, query: URLSearchParams): StoredValue[] {
  const prefix = query.get("prefix") ?? "";
  // A map keeps the place of a key that is overwritten, so the order is that of first creation.
  // The limit applies after the prefix filter.
  return [...values.values()]
    .filter(({ key }) => key.startsWith(prefix))
    .slice(0, Number(query.get("limit") ?? 100));
}

/** Writes all values or none: each names the version that it replaces, -1 for a new key. */
function mutate(values: Map<string, StoredValue>, body: unknown): Response {
  const mutations = isRecord(body) ? body.mutations : undefined;
  if (!Array.isArray(mutations) || !mutations.every(isStoredValue)) {
    return Response.json({ error: "invalid_request" }, { status: 400 });
  }
  const current = ({ key }: StoredValue): StoredValue =>
    values.get(key) ?? { key, value: "", version: -1 };
  // All versions are checked before the first write, and nothing is awaited in between, so no
  // other request can slip in. With version 3 stored, a mutation that names 3 passes and one that
  // names 2 conflicts.
  const conflicts = mutations.filter((mutation) => current(mutation).version !== mutation.version);
  if (conflicts.length > 0) {
    // Each error carries the current value and version, so the client can merge and retry without
    // another read.
    const errors = conflicts.map((conflict) => ({
      ...current(conflict),
      error: "version-mismatch",
    }));
    return Response.json({ success: false, errors }, { status: 409 });
  }
  // A new key goes from -1 to version 0. If a key occurs twice in one request, both entries passed
  // the same check and the later value stays.
  const results = mutations.map(({ key, value, version }) => {
    values.set(key, { key, value, version: version + 1 });
    return { key, version: version + 1 };
  });
  return Response.json({ success: true, results });
}

function isStoredValue(value: unknown): value is StoredValue {
  return (
    isRecord(value) &&
    typeof value.key === "string" &&
    typeof value.value === "string" &&
    typeof value.version === "number"
  );
}
