/** Load states of the three server resources, and the publication of a load's rows. */
import { sameReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import {
  type AccountSnapshot,
  RESOURCE_NAMES,
  type ResourceLoadRequest,
  type ResourceLoadState,
  type ResourceName,
  type ResourceSnapshot,
  type ZanvoZodaStoreState as State,
} from "@zanvo/zoda/records/storeSnapshot";
import { filterEntries, mergeRows } from "./copyOnWrite";
import { mergeMachine, mergeWorkspace, reconcileSessions } from "./mergeRules";

/**
 * Gives all three resources the same fresh load state under the given epoch. A load that begins
 * afterwards overwrites the epoch and generation through `beginLoad`.
 */
export function createInitialResourceStates(
  isDataReady: boolean,
  epoch: number,
): State["resourceStates"] {
  const initial: ResourceLoadState = {
    status: isDataReady ? "ready" : "idle",
    error: null,
    epoch,
    readyAt: isDataReady ? Date.now() : null,
    requestGeneration: 0,
  };
  // One object can serve three names because the functions here replace a load state and do not
  // edit it in place.
  return { machines: initial, workspaces: initial, sessions: initial };
}

/**
 * A load may publish only while it is the newest one begun for its resource in the present account
 * epoch. If the state holds epoch 0 and generation 2, a request with epoch 0 and generation 1 is
 * refused.
 */
export function isCurrentLoad(
  state: State,
  resource: ResourceName,
  request: ResourceLoadRequest | undefined,
): boolean {
  if (!request) return false;
  const { epoch, requestGeneration } = state.resourceStates[resource];
  // The generation alone is not enough, because its count can repeat after an account is cleared;
  // the epoch then tells the loads apart. An owner scope, if given, must belong to that epoch too.
  return (
    state.accountEpoch === request.accountEpoch &&
    epoch === request.accountEpoch &&
    requestGeneration === request.requestGeneration &&
    (!request.ownerScope || request.ownerScope.runtimeEpoch === request.accountEpoch)
  );
}

export function beginLoad(
  state: State,
  resource: ResourceName,
  request: ResourceLoadRequest,
): State {
  const held = state.resourceStates[resource];
  // Spreading the held state keeps `readyAt` and `ownerScope`, which `publishResource` later
  // compares with the owner of this request.
  return withResourceState(state, resource, {
    ...held,
    status: held.status === "ready" || held.status === "refreshing" ? "refreshing" : "loading",
    error: null,
    epoch: request.accountEpoch,
    requestGeneration: request.requestGeneration,
  });
}

/**
 * Does not check that the failed load is still current, so the caller must. The records, the
 * recorded owner and `readyAt` stay.
 */
export function failLoad(state: State, resource: ResourceName, error: unknown): State {
  return withResourceState(state, resource, {
    ...state.resourceStates[resource],
    status: "error",
    error: messageOf(error) || "The request failed. Please retry.",
  });
}

export function completeLoad(
  state: State,
  resource: ResourceName,
  { accountEpoch, requestGeneration, ownerScope }: ResourceLoadRequest,
  readyAt = Date.now(),
): State {
  // An owner is recorded only if all three of its ids are non-empty. The state is built without
  // the held one, so an incomplete owner also erases the previous one.
  const isComplete = ownerScope?.accountId && ownerScope.serverUrl && ownerScope.hostScopeId;
  return withResourceState(state, resource, {
    status: "ready",
    error: null,
    epoch: accountEpoch,
    readyAt,
    requestGeneration,
    ...(isComplete ? { ownerScope } : {}),
  });
}

/** After a write that no owner vouches for, the next load replaces the records instead of merging. */
export function forgetOwner(state: State, resource: ResourceName): State {
  const { ownerScope, ...anonymous } = state.resourceStates[resource];
  return ownerScope ? withResourceState(state, resource, anonymous) : state;
}

/**
 * Expects a request that has passed `isCurrentLoad`. With no recorded owner `sameOwner` is false,
 * so two anonymous loads in a row do not merge.
 */
export function publishResource(
  state: State,
  snapshot: ResourceSnapshot,
  request: ResourceLoadRequest,
  readyAt?: number,
): State {
  const recorded = state.resourceStates[snapshot.resource].ownerScope;
  const sameOwner = recorded !== undefined && sameReadOwnerScope(recorded, request.ownerScope);
  return completeLoad(
    replaceRecords(state, snapshot, sameOwner),
    snapshot.resource,
    request,
    readyAt,
  );
}

/** Null when the epoch or any of the requests is stale. */
export function publishAccount(state: State, account: AccountSnapshot): State | null {
  const { epoch = state.accountEpoch, requests } = account;
  if (epoch !== state.accountEpoch) return null;
  if (requests && !RESOURCE_NAMES.every((name) => isCurrentLoad(state, name, requests[name]))) {
    return null;
  }
  const snapshots: ResourceSnapshot[] = [
    { resource: "machines", rows: account.machines },
    { resource: "workspaces", rows: account.workspaces },
    { resource: "sessions", rows: account.sessions, dataReady: true },
  ];
  const readyAt = Date.now();
  // Each step builds on the state of the one before, and the input stays untouched, so a row that
  // throws leaves nothing half published.
  return snapshots.reduce((next, snapshot) => {
    // Without requests, the resource keeps its present generation.
    const { requestGeneration } = state.resourceStates[snapshot.resource];
    const request = requests?.[snapshot.resource] ?? { accountEpoch: epoch, requestGeneration };
    return publishResource(next, snapshot, request, readyAt);
  }, state);
}

export function retainTranscripts(state: State, keep: (sessionId: string) => boolean): State {
  return {
    ...state,
    sessionMessages: filterEntries(state.sessionMessages, keep),
    streamingText: filterEntries(state.streamingText, keep),
  };
}

/** Nothing that another owner published survives: neither record fields nor transcripts. */
function replaceRecords(state: State, snapshot: ResourceSnapshot, sameOwner: boolean): State {
  // With a null base, `mergeRows` yields only the listed rows, and `held` merely fills in their
  // fields. If m1 and m2 are held and the rows name m2, only m2 remains.
  const held = sameOwner ? state : null;
  switch (snapshot.resource) {
    case "machines":
      return { ...state, machines: mergeRows(null, snapshot.rows, mergeMachine, held?.machines) };
    case "workspaces":
      return {
        ...state,
        workspaces: mergeRows(null, snapshot.rows, mergeWorkspace, held?.workspaces),
      };
    case "sessions": {
      const sessions = reconcileSessions(held?.sessions ?? new Map(), snapshot.rows, true);
      const isDataReady = state.isDataReady || snapshot.dataReady === true;
      // For another owner the test refuses every id, even one that the new list names, because
      // equal ids do not make it the same session.
      return retainTranscripts(
        { ...state, sessions, isDataReady },
        (id) => sameOwner && sessions.has(id),
      );
    }
  }
}

function withResourceState(state: State, resource: ResourceName, next: ResourceLoadState): State {
  return { ...state, resourceStates: { ...state.resourceStates, [resource]: next } };
}
