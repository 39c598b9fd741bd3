/** Replays the code server's durable event log from a cursor. */
import { dropOldest } from "@zanvo/zoda/lib/collections";
import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";

export interface DurableEvent extends UnknownRecord {
  readonly eventId: string;
}

export interface DurableEventPage {
  readonly events?: unknown;
  readonly nextCursor?: unknown;
}

/** The storage behind a cursor store, such as `localStorage`. */
export type CursorStorage = Pick<Storage, "getItem" | "setItem" | "removeItem">;

/** Persists how far the durable events have been read. */
export interface CursorStore {
  load(): string | null;
  /** A nullish or empty value clears the cursor. */
  persist(cursor: unknown): void;
}

export interface RealtimeSessionOptions {
  fetchEvents(query: {
    readonly cursor: string | null;
    readonly limit: number;
  }): Promise<DurableEventPage | null | undefined>;
  readonly cursorStore?: CursorStore;
  readonly limit?: number;
  readonly onEvent?: (event: DurableEvent) => void;
  /** Called for an invalid or disallowed event, and with the error when `onEvent` throws. */
  readonly onUnknown?: (event: unknown, failure?: unknown) => void;
  /**
   * Called when the server no longer has the events after the cursor, so everything must be
   * refetched.
   */
  readonly onResync?: (info: { readonly reason: "cursor_expired" }) => void;
  readonly allowedTypes?: readonly string[];
  /** Without `allowedTypes`, allows the event types authorized for this application. */
  readonly applicationId?: string;
}

const EXPIRED = { events: [], expired: true, reason: "cursor_expired" } as const;

export type ReplayResult = DurableEventPage | typeof EXPIRED;

export type WakeResult =
  | { readonly applied: true }
  | { readonly applied: false; readonly reason: "duplicate" }
  | ({ readonly applied: false } & typeof EXPIRED);

export interface RealtimeSession {
  /** Fetches and applies one page of events; call again for the next. */
  replay(): Promise<ReplayResult>;
  /** Fetches one page, unless the announced event has already been applied. */
  ingestWake(wake: { readonly eventId?: unknown; readonly payload?: unknown }): Promise<WakeResult>;
  /** True when the event was new and applied. */
  ingestEnvelope(envelope: unknown): boolean;
  getCursor(): string | null;
}

export const AUTHORIZED_EVENT_TYPES_BY_APP: ReadonlyMap<string, readonly string[]> = new Map([
  [
    "app.zanvo-workflow-designer",
    ["execution.updated", "conversation.updated", "message.ingested"],
  ],
]);

const DEFAULT_LIMIT = 200;
/**
 * Concurrent fetches may return the same events, so this many pages of ids are kept to deduplicate.
 */
const REMEMBERED_PAGES = 50;

/** Reads the server's durable events from the cursor onwards and applies each one once. */
export function createRealtimeSession(options: RealtimeSessionOptions): RealtimeSession {
  if (typeof options.fetchEvents !== "function") {
    throw new TypeError("createRealtimeSession requires fetchEvents(query).");
  }
  const { cursorStore = createCursorStore(), limit = DEFAULT_LIMIT } = options;
  const allowedTypes =
    options.allowedTypes ?? AUTHORIZED_EVENT_TYPES_BY_APP.get(options.applicationId ?? "");
  const seen = new Set<string>();

  function remember(eventId: string): void {
    seen.add(eventId);
    dropOldest(seen, limit * REMEMBERED_PAGES);
  }

  function ingestEnvelope(envelope: unknown): boolean {
    if (!isDurableEvent(envelope)) {
      options.onUnknown?.(envelope);
      return false;
    }
    if (seen.has(envelope.eventId)) return false;
    remember(envelope.eventId);
    if (envelope.type && allowedTypes && !allowedTypes.includes(String(envelope.type))) {
      options.onUnknown?.(envelope);
      return false;
    }
    try {
      options.onEvent?.(envelope);
    } catch (failure) {
      options.onUnknown?.(envelope, failure);
    }
    return true;
  }

  async function replay(): Promise<ReplayResult> {
    try {
      const page = await options.fetchEvents({ cursor: cursorStore.load(), limit });
      if (Array.isArray(page?.events)) page.events.forEach(ingestEnvelope);
      const nextCursor = page?.nextCursor ?? null;
      if (nextCursor !== null) cursorStore.persist(nextCursor);
      return page ?? { events: [], nextCursor: cursorStore.load() };
    } catch (failure) {
      if (!isCursorExpired(failure)) throw failure;
      cursorStore.persist(null);
      seen.clear();
      options.onResync?.({ reason: EXPIRED.reason });
      return EXPIRED;
    }
  }

  return {
    replay,
    ingestEnvelope,
    async ingestWake({ eventId, payload }) {
      const announced = eventId || (isRecord(payload) && payload.eventId);
      if (typeof announced === "string" && seen.has(announced)) {
        return { applied: false, reason: "duplicate" };
      }
      const result = await replay();
      return result === EXPIRED ? { applied: false, ...EXPIRED } : { applied: true };
    },
    getCursor: () => cursorStore.load(),
  };
}

/** Storage errors are ignored: at worst the cursor is lost. */
export function createCursorStore({
  storage = createMemoryStorage(),
  key = "zanvo.events.cursor",
}: {
  readonly storage?: CursorStorage;
  readonly key?: string;
} = {}): CursorStore {
  return {
    load() {
      try {
        return storage.getItem(key) || null;
      } catch {
        return null;
      }
    },
    persist(cursor) {
      const text = String(cursor ?? "");
      try {
        if (text) storage.setItem(key, text);
        else storage.removeItem(key);
      } catch {
        // The next page is then fetched from an older cursor, and its events are deduplicated.
      }
    },
  };
}

export function createMemoryStorage(): CursorStorage {
  const items = new Map<string, string>();
  return {
    getItem: (key) => items.get(key) ?? null,
    setItem: (key, value) => {
      items.set(key, String(value));
    },
    removeItem: (key) => {
      items.delete(key);
    },
  };
}

function isDurableEvent(envelope: unknown): envelope is DurableEvent {
  return isRecord(envelope) && typeof envelope.eventId === "string" && envelope.eventId !== "";
}

function isCursorExpired(failure: unknown): boolean {
  if (!isRecord(failure)) return false;
  const { status, zoda, problem } = failure;
  return (
    status === 410 ||
    zoda === EXPIRED.reason ||
    (isRecord(problem) && problem.error === EXPIRED.reason)
  );
}
