/*
 * Loads work for the projects that mounted readers focus on and hands it down through context. The
 * focus registry turns the readers' wishes into a project list, and `useRealtimeRefresh` calls
 * `reload` when a condition changes or a matching event arrives. `reload` marks the projects as
 * being read, reads them, and stores the results only if the connection, the request and the owner
 * scope are still those it started with. Each new context value is derived by `viewSuiteTasks`
 * from the stored state and the present conditions, so outdated work is hidden before the next
 * load ends.
 */
import { sameReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { useStore } from "@zanvo/zoda/lib/useStore";
import {
  type ControlInvalidationEvent,
  isControlRealtimeConnected,
  subscribeControlRealtimeConnection,
} from "@zanvo/zoda/realtime/controlInvalidation";
import { readOwnerScopeForAccount, readScopeOwnsAccount } from "@zanvo/zoda/sync/readScopes";
import { type ReactElement, type ReactNode, useCallback, useMemo, useState } from "react";
import { mapSidebarSources, readProjectWork, type SuiteProject } from "./suiteProjectReads";
import { type ProjectFocus, SuiteTasksContext } from "./suiteTasksContext";
import { beginLoad, emptySuiteTasks, finishLoad } from "./suiteTasksState";
import {
  type RealtimeConnection,
  type SuiteTasksConditions,
  viewSuiteTasks,
} from "./suiteTasksView";
import { useReadOwnerScope } from "./useReadOwnerScope";
import { useRealtimeRefresh } from "./useRealtimeRefresh";

export interface SuiteTasksProviderProps {
  /** The projects that may be loaded. Only those that a reader focuses on are. */
  readonly projects: readonly SuiteProject[];
  readonly accountId: string | null;
  readonly enabled: boolean;
  /**
   * While false, no load starts and observations already stored are shown as stale.
   */
  readonly isDataReady?: boolean;
  readonly children?: ReactNode;
}

const TOPICS = ["project-progress", "project-intelligence"];
const NOTHING_EXPANDED: ReadonlySet<string> = new Set();

/** Loads project work for the readers inside it, and reloads it when the server reports a change. */
export function SuiteTasksProvider({
  projects,
  accountId,
  enabled,
  isDataReady = true,
  children,
}: SuiteTasksProviderProps): ReactElement {
  const { ownerScope: hostScope, readCurrentScope } = useReadOwnerScope();
  const [connectionStore] = useState(createConnectionStore);
  const connection = useStore(connectionStore);
  const { focused, focusKey, hasReaders, setFocus } = useFocusRegistry(projects);
  const { expanded, toggle } = useExpandedRows(accountId);
  // The owner here is only the first one. After a change of account or scope, `stateOwnedBy`
  // replaces the state with an empty one, so no reset is needed.
  const [stored, setStored] = useState(() =>
    emptySuiteTasks({ accountId, ownerScope: readOwnerScopeForAccount(hostScope, accountId) }),
  );

  // Sorted so that reordering the projects drops no running load, while adding, removing or
  // renaming one does.
  const projectKeys = projects.map(({ id, title }) => JSON.stringify([id, title])).sort();
  const requestKey = JSON.stringify([accountId, enabled, projectKeys]);
  // Compared by identity, so a load is also dropped when the key changes and changes back.
  const requestToken = useMemo(() => ({ requestKey }), [requestKey]);
  const canLoad = enabled && isDataReady && hasReaders;
  const latest = useLatest({
    canLoad,
    accountId,
    projects,
    focused,
    requestToken,
    readCurrentScope,
  });

  const reload = useCallback(async (): Promise<void> => {
    const { canLoad, accountId, projects, focused, requestToken } = latest.current;
    // Read before the await, because the generation goes into each read and later shows whether
    // the connection changed meanwhile.
    const { connected, generation } = connectionStore.getSnapshot();
    const readScope = () => readOwnerScopeForAccount(latest.current.readCurrentScope(), accountId);
    const ownerScope = readScope();
    if (!canLoad || !accountId || !connected || !readScopeOwnsAccount(ownerScope, accountId))
      return;

    const load = { accountId, ownerScope, projects, focused };
    setStored((state) => beginLoad(state, load));
    const results = await mapSidebarSources(focused, (project) =>
      readProjectWork(project, accountId, generation),
    );
    // If the connection drops and returns during the reads, the generation goes from 0 to 2 and
    // the results are discarded. The generation and the request key are also in `refreshKey`, so a
    // change in either renews the subscription as well.
    const isCurrent =
      connectionStore.getSnapshot().generation === generation &&
      latest.current.requestToken === requestToken &&
      sameReadOwnerScope(readScope(), ownerScope);
    if (!isCurrent) return;
    // A null marks a failed read. `finishLoad` finds the failures by comparing the focused
    // projects with what is left.
    const read = results.filter((work) => work !== null);
    // Taken outside the updater, which React may call twice and which must therefore stay pure.
    const finishedAt = new Date().toISOString();
    setStored((state) => finishLoad(state, load, read, finishedAt));
  }, [latest, connectionStore]);

  useRealtimeRefresh(reload, TOPICS, {
    immediate: canLoad && connection.connected,
    // A new owner scope hides the stored work, so it must also start a load.
    refreshKey: JSON.stringify([
      requestKey,
      isDataReady,
      focusKey,
      connection.generation,
      hostScope,
    ]),
    matches: (event) => concernsFocus(event, { accountId, focused }),
  });

  const value = useMemo(() => {
    const conditions = {
      accountId,
      enabled,
      isDataReady,
      projects,
      focused,
      hostScope,
      connection,
    };
    const view = viewSuiteTasks(stored, conditions);
    return { ...view, accountId, enabled, expanded, toggle, reload, setFocus };
  }, [
    stored,
    accountId,
    enabled,
    isDataReady,
    projects,
    focused,
    hostScope,
    connection,
    expanded,
    toggle,
    reload,
    setFocus,
  ]);

  return <SuiteTasksContext.Provider value={value}>{children}</SuiteTasksContext.Provider>;
}

/**
 * An event that names no account or no project counts as a match. With only p1 focused, an event
 * for p2 is ignored unless its topic is "all".
 */
function concernsFocus(
  event: ControlInvalidationEvent,
  { accountId, focused }: Pick<SuiteTasksConditions, "accountId" | "focused">,
): boolean {
  if (event.accountId && event.accountId !== accountId) return false;
  return (
    event.topic === "all" || !event.projectId || focused.some(({ id }) => id === event.projectId)
  );
}

function createConnectionStore() {
  let connection: RealtimeConnection = { connected: isControlRealtimeConnected(), generation: 0 };
  return {
    subscribe: subscribeControlRealtimeConnection,
    getSnapshot(): RealtimeConnection {
      const connected = isControlRealtimeConnected();
      // The object is replaced only when the flag differs, so its identity is stable between
      // changes and can serve as a memo dependency.
      if (connected !== connection.connected) {
        connection = { connected, generation: connection.generation + 1 };
      }
      return connection;
    },
  };
}

function useFocusRegistry(projects: readonly SuiteProject[]) {
  // A null value is a real entry that asks for all projects; a reader without a focus has no entry
  // at all.
  const [byReader, setByReader] = useState<ReadonlyMap<string, string | null>>(() => new Map());
  const setFocus = useCallback((readerId: string, focus?: ProjectFocus): void => {
    setByReader((current) => {
      // Returning the same map avoids a render, also when a reader that has no entry is cleared
      // again.
      if (current.get(readerId) === focus) return current;
      const next = new Map(current);
      if (focus === undefined) next.delete(readerId);
      else next.set(readerId, focus);
      return next;
    });
  }, []);
  return useMemo(() => {
    // One null outweighs the ids: readers asking for p1 and null together focus every project. An
    // id that is not in `projects` still counts as a reader but adds nothing to `focused`.
    const wanted = new Set(byReader.values());
    return {
      focused: wanted.has(null) ? projects : projects.filter(({ id }) => wanted.has(id)),
      focusKey: JSON.stringify([...wanted].sort()),
      hasReaders: wanted.size > 0,
      setFocus,
    };
  }, [byReader, projects, setFocus]);
}

function useExpandedRows(accountId: string | null) {
  const [rows, setRows] = useState({ accountId, expanded: NOTHING_EXPANDED });
  // Setting state during render makes React render again before the children, so they do not see
  // rows expanded under the previous account.
  if (rows.accountId !== accountId) setRows({ accountId, expanded: NOTHING_EXPANDED });
  const toggle = useCallback((key: string): void => {
    setRows((current) => {
      const expanded = new Set(current.expanded);
      if (!expanded.delete(key)) expanded.add(key);
      return { ...current, expanded };
    });
  }, []);
  return { expanded: rows.expanded, toggle };
}
