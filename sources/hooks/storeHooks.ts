/**
 * The hooks through which screens read the signed-in account's store. Another program's store may lack
 * load states, streaming texts and some of the records' times.
 */
import { finiteNumberOrNull, type UnknownRecord } from "@zanvo/zoda/lib/records";
import type { Machine } from "@zanvo/zoda/records/machine";
import { machineIsOnline } from "@zanvo/zoda/records/machineRuntimeReaders";
import {
  deduplicatePhysicalMachines,
  isWorkTargetMachine,
} from "@zanvo/zoda/records/physicalMachines";
import type { Session } from "@zanvo/zoda/records/session";
import type {
  ResourceLoadState,
  ResourceName,
  SessionMessagesEntry,
  StreamingTextEntry,
} from "@zanvo/zoda/records/storeSnapshot";
import type { SessionTurnUsage, SessionZodaUsage } from "@zanvo/zoda/records/usage";
import type { Workspace } from "@zanvo/zoda/records/workspace";
import { useMemo } from "react";
import { useZanvoZodaStorage } from "./storeSelection";

export {
  StoreSubscriptionsFrozenProvider,
  storage,
  useStoreSubscriptionsFrozen,
  useZanvoZodaStorage,
} from "./storeSelection";

export type SessionMessages = Required<
  Pick<SessionMessagesEntry, "messages" | "conversationMessagePositions" | "isLoaded" | "loadState">
>;

// Shared, so that a defaulted selection keeps its identity.
const EMPTY_LIST: readonly never[] = [];
const NO_SESSIONS: ReadonlyMap<string, Session> = new Map();
/**
 * These fill in for a missing load state: READY when the entry is loaded, IDLE when it is not or
 * there is no entry.
 */
const IDLE = { status: "idle", error: null } as const;
const READY = { status: "ready", error: null } as const;

/**
 * A blank id gives null without a lookup; any other id is looked up as it is, untrimmed.
 */
export function useSession(sessionId: string): Session | null {
  return useZanvoZodaStorage(({ sessions }) =>
    sessionId.trim() ? (sessions.get(sessionId) ?? null) : null,
  );
}

/**
 * The result is a new object on each selection, so this hook depends on the storage hook comparing
 * content. The shared empty lists keep the members identical while a session has no entry, and no
 * member is ever missing.
 */
export function useSessionMessages(sessionId: string): SessionMessages {
  return useZanvoZodaStorage(({ sessionMessages }) => {
    const entry = sessionMessages.get(sessionId);
    return {
      messages: entry?.messages ?? EMPTY_LIST,
      conversationMessagePositions: entry?.conversationMessagePositions ?? EMPTY_LIST,
      isLoaded: entry?.isLoaded ?? false,
      loadState: entry?.loadState ?? (entry?.isLoaded ? READY : IDLE),
    };
  });
}

export function useSessionStreamingText(sessionId: string): StreamingTextEntry | null {
  return useZanvoZodaStorage(({ streamingText }) => streamingText?.get(sessionId) ?? null);
}

/**
 * Null until the session has an entry whose reducer state holds a usage.
 */
export function useSessionZodaUsage(sessionId: string): SessionZodaUsage | null {
  return useZanvoZodaStorage(
    ({ sessionMessages }) => sessionMessages.get(sessionId)?.reducerState?.zodaUsage ?? null,
  );
}

export function useSessionTurnUsage(sessionId: string): SessionTurnUsage | null {
  return useZanvoZodaStorage(
    ({ sessionMessages }) => sessionMessages.get(sessionId)?.reducerState?.zodaTurnUsage ?? null,
  );
}

export function useLocalSettings(): UnknownRecord {
  return useZanvoZodaStorage(({ localSettings }) => localSettings);
}

export function useIsDataReady(): boolean {
  return useZanvoZodaStorage(({ isDataReady }) => Boolean(isDataReady));
}

/**
 * A store without load states gets one derived from isDataReady: false gives "loading", with epoch
 * 0 if there is no account epoch.
 */
export function useResourceLoadState(resource: ResourceName): ResourceLoadState {
  return useZanvoZodaStorage(
    ({ resourceStates, isDataReady, accountEpoch }) =>
      resourceStates?.[resource] ?? {
        status: isDataReady ? "ready" : "loading",
        error: null,
        epoch: accountEpoch ?? 0,
        readyAt: null,
        requestGeneration: 0,
      },
  );
}

