/** What stands in a transcript in the place of a gate: a plan review, one line on the answer, or nothing. */

import { textOf, trimmedOrNull } from "@zanvo/zoda/lib/records";
import { capitalized, collapseWhitespace, cutText } from "@zanvo/zoda/lib/text";
import type { StoreMessage, ToolPermission } from "@zanvo/zoda/records/storeMessage";
import { nonEmptyString } from "../messages/fieldReaders";
import { PLAN_REVIEW_TOOL } from "../messages/sessionEnvelope";
import { recordOf } from "../messages/toolValues";
import { guardedToolOfGateId } from "./gateIds";
import type { ToolCallGroup, ToolMessage } from "./toolCallGroups";

const EXPIRY_REASON = /approval (?:request )?expired/i;
const MAX_REASON_LENGTH = 160;

export function guardedToolName({ start, base }: ToolCallGroup): string {
  return nonEmptyString(start?.text) ?? guardedToolOfGateId(base.tool.id);
}

/** The answer as an expired permission, when it is the denial that the server gives on expiry. */
export function expiredPermission({ tool, createdAt }: ToolMessage): ToolPermission | null {
  const answer = tool.permission;
  if (answer?.status !== "denied" || !EXPIRY_REASON.test(answer.reason ?? "")) return null;
  return { ...answer, id: tool.id, status: "expired", expiredAt: createdAt };
}

export function mergeGate(group: ToolCallGroup, name: string): StoreMessage | null {
  const { start, end, base } = group;
  const isPlanReview = name === PLAN_REVIEW_TOOL;
  if (isPlanReview && start) {
    const input = start.tool.input ?? start.tool.arguments ?? {};
    const tool = { ...start.tool, name, input, arguments: input };
    // The store marks a review that the user dismissed as completed; it must not run again.
    const state = tool.state === "completed" ? "completed" : "running";
    if (!end) return { ...start, tool: { ...tool, state } };
    const permission = expiredPermission(end);
    if (permission) {
      return {
        ...start,
        tool: { ...tool, state: "error", completedAt: end.createdAt, permission },
      };
    }
  }
  const answer = end?.tool.permission;
  if (!end || (!isPlanReview && answer?.status === "approved")) return null;

  const outcome = isPlanReview ? planOutcome(answer) : refusal(answer, guardedToolName(group));
  const wholeReason = trimmedOrNull(answer?.reason);
  const text = withReason(outcome, wholeReason ?? "");
  const plan = isPlanReview ? textOf(recordOf(start?.tool.input), "plan") : null;
  // A plan's outcome has a single line, which a phone cuts even earlier.
  const hasMore = wholeReason !== null && (plan !== null || !isInLine(wholeReason));
  const { tool: _tool, ...message } = base;
  return {
    ...message,
    kind: "system",
    role: "system",
    createdAt: end.createdAt,
    text,
    content: {
      type: "text",
      text,
      ...(plan !== null && { plan }),
      ...(hasMore && { wholeReason }),
    },
  };
}

function planOutcome(answer: ToolPermission | undefined): string {
  if (answer?.status === "approved") {
    return answer.mode === "acceptEdits" ? "Plan approved with edits enabled" : "Plan approved";
  }
  return answer?.decision === "abort" ? "Plan review cancelled" : "Plan rejected";
}

function refusal(answer: ToolPermission | undefined, toolName: string): string {
  const label = toolName
    .replace(/^znv_/, "")
    .split(/[_\s-]+/)
    .filter((word) => word !== "")
    .map(capitalized)
    .join(" ");
  return `${answer?.decision === "abort" ? "Stopped" : "Denied"} ${label || "Tool"}`;
}

/** Whether the reason's place in the outcome's text says all of it. */
function isInLine(reason: string): boolean {
  return !reason.includes("\n") && collapseWhitespace(reason).length <= MAX_REASON_LENGTH;
}

function withReason(text: string, rawReason: string): string {
  const reason = collapseWhitespace(rawReason);
  if (reason === "") return text;
  if (reason.length <= MAX_REASON_LENGTH) return `${text}: ${reason}`;
  return `${text}: ${cutText(reason, MAX_REASON_LENGTH - 3).trimEnd()}...`;
}
