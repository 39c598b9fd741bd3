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
    if (!isZodaPlanReviewMessage(message)) return message;
    if (!dismissedIds.some((id) => isNamed(message, id))) return message;
    const { tool } = message;
    if (tool.permission?.status !== "pending" && tool.state !== "running") return message;
    const permissionId = tool.permission?.id ?? tool.id ?? message.id;
    return settled(message, permissionId, "canceled", EXPIRED_ZODA_PLAN_REVIEW_GUIDANCE);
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
  const isTarget = planReviewWithId(reviewId);
  if (!entry?.messages.some(isTarget)) return false;

  const messages = entry.messages.map((message) =>
    isTarget(message) ? settled(message, reviewId, status, guidance) : message,
  );
  const dismissed = new Set(entry.dismissedZodaPlanReviewIds).add(reviewId);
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
  const { messages = [] } = snapshot.sessionMessages.get(sessionId) ?? {};
  // An answer, as from another device, is a message of its own.
  const known = messages.filter((message) => isNamed(message, reviewId));
  const isPending =
    known.some(isZodaPlanReviewMessage) &&
    known.every(({ tool }) => tool?.permission?.status === "pending");
  if (!isPending) return false;
  return settlePersistedZodaPlanReview(
    snapshot,
    sessionId,
    reviewId,
    "canceled",
    EXPIRED_ZODA_PLAN_REVIEW_GUIDANCE,
    { suppressFuturePendingSync: true },
  );
}

function planReviewWithId(reviewId: string) {
  return (message: StoreMessage): message is PlanReviewMessage =>
    isZodaPlanReviewMessage(message) && isNamed(message, reviewId);
}

/** A review goes by the id of its message and by that of its call, which is what an answer names. */
function isNamed({ id, tool }: StoreMessage, reviewId: string): boolean {
  return id === reviewId || tool?.id === reviewId;
}

function settled(
  message: PlanReviewMessage,
  permissionId: string,
  status: string,
  guidance?: string | null,
): StoreMessage {
  const text = guidance?.trim();
  return {
    ...message,
    tool: {
      ...message.tool,
      state: "completed",
      result: text ? { status, guidance: text } : { status },
      permission: { ...message.tool.permission, id: permissionId, status },
    },
  };
}
