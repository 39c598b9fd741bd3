/** A session's accent colour, derived from its id and from the creation order of the sessions. */
import { getOptionalDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { numberOr } from "@zanvo/zoda/lib/records";
import { compareText } from "@zanvo/zoda/lib/text";
import { SESSION_IDENTITY_COLORS } from "@zanvo/zoda/ui/tokens/colorConstants";
import { useSyncExternalStore } from "react";
import type { MarkedSession } from "./sessionActivity";

export const SESSION_ACCENT_PALETTE = SESSION_IDENTITY_COLORS.accents;

/** A session avoids the colours of this many sessions created just before it. */
const RECENT_COLORS_AVOIDED = 3;

type Sessions = ReadonlyMap<string, MarkedSession> | Readonly<Record<string, MarkedSession>>;

const colorsBySessions = new WeakMap<Sessions, ReadonlyMap<string, string>>();

export function sessionKey(session: MarkedSession): string {
  return String(session.id ?? session.createdAt ?? "");
}

/** Computed once for each collection of sessions that the store hands out. */
export function sessionColours(sessions: Sessions): ReadonlyMap<string, string> {
  let colors = colorsBySessions.get(sessions);
  if (!colors) {
    colors = assignColors(sessions);
    colorsBySessions.set(sessions, colors);
  }
  return colors;
}

export function sessionMarkColor(key: string): string {
  const sessions = getOptionalDefaultZanvoZodaHost()?.store?.getSnapshot?.().sessions;
  return (sessions && sessionColours(sessions).get(key)) ?? ownAccent(key);
}

export function useSessionColor(key: string): string {
  const read = () => sessionMarkColor(key);
  return useSyncExternalStore(subscribeToSessions, read, read);
}

export function sessionAccentColor(session: MarkedSession): string {
  return sessionMarkColor(sessionKey(session));
}

/** The first nine ids never share a colour; later ids keep their own mark colour. */
export function distinctSessionAccents(ids: readonly string[]): ReadonlyMap<string, string> {
  const colors = new Map<string, string>();
  const taken = new Set<string>();
  for (const id of new Set(ids)) {
    const color = firstFreeAccent(sessionMarkColor(id), (accent) => taken.has(accent));
    colors.set(id, color);
    taken.add(color);
  }
  return colors;
}

function subscribeToSessions(listener: () => void): () => void {
  return getOptionalDefaultZanvoZodaHost()?.store?.subscribe(listener) ?? (() => {});
}

function assignColors(sessions: Sessions): ReadonlyMap<string, string> {
  const entries = sessions instanceof Map ? sessions : Object.entries(sessions);
  const oldestFirst = Array.from(entries, ([id, session]) => ({
    id,
    createdAt: numberOr(session.createdAt, 0),
  })).sort((left, right) => left.createdAt - right.createdAt || compareText(left.id, right.id));

  const colors = new Map<string, string>();
  const recent: string[] = [];
  for (const { id } of oldestFirst) {
    const color = firstFreeAccent(ownAccent(id), (accent) => recent.includes(accent));
    colors.set(id, color);
    recent.push(color);
    if (recent.length > RECENT_COLORS_AVOIDED) recent.shift();
  }
  return colors;
}

/** Walks the palette once round from `preferred`, and returns it if every colour is taken. */
function firstFreeAccent(preferred: string, isTaken: (accent: string) => boolean): string {
  const palette: readonly string[] = SESSION_ACCENT_PALETTE;
  const start = palette.indexOf(preferred);
  for (let step = 0; step < palette.length; step += 1) {
    const accent = accentAt(start + step);
    if (!isTaken(accent)) return accent;
  }
  return preferred;
}

/** The other clients compute the same hash, so a session has one colour on every device. */
function ownAccent(key: string): string {
  let hash = 0;
  for (const character of key) hash = (Math.imul(hash, 31) + character.charCodeAt(0)) | 0;
  // A plain multiplication would exceed 2^53 and lose the low bits.
  return accentAt(Math.imul(hash ^ (hash >>> 15), 739982445) >>> 8);
}

function accentAt(position: number): string {
  const palette = SESSION_ACCENT_PALETTE;
  return palette[position % palette.length] ?? palette[0];
}
