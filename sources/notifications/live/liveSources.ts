/** What the live summary shows besides code sessions: the drawer's feed and folded notifications. */
import { currentAccountKey } from "@zanvo/zoda/host/readOwnerScope";
import { createListeners } from "@zanvo/zoda/lib/store";
import type { ZanvoLiveActivityEntry, ZanvoLiveProject, ZanvoLiveRun } from "./liveTypes";

const MAX_RECORDED_ENTRIES = 20;

export interface ZanvoLiveDrawerFeed {
  readonly runs: readonly ZanvoLiveRun[];
  readonly activity: readonly ZanvoLiveActivityEntry[];
  readonly projects: readonly ZanvoLiveProject[];
  readonly privateProjectIds: ReadonlySet<string>;
}

const EMPTY_FEED: ZanvoLiveDrawerFeed = {
  runs: [],
  activity: [],
  projects: [],
  privateProjectIds: new Set(),
};

let feed = EMPTY_FEED;
let recorded: readonly ZanvoLiveActivityEntry[] = [];
/**
 * The account that `recorded` belongs to.
 */
let recordedFor: string | null = null;
let version = 0;
let listeners = createListeners<[]>();

export function getZanvoLiveDrawerFeed(): ZanvoLiveDrawerFeed {
  return feed;
}

export function setZanvoLiveDrawerFeed(members: Partial<ZanvoLiveDrawerFeed>): void {
  // Members left out keep their earlier values. Listeners are notified even if nothing differs.
  feed = { ...feed, ...members };
  notify();
}

/** Newest first. Entries of an earlier account or server are dropped. */
export function getRecordedZanvoLiveActivity(): readonly ZanvoLiveActivityEntry[] {
  const owner = currentAccountKey();
  // An account switch is noticed only here, on the next read or record, and it raises neither the
  // version nor an event.
  if (owner !== recordedFor) recorded = [];
  recordedFor = owner;
  return recorded;
}

export function recordZanvoLiveActivity(entry: ZanvoLiveActivityEntry): void {
  // Read through the getter so that entries of an earlier account are gone before the new one is
  // added.
  const entries = getRecordedZanvoLiveActivity();
  // The first entry with an id stays; a repeat neither updates it nor notifies.
  if (entries.some(({ id }) => id === entry.id)) return;
  // Sorted before the cut, so a late entry older than twenty others is dropped at once.
  recorded = [entry, ...entries].sort((a, b) => b.at - a.at).slice(0, MAX_RECORDED_ENTRIES);
  notify();
}

export function forgetRecordedZanvoLiveActivity(): void {
  if (recorded.length === 0) return;
  recorded = [];
  notify();
}

export function getZanvoLiveSourcesVersion(): number {
  return version;
}

export function subscribeZanvoLiveSources(listener: () => void): () => void {
  return listeners.subscribe(listener);
}

export function resetZanvoLiveSourcesForTests(): void {
  feed = EMPTY_FEED;
  recorded = [];
  version = 0;
  listeners = createListeners();
}

function notify(): void {
  // Raised before the event, so a listener that reads the version sees the new one.
  version += 1;
  listeners.emit();
}
