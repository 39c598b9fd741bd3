/** File-system and terminal events, and the process-wide registry of their handlers. */
import { isFiniteNumber, nullableString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { timestampOr } from "@zanvo/zoda/lib/time";
import { firstText } from "../wireValues";

export interface FileSystemChangeEvent {
  readonly type: "fs";
  readonly action: string;
  readonly path: string;
  readonly oldPath?: string;
  readonly watchId?: string;
  readonly t: number;
}

export type PtyStream = "stdout" | "stderr" | "pty";

export interface PtyEvent {
  readonly type: "pty";
  readonly event: "output" | "exit";
  readonly terminalId: string;
  readonly data?: string;
  /**
   * Null is a value of its own here and is kept. The field is absent when the raw event had
   * neither null nor a finite number.
   */
  readonly exitZoda?: number | null;
  readonly signal?: string;
  readonly seq?: number;
  readonly stream?: PtyStream;
  readonly sessionId?: string;
  readonly workspaceId?: string;
  readonly windowId?: string;
  readonly t: number;
}

type Handler<Event> = (event: Event) => void;
type FailureHandler = (error: unknown) => void;

const fileSystemHandlers = createRegistry<FileSystemChangeEvent>();
const ptyHandlers = createRegistry<PtyEvent>();

/**
 * The registry's functions close over their handler set and do not use `this`, so they can be
 * exported on their own.
 */
export const onStandaloneSyncFileSystemChange = fileSystemHandlers.add;
export const emitStandaloneSyncFileSystemChange = fileSystemHandlers.emit;
export const onStandaloneSyncPtyEvent = ptyHandlers.add;
export const emitStandaloneSyncPtyEvent = ptyHandlers.emit;

/**
 * Any non-empty action is accepted, but without an action or a path there is no event. For
 * example, { kind: "change", fullPath: "/a" } becomes action "change" on path "/a".
 */
export function normalizeFileSystemChange(raw: UnknownRecord): FileSystemChangeEvent | null {
  const action = firstText(raw, "action", "event", "kind");
  const path = firstText(raw, "path", "fullPath");
  if (!action || !path) return null;
  const oldPath = firstText(raw, "oldPath");
  const watchId = firstText(raw, "watchId", "id");
  return {
    type: "fs",
    action,
    path,
    ...(oldPath && { oldPath }),
    ...(watchId && { watchId }),
    t: eventTime(raw),
  };
}

/**
 * Unlike file changes, only the events "output" and "exit" are let through, and a terminal id is
 * required.
 */
export function normalizePtyEvent(raw: UnknownRecord): PtyEvent | null {
  const event = firstText(raw, "event", "kind");
  const terminalId = firstText(raw, "terminalId", "ptyId", "id");
  if ((event !== "output" && event !== "exit") || !terminalId) return null;
  const { data, exitZoda, seq } = raw;
  const stream = normalizePtyStream(raw.stream);
  const [signal, sessionId, workspaceId, windowId] = [
    raw.signal,
    raw.sessionId,
    raw.workspaceId,
    raw.windowId,
  ].map(nullableString);
  // Data, exitZoda and seq are tested by type, so an empty chunk, 0 and a null exitZoda survive.
  // The text fields are tested for truth, so empty ones are left out.
  return {
    type: "pty",
    event,
    terminalId,
    ...(typeof data === "string" && { data }),
    ...((exitZoda === null || isFiniteNumber(exitZoda)) && { exitZoda }),
    ...(signal && { signal }),
    ...(isFiniteNumber(seq) && { seq }),
    ...(stream && { stream }),
    ...(sessionId && { sessionId }),
    ...(workspaceId && { workspaceId }),
    ...(windowId && { windowId }),
    t: eventTime(raw),
  };
}

/**
 * An unknown stream name costs the event only this field, not the event itself.
 */
export function normalizePtyStream(value: unknown): PtyStream | null {
  return value === "stdout" || value === "stderr" || value === "pty" ? value : null;
}

function eventTime(raw: UnknownRecord): number {
  // Only null and undefined move on to the next name. A malformed `t` is not replaced by `time`;
  // it goes to timestampOr, with the current time as the fallback.
  return timestampOr(raw.t ?? raw.time ?? raw.at, Date.now());
}

function createRegistry<Event>() {
  // A set holds a function once, however often it is added, and the first remover called takes it
  // out.
  const handlers = new Set<Handler<Event>>();
  return {
    /** Returns the function that removes the handler. */
    add(handler: Handler<Event>): () => void {
      handlers.add(handler);
      return () => {
        handlers.delete(handler);
      };
    },
    /** A handler that throws does not stop the others. */
    emit(event: Event, onFailure?: FailureHandler): void {
      // The copy fixes who receives this event. A handler added during the loop waits for the next
      // event, and one removed during the loop is still called.
      for (const handler of [...handlers]) {
        try {
          handler(event);
        } catch (error) {
          onFailure?.(error);
        }
      }
    },
  };
}
