/** Adapters for OAuth flows that the code server runs; this host only opens the provider's page. */
import type { ProviderAuthorizationRequest } from "@zanvo/zoda/host/providerAuthorization";
import { abortAfter, abortError } from "@zanvo/zoda/lib/abort";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import {
  invalidResponseError,
  ProviderAuthorizationError,
  throwIfCancelled,
} from "./authorizationError";
import {
  PROVIDER_AUTHORIZATION_PROTOCOLS,
  type ProviderAuthorizationAdapter,
} from "./authorizationTypes";
import {
  type ProviderConnectAction,
  type ProviderConnectAnswer,
  postConnectAction,
} from "./connectEndpoint";

/**
 * `runStep` awaits the cancel request before it rethrows, so this also bounds how long a failed
 * sign-in is held up.
 */
const CANCEL_TIME_LIMIT_MS = 1500;
const MAXIMUM_URL_LENGTH = 2048;

const SERVER_MANAGED_PROTOCOLS = [
  PROVIDER_AUTHORIZATION_PROTOCOLS.openAiCodexOAuth,
  PROVIDER_AUTHORIZATION_PROTOCOLS.geminiOAuth,
  PROVIDER_AUTHORIZATION_PROTOCOLS.managedCliProxyOAuth,
];

export interface ServerManagedAdapterOptions {
  readonly fetch: FetchFunction;
  /** Shows an HTTPS address outside the app. */
  readonly openExternalUrl?: (url: string) => Promise<unknown>;
}

/**
 * Builds one adapter for each protocol in the list. They differ only in `protocol` and share the
 * same fetch and opener.
 */
export function createServerManagedAuthorizationAdapters(
  options: ServerManagedAdapterOptions,
): ProviderAuthorizationAdapter[] {
  return SERVER_MANAGED_PROTOCOLS.map((protocol) =>
    createServerManagedAuthorizationAdapter({ ...options, protocol }),
  );
}

/**
 * `connect` and `complete` both go through `runStep` and may open a page; `cancel` sends a single
 * request. The adapter keeps no state between calls, so the continuation id has to come with each
 * request.
 */
export function createServerManagedAuthorizationAdapter(
  options: ServerManagedAdapterOptions & { readonly protocol: string },
): ProviderAuthorizationAdapter {
  return {
    protocol: options.protocol,
    transport: "host-managed",
    connect(request, { signal }) {
      const { targetIntegrationAccountId } = request;
      // Without a target account no action is passed at all, and not a "begin" with an empty
      // member.
      const begin: ProviderConnectAction | undefined = targetIntegrationAccountId
        ? { action: "begin", targetIntegrationAccountId }
        : undefined;
      return runStep(options, request, begin, signal);
    },
    complete(request, { signal }) {
      const { continuationId, choiceId } = request;
      return runStep(
        options,
        request,
        { action: "complete", continuationId, choiceId: choiceId || undefined },
        signal,
      );
    },
    // Resolves even if the server cannot be reached, because `cancelQuietly` swallows the failure.
    cancel: (request) => cancelQuietly(options.fetch, request, request.continuationId),
  };
}

/** Sends one action and, when the server asks for it, opens at most one page and completes. */
async function runStep(
  { fetch, openExternalUrl }: ServerManagedAdapterOptions,
  request: ProviderAuthorizationRequest,
  action: ProviderConnectAction | undefined,
  signal: AbortSignal | undefined,
): Promise<ProviderConnectAnswer> {
  // Stands outside the `try`: if this first request fails, no continuation id has been received
  // that could be cancelled.
  const answer = await postConnectAction(fetch, request, action, signal);
  if (answer.kind !== "host-action") return answer;

  // Reassigned when the server answers with a second action, so that the `catch` block cancels the
  // latest continuation.
  let { continuationId } = answer;
  try {
    // Checked inside the `try`, so that the continuation the server has just opened is cancelled
    // when this host has no way to show the page.
    if (!openExternalUrl) {
      throw new ProviderAuthorizationError(
        "unavailable",
        "This host cannot open the provider sign-in page.",
      );
    }
    validateAuthorizationUrl(answer.url);
    throwIfCancelled(signal);
    await openExternalUrl(answer.url);
    // The opener receives no signal, so an abort while it is pending is first noticed here, before
    // "complete" is sent.
    throwIfCancelled(signal);
    const next = await postConnectAction(
      fetch,
      request,
      { action: "complete", continuationId },
      signal,
    );
    // Any other kind ends the step. If the first answer carried "c1" and this one is a host action
    // with "c2", the error below leads to a cancel of "c2".
    if (next.kind !== "host-action") return next;
    continuationId = next.continuationId;
    throw invalidResponseError(
      "The authorization host returned an unexpected second browser action.",
    );
  } catch (error) {
    // Does not throw, so the error that ended the step is the one the caller gets.
    await cancelQuietly(fetch, request, continuationId);
    throw error;
  }
}

function validateAuthorizationUrl(address: string): void {
  // The length is tested before parsing. An address of 2049 characters gives null, as does one
  // that cannot be parsed.
  const url =
    address.length <= MAXIMUM_URL_LENGTH && URL.canParse(address) ? new URL(address) : null;
  // For null, `url?.protocol` is undefined and differs from "https:", so this one condition covers
  // unusable addresses too. An address with a user name or password is refused even over HTTPS.
  if (url?.protocol !== "https:" || url.username || url.password) {
    throw invalidResponseError("The provider sign-in URL is invalid.");
  }
}

/** Has a signal of its own, because the caller's is often the one that was just aborted. */
async function cancelQuietly(
  fetch: FetchFunction,
  request: ProviderAuthorizationRequest,
  continuationId: string | undefined,
): Promise<void> {
  try {
    await abortAfter(CANCEL_TIME_LIMIT_MS, abortError, (signal) =>
      postConnectAction(fetch, request, { action: "cancel", continuationId }, signal),
    );
  } catch {
    // Best effort: the caller needs the error that led here, not this one.
  }
}
