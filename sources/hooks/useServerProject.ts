/** The account's projects: the hook for views, and the import surface of the stores and requests. */
import { useStore } from "@zanvo/zoda/lib/useStore";
import { useMemo } from "react";
import { type ServerProjectsSnapshot, serverProjectStore } from "./serverProjects/projectStores";
import type { ServerProjectScope } from "./serverProjects/serverProject";

export * from "./serverProjects/magenticTeam";
export * from "./serverProjects/projectRequests";
export {
  clearServerProjectsCache,
  hydrateServerProjects,
  isInitialProjectLoad,
  patchServerProjectCache,
  projectLoadStartStatus,
  refreshServerProjects,
  removeServerProjectFromCache,
  type ServerProjectsSnapshot,
  type ServerProjectsStatus,
  upsertServerProjectCache,
} from "./serverProjects/projectStores";
export {
  parseServerProjectList,
  projectIntelligenceInitializationNotice,
  type ServerProject,
  type ServerProjectScope,
} from "./serverProjects/serverProject";

export interface ServerProjectsView extends ServerProjectsSnapshot {
  /**
   * True during a first load and during a refresh, so a view that must tell them apart has to look
   * at `status`.
   */
  readonly loading: boolean;
  refresh(): Promise<void>;
}

/** The first view of a scope starts its load. */
export function useServerProjects({
  scope = "all",
}: {
  readonly scope?: ServerProjectScope;
} = {}): ServerProjectsView {
  // The store is looked up on every render, so a changed `scope` switches the view to another
  // store.
  const store = serverProjectStore(scope);
  const snapshot = useStore(store);
  // The view object stays the same until the snapshot or store changes, which lets callers use it
  // as a dependency. `refresh` is handed out unbound, so `load` must not rely on `this`.
  return useMemo(
    () => ({
      ...snapshot,
      loading: snapshot.status === "loading" || snapshot.status === "refreshing",
      refresh: store.load,
    }),
    [snapshot, store],
  );
}
