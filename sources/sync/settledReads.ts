/**
 * A short-lived cache of finished GET requests ("settled reads"), invalidated by writes and
 * realtime events.
 */
import { currentAccountKey } from "@zanvo/zoda/host/readOwnerScope";
import { isAbortError, raceWithSignal, throwGivenReason } from "@zanvo/zoda/lib/abort";
import {
  type ControlInvalidationEvent,
  isConversationIngestInvalidation,
  subscribeControlInvalidations,
} from "@zanvo/zoda/realtime/controlInvalidation";

/** Reads are grouped by what makes them stale. */
export type SettledReadGroup = "llm" | "account" | "usage" | "memory";

/** Milliseconds, counted from the moment a read completes. */
const GROUP_LIFETIMES: Readonly<Record<SettledReadGroup, number>> = {
  llm: 300_000,
  account: 30_000,
  usage: 30_000,
  memory: 60_000,
};

const EVERY_GROUP = Object.keys(GROUP_LIFETIMES) as SettledReadGroup[];

interface SettledReadEntry {
  readonly group: SettledReadGroup;
  readonly operation: Promise<unknown>;
  /** Null while the read is running. */
  settledAt: number | null;
}

const entries = new Map<string, SettledReadEntry>();

export interface SettledReadOptions<Result> {
  /** Return false to deliver a result to the callers already waiting without caching it. */
  readonly shouldCache?: (result: Result) => boolean;
}

/**
 * Reuses a running or recent read of the same path, server and account; otherwise starts `read`.
 */
export function readSettled<Result>(
  group: SettledReadGroup,
  path: string,
  read: () => Promise<Result>,
  options: SettledReadOptions<Result> = {},
): Promise<Result> {
  const key = `${currentAccountKey()}\0${path}`;
  const known = entries.get(key);
  if (known && isFresh(known, group)) return known.operation as Promise<Result>;

  const operation = read();
  const entry: SettledReadEntry = { group, operation, settledAt: null };
  entries.set(key, entry);
  operation.then(
    (result) => {
      if (entries.get(key) !== entry) return;
      if (options.shouldCache?.(result) === false) entries.delete(key);
      else entry.settledAt = Date.now();
    },
    () => {
      if (entries.get(key) === entry) entries.delete(key);
    },
  );
  return operation;
}

/**
 * Invalidates the given groups, or all of them. Running reads still resolve for their current
 * callers.
 */
export function invalidateSettledReads(groups?: readonly SettledReadGroup[]): void {
  for (const [key, entry] of entries) {
    if (!groups || groups.includes(entry.group)) entries.delete(key);
  }
}

export function settledReadGroup(path: string): SettledReadGroup | null {
  if (isExplicitRefresh(path)) return null;
  if (/^\/v1\/llm\/(?:providers|models)(?:\?|$)/.test(path)) return "llm";
  if (/^\/v1\/(?:integrations|account\/defaults|execution-environments)(?:\?|$)/.test(path)) {
    return "account";
  }
  if (/^\/v1\/(?:usage|analytics\/[^?]+)(?:\?|$)/.test(path)) return "usage";
  return null;
}

/** True when the user explicitly requested a refresh of the models. */
export function isExplicitRefresh(path: string): boolean {
  return /^\/v1\/llm\/models\?(?:.*&)?refresh=true(?:&|$)/.test(path);
}

export function settledGroupsInvalidatedByWrite(path: string): SettledReadGroup[] {
  if (/^\/v1\/(?:integrations|llm|extensions|account\/defaults)(?:[/?]|$)/.test(path)) {
    return ["llm", "account"];
  }
  // The heartbeat is sent every few seconds and changes nothing that is cached here.
  if (/^\/v1\/devices\/self\/heartbeat(?:[/?]|$)/.test(path)) return [];
  if (/^\/v1\/(?:execution-environments|machines|devices)(?:[/?]|$)/.test(path)) {
    return ["account"];
  }
  return [];
}

export function settledGroupsInvalidatedByEvent(
  event: ControlInvalidationEvent,
): SettledReadGroup[] {
  switch (event.topic) {
    case "all":
      return EVERY_GROUP;
    case "memory-pack":
      return isConversationIngestInvalidation(event) ? [] : ["memory"];
    case "analytics":
      return ["usage"];
    case "extensions":
      return ["llm"];
    case "entities":
      return groupsOfEntity(event.entityType);
    default:
      return [];
  }
}

/** An abort ends only this caller's wait: the operation continues, since others may share it. */
export async function raceAbort<Result>(
  operation: Promise<Result>,
  signal?: AbortSignal | null,
): Promise<Result> {
  // Avoid an unhandled rejection if the operation fails after its only caller has aborted.
  operation.catch(() => undefined);
  throwGivenReason(signal);
  try {
    return await raceWithSignal(operation, signal);
  } catch (error) {
    if (isAbortError(error)) throwGivenReason(signal);
    throw error;
  }
}

subscribeControlInvalidations(["analytics", "extensions", "entities", "memory-pack"], (event) =>
  invalidateSettledReads(settledGroupsInvalidatedByEvent(event)),
);

function isFresh({ settledAt }: SettledReadEntry, group: SettledReadGroup): boolean {
  return settledAt === null || Date.now() - settledAt < GROUP_LIFETIMES[group];
}

function groupsOfEntity(entityType: unknown): SettledReadGroup[] {
  switch (typeof entityType === "string" ? entityType.toLowerCase() : "") {
    case "":
    case "integration":
    case "account-defaults":
      return ["llm", "account"];
    case "provider-models":
      return ["llm"];
    case "machine":
    case "execution-environment":
      return ["account"];
    default:
      return [];
  }
}
