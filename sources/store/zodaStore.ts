/** The in-memory store of one account: sessions, transcripts, machines and workspaces. */
import { sameReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { ownValue } from "@zanvo/zoda/lib/records";
import { deriveMachineRuntimeState } from "@zanvo/zoda/records/machineRuntimeState";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type { SessionRow } from "@zanvo/zoda/records/session";
import type {
  ZanvoZodaStoreOperations as Operations,
  SessionMessagesEntry,
  ZanvoZodaStoreState as State,
  ZanvoZodaStore,
  ZanvoZodaStoreSnapshot,
} from "@zanvo/zoda/records/storeSnapshot";
import { filterEntries, mergeRows, withEntry, withoutEntry } from "./copyOnWrite";
import { mergeMachine, mergeWorkspace, reconcileSessions } from "./mergeRules";
import {
  beginLoad,
  completeLoad,
  createInitialResourceStates,
  failLoad,
  forgetOwner,
  isCurrentLoad,
  publishAccount,
  publishResource,
  retainTranscripts,
} from "./resourceLoads";
import { createStreamingTextHold } from "./streamingTextHold";
import {
  appendMessage,
  removeMessage,
  replaceMessages,
  upsertMessage,
  withLoadState,
} from "./transcriptChanges";

/**
 * Each field may be left out, and `resourceStates` may itself be partial: resources that are not
 * given start from their initial load state.
 */
export interface InitialStoreState extends Partial<Omit<State, "resourceStates">> {
  readonly resourceStates?: Partial<State["resourceStates"]>;
}

/**
 * The whole state lives in this closure and is replaced, not mutated. Each write builds a new
 * state and passes it to `commit`, which updates the snapshot and tells the listeners.
 */
export function createStandaloneZanvoZodaStore(initial: InitialStoreState = {}): ZanvoZodaStore {
  let state = createInitialState(initial);
  const listeners = new Set<() => void>();
  // The callback reads `state` when the hold releases an entry, not when the entry was offered, so
  // commits made in between are kept.
  const hold = createStreamingTextHold((sessionId, entry) =>
    commit({ ...state, streamingText: withEntry(state.streamingText, sessionId, entry) }),
  );

  function commit(changed: State): void {
    // Whether a turn is open is read from the session rows, so streaming texts are only checked
    // again when the `sessions` map is a different object.
    const next = changed.sessions === state.sessions ? changed : withoutEndedStreams(changed);
    // Fields are compared by identity. A change that leaves each of them the same object ends
    // here: the snapshot keeps its identity and no listener runs.
    if (Object.entries(next).every(([field, value]) => value === ownValue(state, field))) return;
    // Wherever streaming text is dropped, an entry still waiting must not bring it back.
    if (next.streamingText !== state.streamingText) hold.retain((id) => next.streamingText.has(id));
    // State and snapshot are both replaced before the first listener runs, so a listener that
    // calls `getSnapshot` or an operation already works on the new data.
    state = next;
    snapshot = { ...state, ...operations };
    // Iterates over a copy, so listeners added or removed during the round do not alter it: one
    // added now is first called on the next commit.
    for (const listener of [...listeners]) listener();
  }

  // `change` gets undefined when no transcript is held, and its result is stored regardless. A
  // transcript can therefore exist for a session that is not in `sessions`.
  function changeTranscript(
    sessionId: string,
    change: (held: SessionMessagesEntry | undefined) => SessionMessagesEntry,
  ): void {
    const entry = change(state.sessionMessages.get(sessionId));
    commit({ ...state, sessionMessages: withEntry(state.sessionMessages, sessionId, entry) });
  }

  const operations: Operations = {
    applySessions(rows, replace = false) {
      // The transcripts are filtered by the sessions of `next`, not of `state`, so a session
      // dropped by a replacing list loses its transcript in the same commit.
      const next = forgetOwner(withSessions(state, rows, replace), "sessions");
      commit(replace ? retainTranscripts(next, (id) => next.sessions.has(id)) : next);
    },
    // Accepts rows only from the current account epoch and, once the sessions have a recorded
    // owner, only from that owner. Without a recorded owner the epoch alone decides. With
    // `accountEpoch` 4, rows read under epoch 3 return false and change nothing.
    applyScopedSessions(rows, ownerScope) {
      const recorded = state.resourceStates.sessions.ownerScope;
      if (ownerScope.runtimeEpoch !== state.accountEpoch) return false;
      if (recorded && !sameReadOwnerScope(recorded, ownerScope)) return false;
      commit(withSessions(state, rows));
      return true;
    },
    updateSessionPermissionMode: (id, permissionMode) =>
      commit(withSessions(state, [{ id, permissionMode }])),
    updateSessionModelMode: (id, modelMode) => commit(withSessions(state, [{ id, modelMode }])),
    updateSessionThoughtMode: (id, thoughtMode) =>
      commit(withSessions(state, [{ id, thoughtMode }])),
    applyLocalSettings: (patch) =>
      commit({ ...state, localSettings: { ...state.localSettings, ...patch } }),
    // Archiving also drops the transcript and streaming text, in one commit. Unarchiving does not
    // restore them, so the messages have to be applied again.
    setSessionArchived(id, archived) {
      const next = withSessions(state, [{ id, archived }]);
      commit(archived ? withoutTranscript(next, id) : next);
    },
    // `withoutTranscript` leaves `sessions` alone, so both removals fit in one commit and no
    // listener sees the session without its transcript.
    deleteSession: (id) =>
      commit({ ...withoutTranscript(state, id), sessions: withoutEntry(state.sessions, id) }),
    // With `replace`, the held machines are not handed to the merge, so nothing of them carries
    // over into the new map.
    applyMachines(rows, replace = false) {
      const machines = mergeRows(replace ? null : state.machines, rows, mergeMachine);
      commit(forgetOwner({ ...state, machines }, "machines"));
    },
    applyWorkspaces(rows, replace = false) {
      const workspaces = mergeRows(replace ? null : state.workspaces, rows, mergeWorkspace);
      commit(forgetOwner({ ...state, workspaces }, "workspaces"));
    },

    applySessionMessages: (id, messages, extra = {}) =>
      changeTranscript(id, (held) => replaceMessages(held, messages, extra)),
    unloadSessionMessages: (id) => commit(retainTranscripts(state, (other) => other !== id)),
    setSessionMessagesLoadState: (id, loadState) =>
      changeTranscript(id, (held) => withLoadState(held, loadState)),
    appendSessionMessage: (id, message) =>
      changeTranscript(id, (held) => appendMessage(held, message)),
    upsertSessionMessageByLocalId: (id, message) =>
      changeTranscript(id, (held) => upsertMessage(held, message)),
    // An empty local id must stop here, because `changeTranscript` would store an entry even for a
    // session that has none.
    removeSessionMessageByLocalId(id, localId) {
      if (localId) changeTranscript(id, (held) => removeMessage(held, localId));
    },
    // An entry goes to the hold, which publishes it through `commit`. A missing entry means the
    // text is over, and the published one is removed without passing through the hold.
    applyStreamingText(id, entry) {
      if (entry) hold.offer(id, entry);
      else commit({ ...state, streamingText: withoutEntry(state.streamingText, id) });
    },
    // A waiting entry is newer than the published one, so it is looked up first. Null means that
    // neither exists.
    newestStreamingText: (id) => hold.pending(id) ?? state.streamingText.get(id) ?? null,

    setDataReady: (isDataReady) => commit({ ...state, isDataReady }),
    // The returned request is the token that the caller hands back to complete, fail or publish
    // this load. Its generation is one above the held one: 5 after 4. The scope is copied and
    // frozen, so later changes to the caller's object cannot alter what was recorded.
    beginResourceLoad(resource, ownerScope) {
      const request = {
        accountEpoch: state.accountEpoch,
        requestGeneration: state.resourceStates[resource].requestGeneration + 1,
        ...(ownerScope && { ownerScope: Object.freeze({ ...ownerScope }) }),
      };
      commit(beginLoad(state, resource, request));
      return request;
    },
    isCurrentResourceLoad: (resource, request) => isCurrentLoad(state, resource, request),
    // The outcome of a load that is no longer current is dropped silently, so a slow answer cannot
    // overwrite the state of a newer load.
    completeResourceLoad(resource, request) {
      if (isCurrentLoad(state, resource, request)) commit(completeLoad(state, resource, request));
    },
    failResourceLoad(resource, error, request) {
      if (isCurrentLoad(state, resource, request)) commit(failLoad(state, resource, error));
    },
    // False tells the caller that the request was outdated and that nothing was stored.
    applyResourceSnapshot(loaded, request) {
      if (!isCurrentLoad(state, loaded.resource, request)) return false;
      commit(publishResource(state, loaded, request));
      return true;
    },
    // Null from `publishAccount` means the account was refused: nothing is committed and the
    // result is false.
    applyAccountSnapshot(account) {
      const next = publishAccount(state, account);
      if (next) commit(next);
      return next !== null;
    },
    // Raising the epoch, for example from 2 to 3, makes scoped rows of the old account fail the
    // check in `applyScopedSessions`. The fresh `streamingText` map also makes `commit` drop the
    // texts still waiting in the hold. Only the local settings survive.
    clearAccountData() {
      const { localSettings, accountEpoch } = state;
      commit({
        ...createInitialState({ isDataReady: false, accountEpoch: accountEpoch + 1 }),
        localSettings,
      });
    },
  };

  // Kept between commits, so repeated `getSnapshot` calls return the same object. The operations
  // read the closure's `state`, so calling them from an old snapshot still acts on current data.
  let snapshot: ZanvoZodaStoreSnapshot = { ...state, ...operations };
  return {
    getSnapshot: () => snapshot,
    // Listeners form a set: a function subscribed twice is called once per commit, and either
    // unsubscribe removes it.
    subscribe(listener) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
  };
}

/**
 * Copies the given maps, so the store does not share them with its creator. Missing ones become
 * empty maps.
 */
function createInitialState(initial: InitialStoreState): State {
  const { isDataReady = true, accountEpoch = 0 } = initial;
  const machines = [...(initial.machines ?? [])].map(
    ([id, machine]) =>
      [id, { ...machine, runtimeState: deriveMachineRuntimeState(machine) }] as const,
  );
  return {
    localSettings: { ...initial.localSettings },
    sessions: new Map(initial.sessions),
    sessionMessages: new Map(initial.sessionMessages),
    streamingText: new Map(initial.streamingText),
    machines: new Map(machines),
    workspaces: new Map(initial.workspaces),
    resourceStates: {
      ...createInitialResourceStates(isDataReady, accountEpoch),
      ...initial.resourceStates,
    },
    accountEpoch,
    isDataReady,
  };
}

/**
 * Only builds the next state. The caller commits it, possibly together with other changes.
 */
function withSessions(state: State, rows: readonly SessionRow[], replace = false): State {
  return { ...state, sessions: reconcileSessions(state.sessions, rows, replace) };
}

/** A text goes with its turn, however that ended: the next turn would show it as its own. */
function withoutEndedStreams(state: State): State {
  const { sessions, streamingText } = state;
  // A text whose session is not held is kept, since there is no row to tell whether its turn has
  // ended.
  const isWritten = (id: string): boolean => !sessions.has(id) || hasOpenTurn(sessions.get(id));
  return { ...state, streamingText: filterEntries(streamingText, isWritten) };
}

function withoutTranscript(state: State, sessionId: string): State {
  return {
    ...state,
    sessionMessages: withoutEntry(state.sessionMessages, sessionId),
    streamingText: withoutEntry(state.streamingText, sessionId),
  };
}