export function useMachine(machineId: string): Machine | null {
  return useZanvoZodaStorage(({ machines }) => machines.get(machineId) ?? null);
}

/**
 * A null, undefined or empty id gives null without a lookup.
 */
export function useWorkspace(workspaceId: string | null | undefined): Workspace | null {
  return useZanvoZodaStorage(({ workspaces }) =>
    workspaceId ? (workspaces.get(workspaceId) ?? null) : null,
  );
}

/**
 * The comparison is strict, so null selects the sessions whose parent is exactly null, not those
 * that lack the member. The result keeps the map's order.
 */
export function useChildSessions(parentSessionId: string | null): readonly Session[] {
  return useZanvoZodaStorage(({ sessions }) =>
    [...sessions.values()].filter((session) => session.parentSessionId === parentSessionId),
  );
}

/** Most recently updated first. */
export function useAllSessions(
  options: { readonly enabled?: boolean | null } = {},
): readonly Session[] {
  // Null counts as enabled here, whereas in useSessionsSelector only undefined takes the default
  // and null turns the selection off.
  const enabled = options.enabled ?? true;
  // The hook must run on every render, so a disabled caller selects a constant map instead of
  // skipping it, and store changes then cause no render.
  const sessions = useZanvoZodaStorage((snapshot) => (enabled ? snapshot.sessions : NO_SESSIONS));
  // Sorting outside the selector means that it is repeated only when another map is selected.
  return useMemo(() => newestFirst(sessions), [sessions]);
}

/** Re-renders only when the selector's result changes. It gets the most recently updated first. */
export function useSessionsSelector<Selection>(
  selector: (sessions: Session[]) => Selection,
  enabled: boolean | null = true,
): Selection {
  // The sort runs inside the selection, so the selector gets a fresh array that it may reorder
  // without touching the store.
  return useZanvoZodaStorage(({ sessions }) => selector(enabled ? newestFirst(sessions) : []));
}

/** One record per physical machine, in priority order. */
export function useAllMachines({
  includeOffline = false,
}: {
  readonly includeOffline?: boolean;
} = {}): readonly Machine[] {
  const machines = useZanvoZodaStorage((snapshot) => snapshot.machines);
  return useMemo(() => {
    const distinct = deduplicatePhysicalMachines(
      [...machines.values()].sort(compareMachinesByPriority),
    );
    // The online test comes after deduplication, so it judges the one record kept for each
    // machine.
    return includeOffline ? distinct : distinct.filter(machineIsOnline);
  }, [machines, includeOffline]);
}

/** Most recently updated first. */
export function useAllWorkspaces(): readonly Workspace[] {
  const workspaces = useZanvoZodaStorage((snapshot) => snapshot.workspaces);
  return useMemo(() => newestFirst(workspaces), [workspaces]);
}

/**
 * The memo goes by the array's identity: a caller that builds a new array on each render gets a
 * new result each time.
 */
export function useWorkTargets(machines: readonly Machine[]): readonly Machine[] {
  return useMemo(() => machines.filter(isWorkTargetMachine), [machines]);
}

/** Work targets first; then by priority, with machines that have none last; then newest first. */
export function compareMachinesByPriority(left: Machine, right: Machine): number {
  // Two machines without a priority both get the largest number, differ by 0 and fall through to
  // the creation time.
  const rank = (machine: Machine): number =>
    finiteNumberOrNull(machine.priority) ?? Number.MAX_VALUE;
  // Each later key counts only when the earlier ones give 0. If only the left machine is a work
  // target, the first key is 0 - 1 = -1 and puts it first; the id settles what is still equal.
  return (
    Number(isWorkTargetMachine(right)) - Number(isWorkTargetMachine(left)) ||
    rank(left) - rank(right) ||
    (right.createdAt ?? 0) - (left.createdAt ?? 0) ||
    left.id.localeCompare(right.id)
  );
}

/**
 * Sorts a copy, so the store's map keeps its order. The type promises updatedAt, but a record may
 * lack it; it then counts as 0, since subtracting undefined would give NaN and an unreliable
 * order.
 */
function newestFirst<Item extends { readonly updatedAt: number }>(
  items: ReadonlyMap<string, Item>,
): Item[] {
  return [...items.values()].sort((left, right) => (right.updatedAt ?? 0) - (left.updatedAt ?? 0));
}
