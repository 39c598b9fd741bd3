/** Settles plan reviews locally, and keeps an expired one canceled when its transcript reloads. */
import type { StoreMessage, StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import type { ZanvoZodaStoreSnapshot } from "@zanvo/zoda/records/storeSnapshot";

export const EXPIRED_ZODA_PLAN_REVIEW_GUIDANCE =
  "This plan review expired after its agent runtime restarted. Request a new plan before approving changes.";

const MAX_DISMISSED_PLAN_REVIEWS = 32;

type PlanReviewMessage = StoreMessage & { readonly tool: StoreToolCall };

export function isZodaPlanReviewMessage(message: StoreMessage): message is PlanReviewMessage {
  return message.kind === "tool-call" && message.tool?.name === "zoda_plan_review";
}

export function applyDismissedZodaPlanReviewStates(
  messages: readonly StoreMessage[],
  dismissedIds: readonly string[] | undefined,
): readonly StoreMessage[] {
  if (!dismissedIds?.length) return messages;
  return messages.map((message) => {
    if (!isZodaPlanReviewMessage(message) || !dismissedIds.includes(message.id)) return message;
    const { tool } = message;
    if (tool.permission?.status !== "pending" && tool.state !== "running") return message;
    return settled(message, "canceled", EXPIRED_ZODA_PLAN_REVIEW_GUIDANCE);
  });
}

/** False when the transcript holds no such review. */
export function settlePersistedZodaPlanReview(
  snapshot: ZanvoZodaStoreSnapshot,
  sessionId: string,
  reviewId: string,
  status: string,
  guidance?: string | null,
  options: { readonly suppressFuturePendingSync?: boolean } = {},
): boolean {
  const entry = snapshot.sessionMessages.get(sessionId);
  const review = entry?.messages
    .filter(isZodaPlanReviewMessage)
    .findLast((message) => isNamed(message, reviewId));
  if (!entry || !review) return false;

  const messages = entry.messages.map((message) =>
    message === review ? settled(review, status, guidance) : message,
  );
  // A restarted agent can give the id of a call again, but no message has that of another.
  const dismissed = new Set(entry.dismissedZodaPlanReviewIds).add(review.id);
  snapshot.applySessionMessages(
    sessionId,
    messages,
    options.suppressFuturePendingSync
      ? { dismissedZodaPlanReviewIds: [...dismissed].slice(-MAX_DISMISSED_PLAN_REVIEWS) }
      : {},
  );
  return true;
}

/** Cancels a pending review that the server no longer waits for. False when it is not pending. */
export function dismissPersistedZodaPlanReview(
  snapshot: ZanvoZodaStoreSnapshot,
  sessionId: string,
  reviewId: string,
): boolean {
  // An answer, as from another device, is a message of its own.
  const latest = snapshot.sessionMessages
    .get(sessionId)
    ?.messages.findLast((message) => isNamed(message, reviewId));
  if (!latest || !isZodaPlanReviewMessage(latest)) return false;
  if (latest.tool.permission?.status !== "pending") return false;
  return settlePersistedZodaPlanReview(
    snapshot,
    sessionId,
    latest.id,
    "canceled",
    EXPIRED_ZODA_PLAN_REVIEW_GUIDANCE,
    { suppressFuturePendingSync: true },
  );
}

/** A review goes by the id of its message and by that of its call, which is what an answer names. */
function isNamed({ id, tool }: StoreMessage, reviewId: string): boolean {
  return id === reviewId || tool?.id === reviewId;
}

function settled(
  message: PlanReviewMessage,
  status: string,
  guidance?: string | null,
): StoreMessage {
  const { tool } = message;
  const text = guidance?.trim();
  return {
    ...message,
    tool: {
      ...tool,
      state: "completed",
      result: text ? { status, guidance: text } : { status },
      permission: {
        ...tool.permission,
        id: tool.permission?.id ?? tool.id ?? message.id,
        status,
      },
    },
  };
}
