/** Shows a message that the server has accepted until the transcript reload brings its record. */
import { createLog } from "@zanvo/zoda/lib/log";
import { finiteNumberOrNull, nullableString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { timestampOr } from "@zanvo/zoda/lib/time";
import { safeSessionPreviewText } from "@zanvo/zoda/projection/turns/previewText";
import type { Session, SessionRow } from "@zanvo/zoda/records/session";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import type { SyncClientCore } from "../clientCore";
import { hasNewerActivity } from "../transcripts/turnLiveness";

const log = createLog("standalone sync");

export interface AcceptedMessage {
  readonly text: string;
  readonly displayText?: string;
  readonly localId: string;
  /** The server's row for the message, when the response held one. */
  readonly posted: UnknownRecord | null;
  readonly now: number;
}

export function optimisticUserMessage(accepted: AcceptedMessage): StoreMessage {
  const { text, displayText, localId, posted, now } = accepted;
  const createdAt = timestampOr(posted?.createdAt, now);
  return {
    id: nullableString(posted?.id) ?? `local:${localId}`,
    seq: finiteNumberOrNull(posted?.seq),
    createdAt,
    updatedAt: timestampOr(posted?.updatedAt, createdAt),
    localId,
    role: "user",
    kind: "user-text",
    text: displayText?.trim() || text,
    ...(displayText !== undefined && { displayText }),
    content: { type: "text", text },
    pendingReconciliation: true,
  };
}

/** `before` is the session as it was when the request left. */
export function showAcceptedMessage(
  core: SyncClientCore,
  before: Session,
  accepted: AcceptedMessage,
  activeTurnModel: string | null,
): void {
  const sessionId = before.id;
  const context = core.captureReadContext();
  const write = (change: () => void): void => {
    if (core.isCurrentReadContext(context) && core.session(sessionId)) despiteListeners(change);
  };
  const message = optimisticUserMessage(accepted);
  const isLoaded = isInTranscript(core, sessionId, accepted);
  if (!isLoaded) {
    const streamedAt = core.streamingText(sessionId)?.updatedAt ?? 0;
    if (streamedAt < message.createdAt) write(() => core.clearStreamingText(sessionId));
    write(() => core.state.upsertSessionMessageByLocalId(sessionId, message));
  }
  // A loaded transcript, too, knows more about this turn than the response does.
  const startsTurn = !isLoaded && !hasNewerActivity(before, core.session(sessionId));
  const fields = {
    ...(!isLoaded && previewOf(message)),
    ...(startsTurn && turnStart(message, accepted.now)),
    ...((startsTurn || core.session(sessionId)?.turnInFlight) && { activeTurnModel }),
  };
  write(() => core.applySessionUpdates([{ ...fields, id: sessionId }]));
}

/** The row's id counts too: a queued message need not have a local id. */
function isInTranscript(
  core: SyncClientCore,
  sessionId: string,
  { localId, posted }: AcceptedMessage,
): boolean {
  const messages = core.state.sessionMessages.get(sessionId)?.messages ?? [];
  return messages.some(
    (message) =>
      (message.localId === localId || message.id === posted?.id) &&
      !message.pendingReconciliation &&
      !message.pendingSend,
  );
}

function turnStart(message: StoreMessage, now: number): Omit<SessionRow, "id"> {
  return {
    active: true,
    activeAt: now,
    thinking: true,
    // Streamed text from before this time is dropped, and it carries the server's time, not ours.
    thinkingAt: Math.min(now, message.createdAt),
    turnInFlight: true,
    turnInFlightAt: now,
  };
}

function previewOf({ createdAt, updatedAt, text }: StoreMessage): Omit<SessionRow, "id"> {
  return {
    lastMessageAt: createdAt,
    lastMessagePreview: safeSessionPreviewText(text),
    updatedAt,
  };
}

/** The store rethrows a listener's failure. The send must not fail for it, or the user sends again. */
function despiteListeners(change: () => void): void {
  try {
    change();
  } catch (error) {
    log.warn("A store listener failed after a message was accepted.", error);
  }
}
