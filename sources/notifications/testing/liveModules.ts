/*
 * Replaces the two live native modules with in-memory fakes that parse the JSON they are given and
 * keep it in one shared state object for assertions. Snapshots flow in through show and
 * setSnapshot; user actions flow back when press queues them, emits an event, and the code under
 * test drains the queue.
 */
import { createListeners } from "@zanvo/zoda/lib/store";
import { memoryLiveModules } from "@zanvo/zoda/platform/liveModules/index.memory";
import type { LiveNotificationModule } from "@zanvo/zoda/platform/liveModules/liveModuleTypes";
import type { ZanvoLiveSnapshot } from "../live/liveTypes";

export type FakeLiveModules = ReturnType<typeof installLiveModules>;

/** Installs both native modules and records what reaches them. */
export function installLiveModules() {
  const events = createListeners<[]>();
  const actions: object[] = [];
  const state = {
    /** What the summary notification shows now. */
    summary: null as ZanvoLiveSnapshot | null,
    summaries: [] as ZanvoLiveSnapshot[],
    surfaces: [] as ZanvoLiveSnapshot[],
    openedLinks: [] as string[],
  };
  const notification: LiveNotificationModule = {
    async show(json) {
      state.summary = JSON.parse(json);
      // Parsed a second time, so the history entry and the current summary are separate objects.
      state.summaries.push(JSON.parse(json));
    },
    async cancel() {
      state.summary = null;
    },
    // splice(0) empties the queue as it reads it, so a second drain without a new press returns
    // "[]".
    drainPendingActions: async () => JSON.stringify(actions.splice(0)),
    addListener: (_event, listener) => ({ remove: events.subscribe(listener) }),
  };
  memoryLiveModules.notification = notification;
  memoryLiveModules.surfaces = {
    setSnapshot: async (json) => state.surfaces.push(JSON.parse(json)),
    async openAppLink(link) {
      state.openedLinks.push(link);
      return true;
    },
  };
  return Object.assign(state, {
    notification,
    /** The user acts on the summary. */
    press(...pressed: object[]): void {
      // Actions are queued before the event goes out, because a listener may drain at once.
      actions.push(...pressed);
      events.emit();
    },
  });
}
