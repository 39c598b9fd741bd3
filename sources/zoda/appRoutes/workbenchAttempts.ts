/** Links that open one recorded attempt of a work item. */

import { isOneOf } from "@zanvo/zoda/lib/records";
import {
  decodeUriComponentOrNull,
  isExactIdentity,
  isUriEncodable,
  splitAtFirst,
} from "./routeSegments";

export interface WorkbenchAttemptTarget {
  readonly workItemId: string;
  readonly workItemRevision: number;
  readonly attemptId: string;
}

export type WorkbenchAttemptRead =
  | { readonly kind: "none" }
  | { readonly kind: "target"; readonly target: WorkbenchAttemptTarget }
  | { readonly kind: "invalid"; readonly message: string };

export type WorkbenchAttemptParams = {
  readonly [Key in keyof WorkbenchAttemptTarget]?: string | null;
};

const ATTEMPT_KEYS = ["workItemId", "workItemRevision", "attemptId"] as const;
/**
 * Counted in characters of the still encoded query and tested before it is split, so the work done
 * on a long link stays bounded.
 */
const MAX_QUERY_LENGTH = 8192;

const INEXACT: WorkbenchAttemptRead = {
  kind: "invalid",
  message:
    "This execution link needs an exact task, positive whole revision and attempt. Open the recorded attempt again.",
};
const ALTERED: WorkbenchAttemptRead = {
  kind: "invalid",
  message:
    "The execution link could not be read without changing its identity. Open the recorded attempt again.",
};
const WRONG_SECTION: WorkbenchAttemptRead = {
  kind: "invalid",
  message: "An exact execution link opens in Tasks.",
};

export function readWorkbenchAttemptRoute({
  workItemId,
  workItemRevision,
  attemptId,
}: WorkbenchAttemptParams): WorkbenchAttemptRead {
  // A work item alone is an ordinary link, so it gives "none". An attempt or a revision makes it
  // an attempt link, and from then on all three values must be valid.
  if ((attemptId ?? workItemRevision ?? null) === null) return { kind: "none" };
  // Refuses signs, exponents and leading zeros, so one revision has one spelling. Sixteen digits
  // can still exceed the exact range: "9007199254740992" matches but fails the safe integer test
  // below.
  const revision = /^[1-9]\d{0,15}$/.test(workItemRevision ?? "")
    ? Number(workItemRevision)
    : Number.NaN;
  if (
    !isExactIdentity(workItemId) ||
    !isExactIdentity(attemptId) ||
    !Number.isSafeInteger(revision)
  )
    return INEXACT;
  return { kind: "target", target: { workItemId, workItemRevision: revision, attemptId } };
}

/** Stricter than `URLSearchParams`, which would replace a broken escape and so change an id. */
export function readWorkbenchAttemptSearch(query: string): WorkbenchAttemptRead {
  if (query.length > MAX_QUERY_LENGTH) return INEXACT;
  const parts = query.split("&");
  if (parts.length !== ATTEMPT_KEYS.length) return INEXACT;
  const params: Partial<Record<keyof WorkbenchAttemptTarget, string>> = {};
  for (const part of parts) {
    const [name, value] = splitAtFirst(part, "=").map(decodeQueryText);
    // Exactly three parts with known, unrepeated names mean that each key is present once. A part
    // without "=" has no value and is refused.
    if (!isOneOf(ATTEMPT_KEYS, name) || name in params || typeof value !== "string") return INEXACT;
    params[name] = value;
  }
  return readWorkbenchAttemptRoute(params);
}

function decodeQueryText(text: string | undefined): string | null {
  if (text === undefined || !isUriEncodable(text)) return null;
  // "+" must be replaced before decoding: "t+1" becomes "t 1", while "t%2B1" keeps its plus and
  // becomes "t+1".
  return decodeUriComponentOrNull(text.replaceAll("+", " "));
}

/**
 * The reverse of readWorkbenchAttemptRoute. Without a target all values are undefined, which reads
 * back as "none".
 */
export function workbenchAttemptParams(
  target?: WorkbenchAttemptTarget | null,
): WorkbenchAttemptParams {
  return {
    workItemId: target?.workItemId,
    attemptId: target?.attemptId,
    workItemRevision: target?.workItemRevision.toString(),
  };
}

export function matchesWorkbenchAttempt(
  a: WorkbenchAttemptTarget,
  b: WorkbenchAttemptTarget,
): boolean {
  return ATTEMPT_KEYS.every((key) => a[key] === b[key]);
}

export function hasWorkbenchAttemptQuery(query: string): boolean {
  return query.split("&").some((part) => {
    // Names are decoded before the comparison, so "attempt%49d" is recognised as "attemptId"
    // although its spelling differs.
    const name = decodeQueryText(splitAtFirst(part, "=")[0]);
    return name === "attemptId" || name === "workItemRevision";
  });
}

/** Checks the parameters that the router gave a screen against the raw query of its link. */
export function readWorkbenchAttemptSnapshot(
  params: WorkbenchAttemptParams,
  section: string | null | undefined,
  query: string | null,
): WorkbenchAttemptRead {
  const routed = readWorkbenchAttemptRoute(params);
  // The router found no attempt; if the raw query still names one, the link lost it on the way and
  // must not open as an ordinary page.
  if (routed.kind === "none")
    return query !== null && hasWorkbenchAttemptQuery(query) ? ALTERED : routed;
  if (section !== "work") return WRONG_SECTION;
  if (query === null) return routed;
  const raw = readWorkbenchAttemptSearch(query);
  if (raw.kind !== "target") return raw;
  // Also reached when the routed values are invalid but the raw query is exact, which counts as
  // altered too.
  return routed.kind === "target" && matchesWorkbenchAttempt(routed.target, raw.target)
    ? routed
    : ALTERED;
}
