/** Feed events for what changed between two snapshots of the account. */
import { lookUp } from "@zanvo/zoda/lib/records";
import { type ActivityFeedEvent, withProject } from "./activityEvents";

type LabelsById = Readonly<Record<string, string>>;

interface JournalSession {
  readonly title: string;
  readonly project?: string | null;
  readonly archived?: boolean;
}

/** A part is absent while it is not loaded, and then reports no changes. */
export interface ActivityJournalSnapshot {
  readonly offlineMachines?: LabelsById;
  readonly exhaustedProviders?: LabelsById;
  readonly sessions?: Readonly<Record<string, JournalSession>>;
}

/**
 * An event before it is stamped: `journalChanges` adds the time and builds the id from that time
 * and the `key`.
 */
type Change = Omit<ActivityFeedEvent, "id" | "at"> & { readonly key: string };

const CONDITIONS = {
  machine: { began: "went offline", tone: "failed", ended: "is back online" },
  provider: { began: "is out of usage", tone: "attention", ended: "has usage again" },
} as const;

/**
 * The time is part of the id, so a machine that goes offline twice gives two distinct events.
 * Within one call the kind of change and the record's id keep the keys apart, as in
 * `journal:7:machine-off:m1`.
 */
export function journalChanges(
  previous: ActivityJournalSnapshot,
  next: ActivityJournalSnapshot,
  at: number,
): ActivityFeedEvent[] {
  return [
    ...conditionChanges("machine", previous.offlineMachines, next.offlineMachines),
    ...conditionChanges("provider", previous.exhaustedProviders, next.exhaustedProviders),
    ...sessionChanges(previous.sessions, next.sessions),
  ].map(({ key, ...change }) => ({ id: `journal:${at}:${key}`, at, ...change }));
}

function conditionChanges(
  kind: keyof typeof CONDITIONS,
  previous: LabelsById | undefined,
  next: LabelsById | undefined,
): Change[] {
  // Without this guard, a part that has just loaded would report each of its entries as a new
  // outage, and one that is unloaded would report them all as recovered.
  if (!previous || !next) return [];
  const { began, tone, ended } = CONDITIONS[kind];
  const change = (key: string, text: string, changeTone: Change["tone"]): Change => ({
    key,
    kind,
    text,
    tone: changeTone,
    target: null,
  });
  // An id only in the new snapshot is a condition that began; an id only in the old one has ended.
  return [
    ...onlyIn(next, previous).map(([id, label]) =>
      change(`${kind}-on:${id}`, `${label} ${began}`, tone),
    ),
    ...onlyIn(previous, next).map(([id, label]) =>
      change(`${kind}-off:${id}`, `${label} ${ended}`, "success"),
    ),
  ];
}

/**
 * Compares ids alone, so a renamed machine is no change. Testing own keys keeps an id such as
 * "constructor" from seeming present in each record.
 */
function onlyIn(labels: LabelsById, others: LabelsById): [string, string][] {
  return Object.entries(labels).filter(([id]) => !Object.hasOwn(others, id));
}

/**
 * Walks the previous sessions, so one that is only in the next snapshot reports nothing here.
 */
function sessionChanges(
  previous: ActivityJournalSnapshot["sessions"],
  next: ActivityJournalSnapshot["sessions"],
): Change[] {
  if (!previous || !next) return [];
  return Object.entries(previous).flatMap(([id, before]): Change[] => {
    const after = lookUp(next, id);
    // The title comes from the earlier record, the only one left when the session was deleted.
    const common = { kind: "session", text: before.title, tone: "neutral" } as const;
    if (!after) {
      const detail = withProject("Session deleted", before.project);
      return [{ ...common, key: `deleted:${id}`, detail, target: null }];
    }
    // Only the step from not archived to archived counts. A session that stays archived or is
    // brought back gives no event.
    if (!after.archived || before.archived) return [];
    const detail = withProject("Session archived", before.project);
    return [
      { ...common, key: `archived:${id}`, detail, target: { type: "session", sessionId: id } },
    ];
  });
}
