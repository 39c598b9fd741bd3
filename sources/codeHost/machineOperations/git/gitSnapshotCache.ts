import { dropOldest } from "@zanvo/zoda/lib/collections";
import type { GitSnapshot } from "@zanvo/zoda/records/git";

const SNAPSHOT_LIFETIME_MS = 5000;
const MAX_SNAPSHOTS = 32;

export interface GitSnapshotCache {
  /** A fresh read never takes a stored snapshot, nor a load that was not itself started fresh. */
  read(sessionId: string, fresh?: boolean): Promise<GitSnapshot>;
  /** Also disowns the loads in flight, since they may have read the old state. */
  clear(): void;
}

/** Shares one load per session and reuses its result for a few seconds. */
export function createGitSnapshotCache(
  load: (sessionId: string) => Promise<GitSnapshot>,
): GitSnapshotCache {
  const loading = new Map<
    string,
    { readonly promise: Promise<GitSnapshot>; readonly fresh: boolean }
  >();
  /** Oldest first. */
  const loaded = new Map<string, { readonly snapshot: GitSnapshot; readonly loadedAt: number }>();

  function remember(sessionId: string, snapshot: GitSnapshot): void {
    loaded.delete(sessionId);
    loaded.set(sessionId, { snapshot, loadedAt: Date.now() });
    dropOldest(loaded, MAX_SNAPSHOTS);
  }

  function start(sessionId: string, fresh: boolean): Promise<GitSnapshot> {
    const isRegistered = (): boolean => loading.get(sessionId)?.promise === promise;
    const promise: Promise<GitSnapshot> = load(sessionId)
      .then((snapshot) => {
        if (isRegistered()) remember(sessionId, snapshot);
        return snapshot;
      })
      .finally(() => {
        if (isRegistered()) loading.delete(sessionId);
      });
    loading.set(sessionId, { promise, fresh });
    return promise;
  }

  async function readFresh(sessionId: string): Promise<GitSnapshot> {
    const earlier = loading.get(sessionId);
    if (earlier && !earlier.fresh) await earlier.promise.catch(() => undefined);
    const current = loading.get(sessionId);
    return current?.fresh ? current.promise : start(sessionId, true);
  }

  return {
    async read(sessionId, fresh = false) {
      if (fresh) return readFresh(sessionId);
      const inFlight = loading.get(sessionId);
      if (inFlight) return inFlight.promise;
      const stored = loaded.get(sessionId);
      if (stored && Date.now() - stored.loadedAt <= SNAPSHOT_LIFETIME_MS) return stored.snapshot;
      loaded.delete(sessionId);
      return start(sessionId, false);
    },
    clear() {
      loading.clear();
      loaded.clear();
    },
  };
}
