/** The line and the age that a session's row shows in a list. */
import { asRecord } from "@zanvo/zoda/lib/records";
import { formatDate } from "@zanvo/zoda/lib/time";
import type { Session } from "@zanvo/zoda/records/session";
import { compactSessionPreviewText, safeSessionPreviewText } from "./previewText";
import { SESSION_PREVIEW_NO_MESSAGES } from "./sessionPreview";

export const SESSION_PREVIEW_NO_FINAL_MESSAGE = "No final message";

const MINUTE_MS = 60_000;

type PreviewedSession = Partial<Pick<Session, "lastMessagePreview" | "lastMessageAt" | "metadata">>;
type DatedSession = Pick<Session, "createdAt"> & Partial<Pick<Session, "lastMessageAt">>;

export function sessionPreviewText(
  session: PreviewedSession,
  streaming?: { readonly text: string; readonly thinking: boolean } | null,
): string {
  const line =
    (streaming && !streaming.thinking ? safeSessionPreviewText(streaming.text) : null) ??
    // It is plain already. What looks like markup in it is the name of a file.
    session.lastMessagePreview;
  if (line) return line;
  if (!session.lastMessageAt) return SESSION_PREVIEW_NO_MESSAGES;
  const summary = asRecord(asRecord(session.metadata).summary);
  return compactSessionPreviewText(summary.text) ?? SESSION_PREVIEW_NO_FINAL_MESSAGE;
}

export function sessionPreviewTimestamp(session: DatedSession): number {
  return session.lastMessageAt ?? session.createdAt;
}

export function formatSessionPreviewAge(session: DatedSession, now = Date.now()): string {
  return formatCompactAge(sessionPreviewTimestamp(session), now);
}

/** Empty for a time that no date can hold. */
export function formatCompactAge(time: number, now = Date.now()): string {
  const age = Math.max(0, now - time);
  if (age < MINUTE_MS) return "now";
  const minutes = Math.round(age / MINUTE_MS);
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.round(minutes / 60);
  if (hours < 24) return `${hours}h`;
  const days = Math.round(hours / 24);
  return days < 14 ? `${days}d` : formatDate(time, { month: "short", day: "numeric" });
}
