/** Runs the live summary for as long as it is mounted. It renders nothing. */
import { setZanvoLiveDrawerFeed } from "@zanvo/zoda/notifications/live/liveSources";
import { useBackgroundTaskSnapshot } from "@zanvo/zoda/sync/backgroundTasks";
import { useEffect, useRef } from "react";
import { routeZanvoLiveQuickAsk, watchMobileDrawerAskForPendingText } from "../drawer/askRouting";
import { useShiftDrawerPiFacts } from "../drawer/piFacts";
import { useShiftDrawerRunProgress } from "../drawer/runProgress";
import { useShiftDrawerFlow } from "../drawer/shiftDrawerFlow";
import { useSuiteTaskQueue } from "../tasks/suiteTaskHooks";
import { buildZanvoLiveDrawerFeed, zanvoLivePrivateProjectIds } from "./liveDrawerFeed";
import { registerZanvoLiveQuickAsk } from "./liveQuickAsk";
import { useZanvoLiveSnapshot, type ZanvoLiveSnapshotOptions } from "./useZanvoLiveSnapshot";

/**
 * One shared array keeps the same identity across renders. A literal `[]` in the hook would hand
 * `useShiftDrawerRunProgress` a new value on each render while there is no flow.
 */
const NONE: readonly never[] = [];

export default function ZanvoLiveBridge(options: ZanvoLiveSnapshotOptions): null {
  useZanvoLiveAskRouting();
  useZanvoLiveDrawerFeed();
  useZanvoLiveSnapshot(options);
  return null;
}

export function useZanvoLiveAskRouting(): void {
  // The empty dependency list ties both registrations to the mount, and the cleanup undoes both.
  useEffect(() => {
    const unregister = registerZanvoLiveQuickAsk(routeZanvoLiveQuickAsk);
    const stopWatching = watchMobileDrawerAskForPendingText();
    return () => {
      unregister();
      stopWatching();
    };
  }, []);
}

/** Writes the work that is not a code session into the live sources. */
export function useZanvoLiveDrawerFeed(): void {
  const flow = useShiftDrawerFlow();
  const runs = flow?.runs ?? NONE;
  const feed = buildZanvoLiveDrawerFeed({
    jobs: useBackgroundTaskSnapshot().tasks,
    pi: useSuiteTaskQueue(null, false, { observeOnly: true }).items,
    workflows: flow?.queue ?? NONE,
    runs,
    steps: useShiftDrawerRunProgress(runs),
    facts: useShiftDrawerPiFacts(),
  });

  // Remembers the text of the last write. It is a ref because changing it must not cause another
  // render.
  const writtenJson = useRef<string | null>(null);
  // Has no dependency list, since `feed` is a new object on each render and comparing it by
  // identity would tell nothing. The JSON text decides instead: a render that yields the same text
  // writes nothing.
  useEffect(() => {
    const json = JSON.stringify(feed);
    if (json === writtenJson.current) return;
    writtenJson.current = json;
    setZanvoLiveDrawerFeed({ ...feed, privateProjectIds: zanvoLivePrivateProjectIds() });
  });
  // Kept apart from the effect above, whose cleanup would run before each repeat and empty the
  // feed between renders. With an empty dependency list, this one runs on unmount.
  useEffect(
    () => () => {
      // React may run the effects of this same instance again, and they must then write again.
      writtenJson.current = null;
      // Empties the shared sources, so the summary does not go on showing work that nobody updates
      // any more.
      setZanvoLiveDrawerFeed({ runs: [], activity: [] });
    },
    [],
  );
}
