/** Builds ripgrep's arguments and reads its JSON Lines output. */
import {
  asArray,
  asRecord,
  firstString,
  isFiniteNumber,
  numberOr,
  parseJson,
} from "@zanvo/zoda/lib/records";
import type { ContentSearchMatch } from "@zanvo/zoda/records/machineFiles";

const DEFAULT_MATCH_LIMIT = 200;

/** "-e" keeps a query that begins with "-" from being read as an option. */
export function buildRipgrepArgs(query: string, glob?: string | null): string[] {
  const pattern = glob?.trim();
  return ["--json", ...(pattern ? ["--glob", pattern] : []), "-e", query];
}

export function parseRipgrepMatches(
  body: unknown,
  limit = DEFAULT_MATCH_LIMIT,
): readonly ContentSearchMatch[] {
  const matches: ContentSearchMatch[] = [];
  for (const line of (firstString(asRecord(body).stdout) ?? "").split("\n")) {
    if (matches.length >= limit) break;
    const record = asRecord(parseJson(line));
    const match = record.type === "match" ? readMatch(record.data) : null;
    if (match) matches.push(match);
  }
  return matches;
}

/** Null for a path or line that is not UTF-8: ripgrep reports those as bytes instead of text. */
function readMatch(value: unknown): ContentSearchMatch | null {
  const data = asRecord(value);
  const path = firstString(asRecord(data.path).text);
  const line = numberOr(data.line_number, 0);
  const text = firstString(asRecord(data.lines).text);
  if (!path || line <= 0 || text === undefined) return null;
  const { start } = asRecord(asArray(data.submatches)[0]);
  return {
    path,
    line,
    ...(isFiniteNumber(start) && start >= 0 && { column: start + 1 }),
    preview: text.replace(/\r?\n$/, ""),
  };
}
