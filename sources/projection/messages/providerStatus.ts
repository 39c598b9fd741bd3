/** Reads the agent's loosely shaped reports on its LLM provider route into one kind of record. */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import {
  asRecord,
  finiteNumberOrNull,
  firstString,
  isFiniteNumber,
  isRecord,
  nullableString,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { timestampOr, toIsoTime } from "@zanvo/zoda/lib/time";
import type {
  ProviderStatus,
  ProviderStatusPatch,
  SessionEnvelope,
} from "@zanvo/zoda/records/storeMessage";
import { copyString, type Draft, nonEmptyString, setIfPresent } from "./fieldReaders";
import {
  instantFromDuration,
  normalizeProviderLimits,
  remainingFromLimits,
  resetAtFromLimits,
} from "./providerLimits";
import { eventTime, readSessionEnvelope } from "./sessionEnvelope";

const REQUEST_LIMITS = ["requests"];
/**
 * `remainingTokens` takes the smallest amount found under these names.
 */
const TOKEN_LIMITS = ["tokens", "input_tokens", "output_tokens"];
const PROVIDER_TROUBLE = /limit|quota|rate|usage|throttle|failover|provider|route/i;

/** Durations count from the report's own time, else from `fallbackBase`. */
export function normalizeProviderStatusPatch(
  report: unknown,
  fallbackBase = Date.now(),
): ProviderStatusPatch | null {
  if (!isRecord(report)) return null;
  // A filled `status` replaces the outer report entirely; fields beside it are not merged in. An
  // empty one is ignored.
  const source = isRecord(report.status) && hasFields(report.status) ? report.status : report;
  // Every `retryAfter` and `resetAfter` of the report is counted from this one instant.
  const base = timestampOr(firstString(source.observedAt, source.updatedAt), fallbackBase);
  const patch: Draft<ProviderStatusPatch> = {};
  // An empty text wins too, so a report can suppress a derived value with it.
  const setText = (field: TextField, ...candidates: unknown[]): void =>
    setIfPresent(patch, field, nonEmptyString(firstString(...candidates)));

  setText("providerId", source.providerId, source.provider);
  copyString(source, patch, "modelId");
  copyString(source, patch, "integrationAccountId");
  // The reported value comes first, so the derived one serves only where the report has no text
  // for the field.
  setText("severity", source.severity, deriveProviderSeverity(source));
  setText("kind", source.kind, deriveProviderKind(source));
  setText("message", source.message, source.errorMessage);
  setText("retryAt", source.retryAt, instantFromDuration(source.retryAfter, base));
  setText("resetAt", source.resetAt, resetAtFromLimits(source.limits, base));
  // A stated amount wins even when it is 0, since `??` passes over only null and undefined.
  // Otherwise the limits supply it.
  setIfPresent(
    patch,
    "remainingRequests",
    finiteNumberOrNull(source.remainingRequests) ??
      remainingFromLimits(source.limits, REQUEST_LIMITS),
  );
  setIfPresent(
    patch,
    "remainingTokens",
    finiteNumberOrNull(source.remainingTokens) ?? remainingFromLimits(source.limits, TOKEN_LIMITS),
  );
  const limits = normalizeProviderLimits(source.limits, base);
  if (limits.length > 0) patch.limits = limits;
  copyString(source, patch, "observedAt");
  // This has to follow the setting of `providerId`: the default "provider" applies only when that
  // id is known.
  setText("source", source.source, patch.providerId && "provider");
  // A source with fields has at least the derived severity "info", so null comes from an empty
  // report or from one that blanks its severity and says nothing else.
  return hasFields(patch) ? patch : null;
}

/**
 * The fields that `setText` may fill; the list and the two amounts are set separately.
 */
type TextField = Exclude<
  keyof ProviderStatusPatch,
  "limits" | "remainingRequests" | "remainingTokens"
>;

/**
 * The checks run from worst to mildest. An HTTP status from 400 up or an error message is an
 * error, and a request or token limit at exactly 0 is a warning. Limits under other names do not
 * raise the severity. Null is left for a source without fields.
 */
export function deriveProviderSeverity(source: UnknownRecord): "error" | "warning" | "info" | null {
  const refused = isFiniteNumber(source.httpStatus) && source.httpStatus >= 400;
  if (refused || nonEmptyString(source.errorMessage)) return "error";
  if (remainingFromLimits(source.limits, [...REQUEST_LIMITS, ...TOKEN_LIMITS]) === 0) {
    return "warning";
  }
  return hasFields(source) ? "info" : null;
}

/**
 * The order decides when several words occur: "rate quota" gives "quota_or_rate_limit" because
 * quota is tested before rate. Error texts come before limits, and limits before the mere presence
 * of a provider.
 */
export function deriveProviderKind(source: UnknownRecord): string | null {
  const error = [source.errorStatus, source.errorZoda, source.errorMessage]
    .map((part) => nullableString(part) ?? "")
    .join(" ")
    .toLowerCase();
  if (/resource_exhausted|quota/.test(error)) return "quota_or_rate_limit";
  if (error.includes("rate")) return "rate_limit";
  if (error.includes("auth")) return "auth_error";
  if (error.trim() !== "") return "provider_error";
  if (Array.isArray(source.limits) && source.limits.length > 0) return "usage_limits";
  const provider = nonEmptyString(source.provider) ?? nonEmptyString(source.providerId);
  return provider === null ? null : "provider_status";
}

/** The provider's part in a failed turn; null when the failure does not look like the provider's. */
export function readProviderFailurePatch(
  event: UnknownRecord,
  meta: unknown,
): ProviderStatusPatch | null {
  // The reports are tried in this order and the first that can explain a failure wins. The arrow
  // function matters: handing `normalizeProviderStatusPatch` itself to `map` would pass the array
  // index as `fallbackBase`.
  const reported = [event.providerStatus, event.providerFailure, asRecord(meta).providerStatus]
    .map((report) => normalizeProviderStatusPatch(report))
    // What is left of the limits explains no failure.
    .find((report) => report && !reportsWhatIsLeft(report));
  if (reported) return reported;

  // Without a usable report, the event's own fields are arranged as one, with "error" as the
  // severity unless the event states another text.
  const patch = normalizeProviderStatusPatch({
    providerId: firstString(event.providerId, event.provider),
    modelId: firstString(event.modelId, event.model),
    integrationAccountId: event.integrationAccountId,
    severity: firstString(event.severity, "error"),
    kind: firstString(event.kind, event.zoda, event.errorZoda),
    message: firstString(event.message, event.detail, event.reason),
    retryAt: event.retryAt,
    resetAt: event.resetAt,
    remainingRequests: event.remainingRequests,
    remainingTokens: event.remainingTokens,
    source: event.source,
  });
  // The preset severity keeps the patch from being empty, so `concernsProvider` has to tell the
  // failures apart. A `zoda` of "rate" passes by its wording, while "disk_full" with no provider
  // fields gives null.
  return patch && concernsProvider(patch) ? patch : null;
}

/**
 * The provider's own message wins. A failover is tested before the limits, so a kind that names
 * both is described as a failover.
 */
export function formatProviderStatusFallback(patch: ProviderStatusPatch): string {
  if (patch.message) return patch.message;
  const provider = nullableString(patch.providerId) ?? "provider";
  const kind = nullableString(patch.kind)?.toLowerCase() ?? "";
  if (kind.includes("failover")) return `The ${provider} route failed over.`;
  // The kind "usage_limits" matches the pattern even while something is left, hence the second
  // test. Limits of 5 and 0 give this sentence; a single limit of 5 gives the neutral one below.
  if (/limit|quota|rate|usage/.test(kind) && !reportsWhatIsLeft(patch)) {
    return `The ${provider} route hit a usage limit.`;
  }
  return `The ${provider} route reported a provider status update.`;
}

/** Providers report their limits with every answer, not only once one is used up. */
function reportsWhatIsLeft(patch: ProviderStatusPatch): boolean {
  const { kind, message, severity, retryAt, limits = [] } = patch;
  // An error, a message or a retry time points to real trouble, whatever the amounts say.
  if (kind !== "usage_limits" || severity === "error" || (message ?? retryAt)) return false;
  const amounts = [
    patch.remainingRequests,
    patch.remainingTokens,
    ...limits.map((l) => l.remaining),
  ];
  // Unstated amounts say nothing and are passed over. The length check is needed because `every`
  // is true for an empty list.
  const left = amounts.filter((amount) => amount !== undefined);
  return left.length > 0 && left.every((amount) => amount > 0);
}

/**
 * Fields that the patch lacks keep their previous value, while its `limits` replace the old list
 * as a whole. `updatedAt` is the time of the merge, not that of the report.
 */
export function mergeProviderStatus(
  previous: UnknownRecord | null | undefined,
  patch: ProviderStatusPatch,
): ProviderStatus {
  return { ...previous, ...patch, updatedAt: Date.now() };
}

export function readProviderStatusFromDecryptedMessage(
  row: DecryptedSessionMessage,
): ProviderStatusPatch | null {
  const envelope = readSessionEnvelope(row.content);
  if (!envelope) return null;
  const event = envelope.ev;
  if (event.t !== "usage" && event.t !== "provider-status") return null;
  // A usage event carries the report in a field, whereas a provider-status event is itself the
  // report. Durations count from the event's time, so reading an old row later gives the same
  // instants.
  const report = event.t === "usage" ? event.providerStatus : event;
  const patch = normalizeProviderStatusPatch(report, eventTime(envelope, row));
  return enrichProviderStatusPatch(patch, row, envelope, event);
}

/** Completes a patch with the model and the time of the event that carried it. */
export function enrichProviderStatusPatch(
  patch: ProviderStatusPatch | null,
  row: DecryptedSessionMessage,
  envelope: SessionEnvelope,
  event: UnknownRecord,
): ProviderStatusPatch | null {
  if (!patch) return null;
  // The additions go into a copy, so the caller's patch stays as it was.
  const enriched = { ...patch };
  // The report's own model wins, then the event's, then the envelope's.
  if (!patch.modelId) {
    setIfPresent(enriched, "modelId", nonEmptyString(firstString(event.model, envelope.model)));
  }
  // An event time outside the range of dates leaves the field unset.
  if (!patch.observedAt) setIfPresent(enriched, "observedAt", toIsoTime(eventTime(envelope, row)));
  return enriched;
}

/**
 * An amount of 0 counts as known here, because the test is for undefined and not for a falsy
 * value. Only when none of the five fields is set does the wording of kind and message decide.
 */
function concernsProvider(patch: ProviderStatusPatch): boolean {
  const { providerId, retryAt, resetAt, remainingRequests, remainingTokens } = patch;
  return (
    (providerId ?? retryAt ?? resetAt ?? remainingRequests ?? remainingTokens) !== undefined ||
    PROVIDER_TROUBLE.test(`${patch.kind ?? ""} ${patch.message ?? ""}`)
  );
}

function hasFields(record: object): boolean {
  return Object.keys(record).length > 0;
}
