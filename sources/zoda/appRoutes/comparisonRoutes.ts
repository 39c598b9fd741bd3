/*
 * Writes and reads the links of the comparisons page, which show the page itself, a report on one
 * reference or a pair. The builders escape the ids and append to a common base path; the parser
 * strips that base and tries the empty rest, the pair form and the report form in turn. The
 * builders do not validate, so a link built from a malformed id or revision can be one that the
 * parser refuses.
 */
import { isOneOf } from "@zanvo/zoda/lib/records";
import { pathSegment } from "@zanvo/zoda/lib/urlPath";

export const COMPARISONS_PATH = "/analytics/comparisons";

const REFERENCE_KINDS = [
  "experiment",
  "case",
  "manifest",
  "run",
  "evidence",
  "evaluation",
  "comparison",
] as const;
/**
 * The report pattern admits ten digits, so this bound has to be checked after the number is read.
 */
const MAX_REVISION = 1_000_000;
const PAIR = /^\/pairs\/(cmp_[0-9a-f]{32})$/;
/**
 * Captures kind, id, revision, hash and optional arm. A revision starts with 1 to 9, so 0 and "01"
 * do not match.
 */
const REPORT =
  /^\/reports\/([a-z]+)\/([\w-]{1,160})\/([1-9]\d{0,9})\/([0-9a-f]{64})(?:\/arms\/([\w-]{1,160}))?$/;

export interface ComparisonReference {
  readonly kind: (typeof REFERENCE_KINDS)[number];
  readonly id: string;
  readonly revision: number;
  readonly sha256: string;
}

export interface ComparisonsRoute {
  readonly type: "comparisons";
  readonly reference: ComparisonReference | null;
  readonly pairId?: string;
  readonly selectedArmId?: string;
}

/** Only a comparison has arms; for the other kinds `armId` is ignored. */
export function comparisonsRoutePath(
  reference?: ComparisonReference | null,
  armId?: string | null,
): string {
  if (!reference) return COMPARISONS_PATH;
  const { kind, id, revision, sha256 } = reference;
  const arm = armId && kind === "comparison" ? `/arms/${pathSegment(armId)}` : "";
  return `${COMPARISONS_PATH}/reports/${kind}/${pathSegment(id)}/${revision}/${sha256}${arm}`;
}

export function comparisonPairPath(pairId: string): string {
  return `${COMPARISONS_PATH}/pairs/${pathSegment(pairId)}`;
}

/**
 * The prefix test alone would admit a longer word after the base path; such a rest then fails both
 * patterns and gives null.
 */
export function parseComparisonsRoute(path: string): ComparisonsRoute | null {
  if (!path.startsWith(COMPARISONS_PATH)) return null;
  const rest = path.slice(COMPARISONS_PATH.length);
  if (rest === "") return { type: "comparisons", reference: null };
  const pairId = PAIR.exec(rest)?.[1];
  if (pairId) return { type: "comparisons", reference: null, pairId };

  const [, kind, id, digits, sha256, selectedArmId] = REPORT.exec(rest) ?? [];
  const revision = Number(digits);
  // Without a match `revision` is NaN, which is not greater than the bound; the missing kind and
  // id are what give null then. A revision of 1000001 matches the pattern and fails here.
  if (!isOneOf(REFERENCE_KINDS, kind) || !id || !sha256 || revision > MAX_REVISION) return null;
  // An arm on another kind is refused here, whereas the builder drops it.
  if (selectedArmId && kind !== "comparison") return null;
  return {
    type: "comparisons",
    reference: { kind, id, revision, sha256 },
    ...(selectedArmId && { selectedArmId }),
  };
}
