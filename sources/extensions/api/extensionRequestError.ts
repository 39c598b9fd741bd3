/** The error of install, preview, update and policy requests: refused, or of unknown effect. */
import { asArray, asRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { type Diagnostic, type DiagnosticCategory, diagnose } from "./diagnostics";

/**
 * Anchored at both ends, with an id segment that cannot hold `/`, `?` or `#`. A match makes
 * `extensionApiJson` throw `ExtensionRequestError` instead of a plain `Error`, so a new lifecycle
 * step must be added here to get an outcome.
 */
const LIFECYCLE_PATH =
  /^\/v1\/extensions\/[^/?#]+\/(?:preview-install|install|preview-update|update|accept-policy)$/;

/**
 * The only server messages that may replace the generic summary, and only on an exact match.
 */
const KNOWN_SUMMARIES = [
  "Extension install preview is blocked.",
  "The signed package permissions could not be verified; update was not applied.",
];

const WORDING = {
  refused: { summary: "The extension request was refused.", closing: "Request refused." },
  unconfirmed: {
    summary: "The extension request could not be confirmed.",
    closing:
      "Outcome unconfirmed. Refresh the current extension state before repeating this action.",
  },
};

/**
 * These count as refused whatever the body says. 409 is judged by its body in
 * `extensionResponseError`, and a status such as 500 stays unconfirmed even when a diagnostic is
 * found.
 */
const REFUSAL_STATUSES = [400, 401, 403, 404, 422, 429];
const MAX_DIAGNOSTICS = 3;
const MAX_ERRORS_READ = 16;

export interface ExtensionFailureEvidence {
  /** Null when no response arrived. */
  readonly status: number | null;
  /** An unconfirmed request may have taken effect, so nothing may retry it automatically. */
  readonly outcome: "refused" | "unconfirmed";
  readonly errorClass: DiagnosticCategory | "transport";
}

export class ExtensionRequestError extends Error implements ExtensionFailureEvidence {
  override readonly name = "ExtensionRequestError";
  readonly status: ExtensionFailureEvidence["status"];
  readonly outcome: ExtensionFailureEvidence["outcome"];
  readonly errorClass: ExtensionFailureEvidence["errorClass"];
  readonly diagnostics: readonly string[];

  constructor(
    { status, outcome, errorClass }: ExtensionFailureEvidence,
    diagnostics: readonly string[] = [],
    summary = WORDING[outcome].summary,
  ) {
    // With a null status the "HTTP" prefix is left out, since there was no response to quote.
    const closing = `${status === null ? "" : `HTTP ${status}. `}${WORDING[outcome].closing}`;
    super([summary, ...diagnostics, closing].join("\n"));
    this.status = status;
    this.outcome = outcome;
    this.errorClass = errorClass;
    // Copied before freezing, so the caller's own array stays changeable and cannot alter the
    // error later.
    this.diagnostics = Object.freeze([...diagnostics]);
  }
}

export function isExtensionLifecycleRequest(path: string): boolean {
  return LIFECYCLE_PATH.test(path);
}

export function extensionResponseError(body: unknown, status: number): ExtensionRequestError {
  const failure = asRecord(body);
  const diagnostics = diagnosticsOf(failure);
  // When nothing matches, `summary` is undefined and the constructor's default wording for the
  // outcome applies.
  const summary = KNOWN_SUMMARIES.find((known) => known === failure.message);
  // A bare conflict may mean that an earlier attempt went through.
  const isExplainedConflict = status === 409 && (diagnostics.length > 0 || summary !== undefined);
  const outcome =
    REFUSAL_STATUSES.includes(status) || isExplainedConflict ? "refused" : "unconfirmed";
  // The first diagnostic decides the class, so the reading order in `diagnosticsOf` matters.
  const errorClass =
    diagnostics[0]?.category ?? (status === 401 || status === 403 ? "access" : "request");
  const texts = diagnostics.map(({ text }) => text);
  return new ExtensionRequestError({ status, outcome, errorClass }, texts, summary);
}

/**
 * A status is passed when a successful response had no usable result; the outcome is unconfirmed
 * either way.
 */
export function extensionTransportError(status: number | null = null): ExtensionRequestError {
  return new ExtensionRequestError({ status, outcome: "unconfirmed", errorClass: "transport" });
}

/** For reports that must carry no message text. */
export function extensionFailureEvidence({
  status,
  outcome,
  errorClass,
}: ExtensionRequestError): ExtensionFailureEvidence {
  // Picks the fields one by one, since returning the error itself would carry its message and
  // diagnostics along.
  return { status, outcome, errorClass };
}

/**
 * Reads `error`, `zoda` and `message` before the list. Repeated texts are merged before the cut to
 * three, so a duplicate does not use up a place.
 */
function diagnosticsOf({ error, zoda, message, errors }: UnknownRecord): Diagnostic[] {
  const values = [error, zoda, message, ...asArray(errors).slice(0, MAX_ERRORS_READ)];
  const found = values.flatMap((value) => diagnose(value) ?? []);
  const byText = new Map(found.map((diagnostic) => [diagnostic.text, diagnostic]));
  return [...byText.values()].slice(0, MAX_DIAGNOSTICS);
}
