import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";

export interface DurableEvent extends UnknownRecord {
  readonly eventId: string;
}

export interface DurableEventPage {
  readonly events?: unknown;
  readonly nextCursor?: unknown;
}

/** What a cursor store keeps its text in; the page's own string stores fit. */
export type CursorStorage = Pick<Storage, "getItem" | "setItem" | "removeItem">;

/** How far the durable events have been read. */
export interface CursorStore {
  load(): string | null;
  /** Nothing, or empty text, forgets the cursor. */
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
  /** Hears of every event that was not applied; with the failure, when `onEvent` failed. */
  readonly onUnknown?: (event: unknown, failure?: unknown) => void;
  /** The server no longer has the events after the cursor: everything has to be read again. */
  readonly onResync?: (info: { readonly reason: "cursor_expired" }) => void;
  readonly allowedTypes?: readonly string[];
  /** Stands for the event types of that application, where `allowedTypes` names none. */
  readonly applicationId?: string;
}

const EXPIRED = { events: [], expired: true, reason: "cursor_expired" } as const;

export type ReplayResult = DurableEventPage | typeof EXPIRED;

export type WakeResult =
  | { readonly applied: true }
  | { readonly applied: false; readonly reason: "duplicate" }
  | ({ readonly applied: false } & typeof EXPIRED);

export interface RealtimeSession {
  /** Reads one page of events; those beyond it come with the next call. */
  replay(): Promise<ReplayResult>;
  /** Reads one page, unless the event that the server announces was applied before. */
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
/** Pages read side by side may bring events again, so the newest ids are kept for this many pages. */
const REMEMBERED_PAGES = 50;

/** Reads the server's durable events from a cursor on and applies each of them once. */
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
    for (const oldest of seen) {
      if (seen.size <= limit * REMEMBERED_PAGES) break;
      seen.delete(oldest);
    }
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

/** A storage that fails costs the cursor, never the caller. */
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
        // The next page is then read from an older cursor, and its events are known.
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
