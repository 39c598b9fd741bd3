/** For each account, the activity time up to which each session counts as read. */
import { activeAccountId, getOptionalDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { asRecord, deepEqual, isFiniteNumber, lookUp, parseJson } from "@zanvo/zoda/lib/records";
import { createListeners } from "@zanvo/zoda/lib/store";
import { readStoredText, writeStoredText } from "@zanvo/zoda/platform/webStorage";
import { accountScopedStorageKey } from "@zanvo/zoda/storage/accountScopedStorage";
import { createContext, useContext, useState, useSyncExternalStore } from "react";
import type { MarkedSession } from "./sessionActivity";

export type SessionReadMarkers = Readonly<Record<string, number>>;

const STORAGE_KEY = "zanvo-code:session-read:v1";
const MAX_MARKERS = 1000;
const NO_MARKERS: SessionReadMarkers = Object.freeze({});

const markersByAccount = new Map<string, SessionReadMarkers>();
const listeners = createListeners<[]>();

export const subscribeSessionReadState = listeners.subscribe;

/** Lets a screen force sessions to show as unread. */
export const SessionUnreadContext = createContext<(session: MarkedSession) => boolean>(() => false);

export function sessionActivityMarker(session: MarkedSession): number {
  return session.lastMessageAt ?? session.updatedAt ?? session.createdAt ?? 0;
}

export function getSessionReadMarkers(
  accountId: string | null = activeAccountId(),
): SessionReadMarkers {
  if (!accountId) return NO_MARKERS;
  let markers = markersByAccount.get(accountId);
  if (!markers) {
    markers = loadMarkers(accountId);
    markersByAccount.set(accountId, markers);
  }
  return markers;
}

/** A marker never moves backwards. */
export function markSessionRead(
  sessionId: string,
  marker: number,
  accountId: string | null = activeAccountId(),
): void {
  if (!accountId || !sessionId || !isFiniteNumber(marker)) return;
  const current = getSessionReadMarkers(accountId);
  if ((lookUp(current, sessionId) ?? -Infinity) >= marker) return;
  commit(accountId, capMarkers({ ...current, [sessionId]: marker }));
}

/** Records sessions seen for the first time as read, so that only later activity is unread. */
export function rememberSessionBaselines(
  sessions: readonly MarkedSession[],
  accountId: string | null = activeAccountId(),
): void {
  if (!accountId) return;
  const current = getSessionReadMarkers(accountId);
  const added = new Map<string, number>();
  for (const session of sessions) {
    if (session.id && !Object.hasOwn(current, session.id)) {
      added.set(session.id, sessionActivityMarker(session));
    }
  }
  if (added.size === 0) return;
  commit(accountId, capMarkers({ ...current, ...Object.fromEntries(added) }, added));
}

export function isSessionUnread(
  session: MarkedSession,
  markers: SessionReadMarkers,
  activeSessionId: string | null,
): boolean {
  if (!session.id || session.id === activeSessionId) return false;
  const marker = lookUp(markers, session.id);
  return marker !== undefined && sessionActivityMarker(session) > marker;
}

export function useSessionReadMarkers(scopeId?: string | null): SessionReadMarkers {
  const read = () => getSessionReadMarkers(scopeId ?? null);
  return useSyncExternalStore(subscribeSessionReadState, read, read);
}

export function useSessionUnread(session: MarkedSession, unread?: boolean): boolean {
  const [scopeId] = useState(
    () => activeAccountId() ?? getOptionalDefaultZanvoZodaHost()?.ui?.localStateScopeId,
  );
  const markers = useSessionReadMarkers(scopeId);
  const isForcedUnread = useContext(SessionUnreadContext);
  return unread ?? (isForcedUnread(session) || isSessionUnread(session, markers, null));
}

function loadMarkers(accountId: string): SessionReadMarkers {
  const key = storageKey(accountId);
  const stored = key && readStoredText("local", key);
  if (!stored) return NO_MARKERS;
  return Object.fromEntries(
    Object.entries(asRecord(parseJson(stored))).filter(
      (entry): entry is [string, number] => entry[0] !== "" && isFiniteNumber(entry[1]),
    ),
  );
}

/**
 * Forgets the sessions read longest ago. New baselines lose a tie: if they displaced an equal
 * marker, the two would swap places on every call and a list that records baselines would loop.
 */
function capMarkers(
  markers: SessionReadMarkers,
  newBaselines?: ReadonlyMap<string, number>,
): SessionReadMarkers {
  const entries = Object.entries(markers);
  if (entries.length <= MAX_MARKERS) return markers;
  const seniority = (id: string) => (newBaselines?.has(id) ? 0 : 1);
  const forgotten = new Set(
    [...entries]
      .sort((left, right) => left[1] - right[1] || seniority(left[0]) - seniority(right[0]))
      .slice(0, entries.length - MAX_MARKERS),
  );
  return Object.fromEntries(entries.filter((entry) => !forgotten.has(entry)));
}

function commit(accountId: string, markers: SessionReadMarkers): void {
  // The cap may have removed exactly what was added.
  if (deepEqual(markers, getSessionReadMarkers(accountId))) return;
  markersByAccount.set(accountId, markers);
  const key = storageKey(accountId);
  if (key) writeStoredText("local", key, JSON.stringify(markers));
  listeners.emit();
}

function storageKey(accountId: string): string | null {
  try {
    return accountScopedStorageKey(STORAGE_KEY, accountId);
  } catch {
    // An id with a lone surrogate cannot be encoded; its markers stay in memory.
    return null;
  }
}
