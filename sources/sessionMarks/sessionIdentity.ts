/** What lists and headers show of a session: its title, kind and colour, and their metrics. */
import { asRecord, isFilledText, nullableString } from "@zanvo/zoda/lib/records";
import type { MarkedSession } from "./sessionActivity";
import { sessionAccentColor } from "./sessionColors";

export const SESSION_IDENTITY_SOFT_TILE_SIZE = 30;
export const SESSION_IDENTITY_SOFT_HEADER_TILE_SIZE = 28;

export type SessionIdentityKind = "single-agent" | "group" | "magentic" | "chat";

export interface SessionIdentityRecord {
  readonly kind: SessionIdentityKind;
  readonly color: string;
}

const FORK_ENDING = " (fork)";

/**
 * The first filled text wins: the title, the summary, the last folder of the working directory,
 * then eight characters of the id. Both slash styles split the path and empty parts are dropped,
 * so "/home/dev/api/" gives "api". A bare "/" leaves no part and falls through to the id.
 */
export function sessionTitle({ id = "", metadata }: MarkedSession): string {
  const cwd = nullableString(asRecord(metadata?.zodaConfig).cwd);
  return (
    [metadata?.title, asRecord(metadata?.summary).text].find(isFilledText) ||
    cwd?.split(/[/\\]/).filter(Boolean).at(-1) ||
    id.slice(0, 8)
  );
}

/** A fork is stored under its original's title and "(fork)", which a list would cut off. */
export function forkNamedFirst(title: string): string {
  let name = title.trim();
  let mark = "";
  // Each ending removed adds one mark, so "Notes (fork) (fork)" becomes "Fork: Fork: Notes". The
  // trim comes first because a trailing space would hide the ending.
  for (; name.endsWith(FORK_ENDING); name = name.slice(0, -FORK_ENDING.length)) mark += "Fork: ";
  return mark + name;
}

export function getSessionIdentity(
  session: MarkedSession,
  fallbackKind = "zoda",
): SessionIdentityRecord {
  // The orchestrator in the metadata outranks `fallbackKind`, of which only "chat" has an effect.
  const kind = teamKind(session) ?? (fallbackKind === "chat" ? "chat" : "single-agent");
  return { kind, color: sessionAccentColor(session) };
}

export function isMultiAgentSession(session: MarkedSession): boolean {
  return teamKind(session) !== null;
}

function teamKind({ metadata }: MarkedSession): "group" | "magentic" | null {
  const { orchestrator } = asRecord(metadata?.zodaConfig);
  return orchestrator === "group" || orchestrator === "magentic" ? orchestrator : null;
}

/** Pixel sizes of the identity column of a desktop session row. */
export function desktopSessionIdentityMetrics(width: number) {
  const columnWidth = Math.max(16, Math.round(width));
  // Each share is rounded and never falls below `least`. A width of 40 gives rows of 31 and 26, a
  // total height of 59, and a ring and seal of 22. A width of 10 is raised to 16 and gives rows of
  // 16 and 13.
  const share = (fraction: number, least: number) =>
    Math.max(least, Math.round(columnWidth * fraction));
  const titleRowHeight = share(0.77, 16);
  const previewRowHeight = share(0.64, 13);
  const rowGap = 2;
  return {
    columnWidth,
    titleRowHeight,
    previewRowHeight,
    rowGap,
    totalHeight: titleRowHeight + rowGap + previewRowHeight,
    ringSize: Math.min(titleRowHeight, share(0.55, 11)),
    sealSize: Math.min(previewRowHeight, share(0.55, 10)),
  };
}
