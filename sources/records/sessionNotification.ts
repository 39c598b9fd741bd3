import type { UnknownRecord } from "@zanvo/zoda/lib/records";

/** A decrypted notification, found in a transcript or received as a realtime event. */
export interface SessionNotification {
  readonly id: string;
  readonly seq: number;
  /** Only a notification found in a transcript has a time. */
  readonly createdAt?: number;
  /** For example "session.awaitingApproval". */
  readonly category: string;
  readonly title: string;
  readonly body?: string;
  readonly kind?: string;
  readonly urgency?: string;
  readonly deepLink?: string;
  readonly collapseId?: string;
  readonly threadId?: string;
  readonly nativeMode?: string;
  readonly targetOs?: readonly string[];
  readonly requestId?: string;
  readonly workflowRunId?: string;
  readonly executionCommunication?: UnknownRecord;
  /** Found in a transcript's history: it is recorded but not presented. */
  readonly historyOnly?: boolean;
}

const REQUEST_CATEGORIES = ["session.awaitingApproval", "workflow.gateWaiting"];

/** The id of the request whose answer withdraws the notification. Null when no answer does. */
export function awaitedRequestId({
  category = "",
  requestId,
}: Partial<SessionNotification>): string | null {
  return requestId && REQUEST_CATEGORIES.includes(category) ? requestId : null;
}
