/** Translates the control hub's events into invalidations of cached state. */
import { isRecord } from "@zanvo/zoda/lib/records";
import { emitControlInvalidation } from "./controlInvalidation";
import type { DurableEvent } from "./realtimeSession";

/**
 * Compared with a lower-cased path that has forward slashes, so both constants must be written
 * that way. The leading slash makes the folder match as a whole name.
 */
const STATE_FOLDER = "/.zanvo/";
const CHECKPOINTS_FOLDER = "/.zanvo/checkpoints/";

export function invalidateExecutionEnvironment(payload: unknown): void {
  emitControlInvalidation({
    topic: "entities",
    entityType: "execution-environment",
    entityId: textField(payload, "id"),
    reason: "execution-environment-upsert",
  });
}

/**
 * Works out the topics from the path alone. `C:\App\.Zanvo\Checkpoints\1` becomes
 * `c:/app/.zanvo/checkpoints/1` and invalidates "workspace-files" and "checkpoints". A missing
 * path counts as an ordinary file.
 */
export function invalidateChangedFiles(payload: unknown): void {
  const path = (textField(payload, "path") ?? "").replaceAll("\\", "/").toLowerCase();
  const reason = "filesystem-change";
  const where = {
    machineId: textField(payload, "machineId"),
    sessionId: textField(payload, "sessionId"),
    workspaceId: textField(payload, "workspaceId"),
    reason,
  };
  const isOwnState = path.includes(STATE_FOLDER);
  if (!isOwnState) emitControlInvalidation({ topic: "git-status", ...where });
  emitControlInvalidation({ topic: "workspace-files", ...where });
  // Has to be tested before `isOwnState`, which is also true for each checkpoint path and would
  // hide this branch.
  if (path.includes(CHECKPOINTS_FOLDER)) {
    emitControlInvalidation({ topic: "checkpoints", ...where });
  } else if (isOwnState) {
    // Sent without the machine, session and workspace, unlike the other topics here.
    emitControlInvalidation({ topic: "memory-pack", reason });
  }
}

/**
 * Maps a durable event to at most one invalidation. A type that is unknown or not a string falls
 * through without an error.
 */
export function applyDomainEvent({ type, subject, data }: DurableEvent): void {
  const entityId = textField(subject, "id");
  if (type === "suite.notification" || type === "suite.notification.state") {
    emitControlInvalidation({ topic: "notifications", entityId, reason: type });
  } else if (typeof type === "string" && type.startsWith("zanvo.workflow.vnext.")) {
    emitControlInvalidation({
      topic: "entities",
      entityType: "workflow-vnext",
      entityId,
      workspaceId: textField(data, "workspaceId"),
      reason: "workflow-vnext-updated",
    });
  } else if (type === "execution.updated") {
    // The subject's id wins; `data.executionId` is used only if the subject has no text id.
    emitControlInvalidation({
      topic: "entities",
      entityType: "execution",
      entityId: entityId ?? textField(data, "executionId"),
      reason: "execution-updated",
    });
  } else if (type === "conversation.updated" || type === "message.ingested") {
    emitControlInvalidation({ topic: "memory-pack", reason: type });
  }
}

/**
 * Payloads are untyped, so a missing record, a missing member and a value such as 7 all give null
 * and nothing throws.
 */
function textField(record: unknown, name: string): string | null {
  const value = isRecord(record) ? record[name] : undefined;
  return typeof value === "string" ? value : null;
}
