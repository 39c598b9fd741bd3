import { isRecord } from "@zanvo/zoda/lib/records";
import { createListeners, createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";

/** Some kind of state on the server has changed. Whoever caches or shows it reads it again. */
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

/** Takes a control event of the server. False when it is no invalidation that this client knows. */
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

/** Conversations feed the memory all the time; that alone makes no read of it stale. */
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

/** Previews of the interface run without a server and still show it as connected, from now on. */
export function pinControlRealtimeConnectedForPreview(): void {
  realtimeConnected.set(true);
  pinnedForPreview = true;
}

function isInvalidation(payload: unknown): payload is ControlInvalidationEvent {
  return isRecord(payload) && SERVER_TOPICS.has(payload.topic);
}
