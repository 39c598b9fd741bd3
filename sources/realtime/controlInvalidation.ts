/** Broadcasts invalidations of server state, and whether the realtime connection is up. */
import { isRecord } from "@zanvo/zoda/lib/records";
import { createListeners, createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";

/** Signals that some server state has changed, so code that caches or shows it should refetch. */
export interface ControlInvalidationEvent {
  readonly topic: string;
  readonly entityType?: string;
  readonly entityId?: string | null;
  readonly reason?: string;
  /** Senders add ids of their own, such as `workspaceId`, which some listeners read. */
  readonly [field: string]: unknown;
}

const EVERYTHING = "all";

const SERVER_TOPICS: ReadonlySet<unknown> = new Set([
  EVERYTHING,
  "authorization",
  "budgets",
  "extensions",
  "mcp",
  "memory-pack",
  "workflow-runs",
  "line",
  "checkpoints",
  "session-env",
  "git-status",
  "workspace-files",
  "entities",
  "notifications",
  "analytics",
  "desktop-update",
  "health",
  "desktop-capabilities",
  "device-pairing",
  "launch-witness",
  "project-progress",
  "project-intelligence",
  "provider-account-status",
  "screen-recordings",
  "media.streams.changed",
  "computer.takeover.changed",
  "meeting-recorder",
  "project-evaluations",
  "agent-test-runs",
  "line-external-ci",
]);

const invalidations = createListeners<[ControlInvalidationEvent]>();
const realtimeConnected = createStore(false);
let pinnedForPreview = false;

/** Handles a control event. Returns false unless it is an invalidation with a known topic. */
export function applyControlInvalidationEvent(type: string, payload: unknown): boolean {
  if (type !== "state.invalidate" || !isInvalidation(payload)) return false;
  emitControlInvalidation(payload);
  return true;
}

export function emitControlInvalidation(event: ControlInvalidationEvent): void {
  invalidations.emit(event);
}

/** Events of the topic "all" reach every listener, whatever its topics. */
export function subscribeControlInvalidations(
  topics: readonly string[],
  listener: (event: ControlInvalidationEvent) => void,
): () => void {
  const wanted = new Set([EVERYTHING, ...topics]);
  return invalidations.subscribe((event) => {
    if (wanted.has(event.topic)) listener(event);
  });
}

/**
 * Conversations are ingested into memory constantly; that alone does not make cached reads stale.
 */
export function isConversationIngestInvalidation(event: ControlInvalidationEvent): boolean {
  return (
    event.topic === "memory-pack" &&
    (event.reason === "conversation.updated" || event.reason === "message.ingested")
  );
}

export function setControlRealtimeConnected(connected: boolean): void {
  if (!pinnedForPreview) realtimeConnected.set(connected);
}

export function isControlRealtimeConnected(): boolean {
  return realtimeConnected.getSnapshot();
}

export function subscribeControlRealtimeConnection(
  listener: (connected: boolean) => void,
): () => void {
  return realtimeConnected.subscribe(() => listener(realtimeConnected.getSnapshot()));
}

export function useControlRealtimeConnected(): boolean {
  return useStore(realtimeConnected);
}

/** Permanently reports the connection as up, for UI previews that run without a server. */
export function pinControlRealtimeConnectedForPreview(): void {
  realtimeConnected.set(true);
  pinnedForPreview = true;
}

function isInvalidation(payload: unknown): payload is ControlInvalidationEvent {
  return isRecord(payload) && SERVER_TOPICS.has(payload.topic);
}
