/** Gives the dispatcher its trusted view of the server's provider catalog. */
import type {
  ProviderAuthorizationContext,
  ProviderAuthorizationRequest,
} from "@zanvo/zoda/host/providerAuthorization";
import { linkAbort } from "@zanvo/zoda/lib/abort";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { lookUp } from "@zanvo/zoda/lib/records";
import type { ProviderCatalogSnapshot, ProviderDefinition } from "../catalog/catalogTypes";
import {
  isProviderCatalogSnapshot,
  PROVIDER_CATALOG_PATH,
  resolveProviderCatalogSnapshot,
} from "../catalog/snapshotResolution";
import {
  invalidResponseError,
  ProviderAuthorizationError,
  unreachableError,
} from "./authorizationError";
import { readBoundedJson } from "./boundedJson";
import type { ProviderAuthorizationResolvers } from "./dispatcher";

/**
 * Covers the whole exchange, from sending the request to the last byte of the body.
 */
const CATALOG_TIME_LIMIT_MS = 8000;
const MAXIMUM_CATALOG_BYTES = 2 * 1024 * 1024;

export interface CatalogResolverOptions {
  loadSnapshot(): Promise<ProviderCatalogSnapshot>;
  getContext(): ProviderAuthorizationContext;
}

/** Every operation loads the catalog once: `resolveAvailability` reuses what `resolveMethod` loaded. */
export function createProviderAuthorizationCatalogResolvers({
  loadSnapshot,
  getContext,
}: CatalogResolverOptions): Required<ProviderAuthorizationResolvers> {
  // Keyed by the identity of the request object, not its contents: a copy with equal ids loads the
  // catalog again. Weak keys let an entry go together with its request.
  const loaded = new WeakMap<ProviderAuthorizationRequest, readonly ProviderDefinition[]>();

  async function load(
    request: ProviderAuthorizationRequest,
  ): Promise<readonly ProviderDefinition[]> {
    // The context is read after the snapshot has arrived. If loading or resolving fails, nothing
    // is stored, so a later call tries afresh.
    const { providers } = resolveProviderCatalogSnapshot(await loadSnapshot(), {
      authorizationHost: getContext(),
    });
    loaded.set(request, providers);
    return providers;
  }

  return {
    async resolveMethod(request) {
      // Loads even when this request object was seen before and replaces the stored providers, so
      // a repeated operation does not run on an old catalog.
      const provider = (await load(request)).find(({ id }) => id === request.providerId);
      return provider?.authMethods.find(({ id }) => id === request.methodId);
    },
    async resolveAvailability(request) {
      // The fallback matters when a custom resolveMethod is in use, as nothing has been stored for
      // the request then.
      const providers = loaded.get(request) ?? (await load(request));
      const provider = providers.find(({ id }) => id === request.providerId);
      const result =
        provider && lookUp(provider.availability.authenticationMethods, request.methodId);
      if (!result) return undefined;
      const { state, selectedTransport, reasonZoda, userMessage } = result;
      // Absent values are left out instead of being set to undefined. An entry with state
      // unavailable and the user message Paused. becomes available false with the reason Paused.
      return {
        available: state === "available",
        ...(selectedTransport !== undefined && { selectedTransport }),
        ...(reasonZoda !== undefined && { reasonZoda }),
        ...(userMessage !== undefined && { reason: userMessage }),
      };
    },
  };
}

/** Bypasses every cache, so that a sign-in never runs on a method that was withdrawn. */
export async function fetchProviderAuthorizationCatalog(
  fetch: FetchFunction,
): Promise<ProviderCatalogSnapshot> {
  // The same signal goes to the request and to the reading of the body, so the two share one limit
  // of eight seconds.
  const { signal, release } = linkAbort([], {
    milliseconds: CATALOG_TIME_LIMIT_MS,
    reason: timeoutError,
  });
  try {
    const response = await requestCatalog(fetch, signal);
    const snapshot = await readBoundedJson(response, MAXIMUM_CATALOG_BYTES, signal);
    if (isProviderCatalogSnapshot(snapshot)) return snapshot;
    throw invalidResponseError(
      "The provider authorization host returned an invalid provider catalog.",
    );
  } finally {
    // Runs on failure as well, so that the time limit does not outlive the call.
    release();
  }
}

async function requestCatalog(fetch: FetchFunction, signal: AbortSignal): Promise<Response> {
  let response: Response;
  try {
    response = await fetch(PROVIDER_CATALOG_PATH, { cache: "no-store", signal });
  } catch (error) {
    // Reached for a failed connection and also when the limit expires before any response, in
    // which case the timeout is the cause. Expiry during the body surfaces as the timeout error
    // itself.
    throw unreachableError(error);
  }
  if (response.ok) return response;
  // The body of a refused response is not read, so it is cancelled to free the connection; the
  // result is not awaited.
  quietly(() => response.body?.cancel());
  const message = `The provider catalog could not be resolved (HTTP ${response.status}).`;
  throw new ProviderAuthorizationError("unavailable", message);
}

function timeoutError(): Error {
  return Object.assign(new Error("The operation timed out."), { name: "TimeoutError" });
}
