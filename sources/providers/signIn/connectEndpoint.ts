/** One request to the code server's connect endpoint of a sign-in method. */
import type { ProviderAuthorizationRequest } from "@zanvo/zoda/host/providerAuthorization";
import { isAbortError } from "@zanvo/zoda/lib/abort";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { isFilledText, isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import * as v from "valibot";
import {
  cancelledError,
  invalidResponseError,
  ProviderAccountMismatchError,
  ProviderAuthorizationError,
  unreachableError,
} from "./authorizationError";
import { readBoundedJson } from "./boundedJson";

const MAXIMUM_RESPONSE_BYTES = 65_536;
/**
 * Longer texts are passed over, not shortened.
 */
const MAXIMUM_MESSAGE_LENGTH = 500;

/**
 * Starting a first connection is not among the actions, as it is expressed by passing none; begin
 * is for reconnecting a known account.
 */
export type ProviderConnectAction =
  | { readonly action: "begin"; readonly targetIntegrationAccountId: string }
  | { readonly action: "complete"; readonly continuationId?: string; readonly choiceId?: string }
  | { readonly action: "cancel"; readonly continuationId?: string };

/**
 * Told apart by kind. The page to open is checked in full here, while the loose object lets the
 * other members of a result through for the later check.
 */
const connectAnswer = v.variant("kind", [
  v.object({
    kind: v.literal("host-action"),
    action: v.literal("open-url"),
    continuationId: v.pipe(v.string(), v.nonEmpty()),
    url: v.string(),
  }),
  // The dispatcher validates the rest of a result.
  v.looseObject({ kind: v.picklist(["credentials", "server-stored", "continuation"]) }),
]);

export type ProviderConnectAnswer = v.InferOutput<typeof connectAnswer>;

/** Without an action the request has neither a body nor a content type, as a first connection must. */
export async function postConnectAction(
  fetch: FetchFunction,
  { providerId, methodId }: ProviderAuthorizationRequest,
  action: ProviderConnectAction | undefined,
  signal: AbortSignal | undefined,
): Promise<ProviderConnectAnswer> {
  // The tag refuses ids that would change the path, such as two dots, before anything is sent.
  const path = requestPath`/v1/llm/providers/${providerId}/auth-methods/${methodId}/connect`;
  // Without an action this is undefined, and spreading undefined adds nothing to the request
  // options.
  const content = action && {
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(action),
  };
  let response: Response;
  try {
    response = await fetch(path, { method: "POST", ...content, signal });
  } catch (cause) {
    // Either sign is enough: the caller's signal was aborted, or the failure is itself an abort.
    // Anything else counts as an unreachable host.
    throw signal?.aborted || isAbortError(cause)
      ? cancelledError(undefined, { cause })
      : unreachableError(cause);
  }
  const body = await readBoundedJson(response, MAXIMUM_RESPONSE_BYTES);
  // A missing body or one that is no object becomes an empty record, so a status 500 without a
  // body still yields the message with its HTTP status.
  const fields = isRecord(body) ? body : {};
  // Failures are sorted out before the schema check; otherwise the server's explanation would be
  // lost behind a general complaint about an invalid response.
  if (!response.ok || isFailureEnvelope(fields)) throw connectError(response.status, fields);
  if (!v.is(connectAnswer, body)) throw invalidResponseError();
  return body;
}

/**
 * A successful HTTP status does not rule out a failure. An error member set to null counts as
 * none.
 */
function isFailureEnvelope({ ok, error }: UnknownRecord): boolean {
  return ok === false || (error !== undefined && error !== null);
}

/**
 * The mismatch error needs both handles as strings; if one is missing, the failure is reported as
 * unavailable with the same message.
 */
function connectError(status: number, body: UnknownRecord): ProviderAuthorizationError {
  const message =
    failureMessage(body) ?? `Provider sign-in could not be completed (HTTP ${status}).`;
  const { reasonZoda, signedInHandle, storedHandle } = body;
  if (
    reasonZoda === "provider_account_mismatch" &&
    typeof signedInHandle === "string" &&
    typeof storedHandle === "string"
  ) {
    return new ProviderAccountMismatchError(signedInHandle, storedHandle, message);
  }
  return new ProviderAuthorizationError("unavailable", message);
}

/**
 * Takes the first usable text in this order of preference. The length is measured before trimming,
 * so surrounding spaces count towards the 500 characters.
 */
function failureMessage({
  userMessage,
  message,
  detail,
  error,
}: UnknownRecord): string | undefined {
  return [userMessage, message, detail, isRecord(error) ? error.message : undefined]
    .filter(isFilledText)
    .find((text) => text.length <= MAXIMUM_MESSAGE_LENGTH)
    ?.trim();
}
