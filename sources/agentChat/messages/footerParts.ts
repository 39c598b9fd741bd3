/** The texts under a message. */
import { useMinuteClock } from "@zanvo/zoda/lib/minuteClock";
import { useMemo } from "react";
import { formatTokens } from "./formatTokens";
import { formatLocalDateTime } from "./localTime";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const WEEK = 7 * DAY;
const ALLOWED_FUTURE_SKEW = 5 * MINUTE;

export interface AgentMessageFooterInput {
  /** When absent, the footer shows unless the message is a continuation. */
  readonly showFooter?: boolean;
  readonly isContinuation?: boolean;
  readonly timestamp?: number;
  readonly footerTokens?: number | null;
  readonly now?: number;
}

export interface AgentMessageFooterParts {
  readonly timestampLabel: string | null;
  readonly timestampTitle: string | null;
  readonly tokensLabel: string | null;
}

const NO_PARTS: AgentMessageFooterParts = {
  timestampLabel: null,
  timestampTitle: null,
  tokensLabel: null,
};

export function getAgentMessageFooterParts({
  isContinuation,
  showFooter = !isContinuation,
  timestamp = 0,
  footerTokens,
  now,
}: AgentMessageFooterInput): AgentMessageFooterParts {
  // A time beyond the date range, such as one in nanoseconds, gives NaN here.
  const date = new Date(timestamp);
  if (!showFooter || !(date.getTime() > 0)) return NO_PARTS;
  return {
    timestampLabel: formatMessageTimestamp(timestamp, now),
    timestampTitle: formatLocalDateTime(date, true),
    tokensLabel: formatTokens(footerTokens),
  };
}

/** A relative label within the last week, otherwise the date; empty for a time that is no valid date. */
export function formatMessageTimestamp(timestamp: number, now = Date.now()): string {
  const date = new Date(timestamp);
  if (Number.isNaN(date.getTime())) return "";
  const age = now - timestamp;
  if (age < -ALLOWED_FUTURE_SKEW || age >= WEEK) {
    return formatLocalDateTime(date, date.getFullYear() !== new Date(now).getFullYear());
  }
  if (age < MINUTE) return "just now";
  if (age < HOUR) return `${Math.floor(age / MINUTE)} min ago`;
  const [unit, count] = age < DAY ? ["hr", Math.floor(age / HOUR)] : ["day", Math.floor(age / DAY)];
  return `${count} ${unit}${count === 1 ? "" : "s"} ago`;
}

export function useAgentMessageFooterParts({
  showFooter,
  isContinuation,
  timestamp,
  footerTokens,
}: AgentMessageFooterInput): AgentMessageFooterParts {
  const now = useMinuteClock();
  return useMemo(
    () => getAgentMessageFooterParts({ showFooter, isContinuation, timestamp, footerTokens, now }),
    [showFooter, isContinuation, timestamp, footerTokens, now],
  );
}
