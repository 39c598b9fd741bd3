/** How an incoming row is merged into the record that the store holds for its id. */
import { deepEqual, definedFields, ownValue } from "@zanvo/zoda/lib/records";
import type { Machine, MachineRow } from "@zanvo/zoda/records/machine";
import { deriveMachineRuntimeState } from "@zanvo/zoda/records/machineRuntimeState";
import type { Session, SessionRow } from "@zanvo/zoda/records/session";
import {
  NO_WORKSPACE_SETTINGS,
  type Workspace,
  type WorkspaceRow,
} from "@zanvo/zoda/records/workspace";

/** Returns the held object itself when the row changes nothing, so that nothing is published. */
export function mergeSession(held: Session | null | undefined, row: SessionRow): Session {
  const incoming = definedFields(held ? withoutOutdatedFields(held, row) : row);
  if (held && changesNothing(held, incoming)) return held;
  const now = Date.now();
  return {
    seq: now,
    createdAt: now,
    active: true,
    activeAt: now,
    metadata: null,
    metadataVersion: 0,
    agentState: null,
    agentStateVersion: 0,
    thinking: false,
    thinkingAt: 0,
    presence: "online",
    ...held,
    ...incoming,
    updatedAt: row.updatedAt ?? held?.updatedAt ?? now,
  };
}

/**
 * Held sessions keep their positions and new ones follow in row order. With `replace`, sessions that
 * no row names are dropped. Returns `current` itself when nothing changed.
 */
export function reconcileSessions(
  current: ReadonlyMap<string, Session>,
  rows: readonly SessionRow[],
  replace: boolean,
): ReadonlyMap<string, Session> {
  const merged = new Map<string, Session>();
  for (const row of rows) {
    merged.set(row.id, mergeSession(merged.get(row.id) ?? current.get(row.id), row));
  }
  const unchanged = [...merged].every(([id, session]) => session === current.get(id));
  if (unchanged && (!replace || merged.size === current.size)) return current;

  const next = new Map(replace ? [...current].filter(([id]) => merged.has(id)) : current);
  for (const [id, session] of merged) next.set(id, session);
  return next;
}

export function mergeMachine(held: Machine | null | undefined, row: MachineRow): Machine {
  const now = Date.now();
  const merged: Machine = {
    seq: now,
    createdAt: now,
    active: true,
    activeAt: now,
    metadata: null,
    ...held,
    ...definedFields(row),
    updatedAt: row.updatedAt ?? held?.updatedAt ?? now,
  };
  // The held state was derived from these fields, so it is outdated once one of them arrives.
  const outdatesHeldState = [row.runtimeState, row.active, row.daemonState, row.metadata].some(
    (field) => field !== undefined,
  );
  const source = outdatesHeldState ? { ...merged, runtimeState: row.runtimeState } : merged;
  return { ...merged, runtimeState: deriveMachineRuntimeState(source) };
}

export function mergeWorkspace(held: Workspace | null | undefined, row: WorkspaceRow): Workspace {
  const executionEnvironmentId = row.executionEnvironmentId ?? held?.executionEnvironmentId;
  if (!executionEnvironmentId) {
    throw new Error(`Workspace ${row.id} is missing executionEnvironmentId.`);
  }
  const now = Date.now();
  return {
    projectId: null,
    title: row.id,
    cwd: "",
    machineId: null,
    ...NO_WORKSPACE_SETTINGS,
    labelsJson: [],
    state: "ready",
    syncRevision: 0,
    lastCheckpointId: null,
    lastSyncedAt: null,
    lastError: null,
    sessionsCount: 0,
    createdAt: now,
    ...held,
    ...definedFields(row),
    executionEnvironmentId,
    updatedAt: row.updatedAt ?? held?.updatedAt ?? now,
  };
}

/** Rows arrive out of order: a lower version never replaces a value, a missing preview erases none. */
function withoutOutdatedFields(held: Session, row: SessionRow): SessionRow {
  const isOlder = (value: unknown, version: number | undefined, heldVersion: number): boolean =>
    value !== undefined && version !== undefined && version < heldVersion;
  return {
    ...row,
    ...(isOlder(row.metadata, row.metadataVersion, held.metadataVersion) && {
      metadata: undefined,
      metadataVersion: undefined,
      // The permission mode comes from the metadata, so it is just as old.
      permissionMode: undefined,
    }),
    ...(isOlder(row.agentState, row.agentStateVersion, held.agentStateVersion) && {
      agentState: undefined,
      agentStateVersion: undefined,
    }),
    ...(held.lastMessagePreview ? { lastMessagePreview: row.lastMessagePreview ?? undefined } : {}),
  };
}

function changesNothing(held: Session, incoming: SessionRow): boolean {
  return Object.entries(incoming).every(
    ([field, value]) =>
      (field === "updatedAt" && value === null) || deepEqual(value, ownValue(held, field)),
  );
}
