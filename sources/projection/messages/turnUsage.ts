/** Projects a transcript into its model calls and the start, end and outcome of each turn. */
import { continueList } from "@zanvo/zoda/lib/continuedLists";
import {
  deepEqual,
  isFilledText,
  isRecord,
  recordOrNull,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import type { SessionTurnUsage, TurnUsageEntry, UsageObservation } from "@zanvo/zoda/records/usage";
import { countOrNull, nonBlankString } from "./fieldReaders";
import type { TranscriptRows } from "./sessionEnvelope";
import { zodaUsageSnapshotFromSessionEvent } from "./usageSnapshot";

/** A boundary is undefined until it is seen, and null once it was seen twice: then neither counts. */
interface TurnTally {
  start?: { readonly time: number | null; readonly acceptedMessageId: string | null } | null;
  end?: { readonly time: number | null; readonly outcome: string | null } | null;
  retryNotices: number;
}

/**
 * Makes one pass over the rows: a usage event becomes an observation, while turn boundaries and
 * retry notices only feed the tally of their turn. The tallies become entries after the loop,
 * because a later row can still void a boundary.
 */
export function projectSessionTurnUsage(rows: TranscriptRows): SessionTurnUsage {
  const seenIds = new Set<string>();
  const observations: UsageObservation[] = [];
  const tallies = new Map<string, TurnTally>();
  const tallyOf = (turn: string): TurnTally => {
    const tally = tallies.get(turn) ?? { retryNotices: 0 };
    tallies.set(turn, tally);
    return tally;
  };

  for (const row of rows) {
    // The first row with an id wins. Without this check a repeated row would count its usage
    // twice, and a repeated turn-start would look like a second start and void the turn's start
    // time.
    if (!row || !isFilledText(row.id) || seenIds.has(row.id)) continue;
    seenIds.add(row.id);
    // This is a truthiness test, so a row with seq 0 is passed over like one whose seq is invalid.
    const envelope = countOrNull(row.seq) ? agentEnvelope(row.content) : null;
    const event = recordOrNull(envelope?.ev);
    if (!envelope || !event) continue;
    const turn = nonBlankString(envelope.turn);
    const time = countOrNull(envelope.time);

    const usage = zodaUsageSnapshotFromSessionEvent(event, envelope.model);
    if (usage) {
      // A keepalive call is still observed, but with a null turn, so its tokens are not charged to
      // the turn in its envelope.
      const turnId = usage.callPurpose === "cache-keepalive" ? null : turn;
      observations.push({
        sourceMessageId: row.id,
        seq: row.seq,
        turnId,
        agentId: nonBlankString(envelope.agent),
        timestamp: time ?? countOrNull(row.createdAt),
        usage,
      });
      // Creates the tally if need be, so a turn known only by its usage still gets an entry, with
      // null times and no outcome.
      if (turnId !== null) tallyOf(turnId);
    } else if (turn !== null && isCounted(event)) {
      countEvent(tallyOf(turn), event, time);
    }
  }

  const turns = new Map<string, TurnUsageEntry>();
  for (const [turnId, tally] of tallies) turns.set(turnId, toEntry(turnId, tally));
  return { observations: observations.sort((left, right) => left.seq - right.seq), turns };
}

/** Joins the usage of settled turns with that of the turns after them. */
export function continueTurnUsage(
  before: SessionTurnUsage | undefined,
  after: SessionTurnUsage,
): SessionTurnUsage {
  if (!before) return after;
  return {
    observations: continueList(before.observations, after.observations),
    turns: joinTurns(before.turns, after.turns),
  };
}

type Turns = SessionTurnUsage["turns"];

/** The last join of each map. Most rows change no turn, so the long map need not be copied again. */
const lastJoins = new WeakMap<Turns, { readonly after: Turns; readonly joined: Turns }>();

/**
 * An entry in `after` replaces the whole entry of the same turn in `before`; their fields are not
 * merged.
 */
function joinTurns(before: Turns, after: Turns): Turns {
  const last = lastJoins.get(before);
  // Comparing the values is enough, since each entry holds its own `turnId`. A hit returns the
  // very same map as last time, so callers must not modify it.
  if (last && deepEqual([...last.after.values()], [...after.values()])) return last.joined;
  const joined = new Map([...before, ...after]);
  lastJoins.set(before, { after, joined });
  return joined;
}

/** Unlike the general envelope reader, this one needs the agent's role but no envelope id. */
function agentEnvelope(record: unknown): UnknownRecord | null {
  if (!isRecord(record) || record.role !== "session") return null;
  const content = recordOrNull(record.content);
  // The envelope is either wrapped in a content of type "session", under `data`, or is the content
  // itself.
  const envelope = content?.type === "session" ? recordOrNull(content.data) : content;
  return envelope?.role === "agent" ? envelope : null;
}

function isCounted(event: UnknownRecord): boolean {
  if (event.t === "service") return event.zoda === "provider.retry";
  return event.t === "turn-start" || event.t === "turn-end";
}

function countEvent(tally: TurnTally, event: UnknownRecord, time: number | null): void {
  if (event.t === "turn-start") {
    const acceptedMessageId = nonBlankString(event.acceptedMessageId);
    // Undefined turns into a record at the first start, and into null at the second. A third finds
    // null, not undefined, and leaves it null.
    tally.start = tally.start === undefined ? { time, acceptedMessageId } : null;
  } else if (event.t === "turn-end") {
    tally.end = tally.end === undefined ? { time, outcome: nonBlankString(event.status) } : null;
  } else {
    tally.retryNotices += 1;
  }
}

function toEntry(turnId: string, { start, end, retryNotices }: TurnTally): TurnUsageEntry {
  const startedAt = start?.time ?? null;
  const completedAt = end?.time ?? null;
  // A start at 1000 and an end at 4500 give 3500 ms. An end at 900 gives null, though both times
  // are still reported.
  const timed = startedAt !== null && completedAt !== null && completedAt >= startedAt;
  return {
    turnId,
    startedAt,
    completedAt,
    elapsedMs: timed ? completedAt - startedAt : null,
    outcome: end?.outcome ?? null,
    retryNotices,
    ...(start?.acceptedMessageId ? { acceptedMessageId: start.acceptedMessageId } : {}),
  };
}
