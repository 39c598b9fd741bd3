/**
 * The transports that the families of private operations are built on. Each decides which account
 * and server a request goes to; the identity-bound ones drop a response that arrives after those
 * changed.
 */
import { getDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { assertRequestIdentity, zanvoZodaFetch } from "@zanvo/zoda/host/http";
import { abortError, linkAbort, throwGivenReason } from "@zanvo/zoda/lib/abort";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import { raceAbort } from "@zanvo/zoda/sync/settledReads";
import { requestJson, requestJsonForIdentity, requestOkForIdentity } from "../requests";
import { type ShiftRequestIdentity, shiftRequest } from "../shift";
import type { ConnectionRequestInit } from "./connections";
import { JSON_CONTENT, type PrivateOperationFetch } from "./operation";
import { readToolsRequestError, toolsRequestCanceled } from "./toolsRequestError";

/** The caller that requests an execution host's agent runtimes. */
export interface RuntimeOwner {
  /** The default host at the time the owner was created. */
  readonly host: Pick<ZanvoZodaHost, "api">;
  readonly identity: RequestIdentity;
  readonly executionEnvironmentId: string;
  /** Aborts when the caller cancels, the owner goes stale or its work ends. */
  readonly signal: AbortSignal;
  /** Throws once the owner is stale. */
  assertCurrent(): void;
}

export type ToolsOwner = Pick<RuntimeOwner, "host" | "identity" | "assertCurrent"> & {
  readonly signal?: AbortSignal;
};

/** Resolves with the parsed JSON. Never sends a body. */
export function runtimeOwnerTransport(owner: RuntimeOwner): PrivateOperationFetch<unknown> {
  const assertWanted = (signal?: AbortSignal | null): void => {
    owner.assertCurrent();
    if (owner.signal.aborted || signal?.aborted) throw abortError("Runtime request canceled.");
  };
  return async (path, { body: _, ...init } = {}) => {
    assertWanted(init.signal);
    const { api } = owner.host;
    if (!api.fetchForIdentity) {
      throw new Error("Identity-bound runtime discovery is unavailable.");
    }
    const response = await api.fetchForIdentity(owner.identity, path, {
      ...init,
      signal: owner.signal,
    });
    assertWanted();
    if (!response.ok) {
      throw new Error("Runtime information is unavailable on this execution host.");
    }
    const result: unknown = await response.json();
    assertWanted();
    return result;
  };
}

/** Resolves with the response, whatever its status. */
export function studioPromoTransport(identity: RequestIdentity): PrivateOperationFetch<Response> {
  return async (path, init = {}) => {
    const { api } = getDefaultZanvoZodaHost();
    if (!api.fetchForIdentity) {
      throw new Error("This client cannot reach the saved Studio promos.");
    }
    throwGivenReason(init.signal);
    await assertRequestIdentity(identity);
    const response = await raceAbort(api.fetchForIdentity(identity, path, init), init.signal);
    await assertRequestIdentity(identity);
    throwGivenReason(init.signal);
    return response;
  };
}

/**
 * Resolves with the parsed JSON, or undefined for a 204. Rejects with ToolsRequestError for a
 * non-2xx status.
 */
export function toolsTransport(owner: ToolsOwner): PrivateOperationFetch<unknown> {
  return async (path, init = {}) => {
    const { signal, release } = linkAbort([owner.signal, init.signal]);
    const assertWanted = (): void => {
      owner.assertCurrent();
      if (signal.aborted) throw toolsRequestCanceled();
    };
    try {
      assertWanted();
      const { api } = owner.host;
      if (!api.fetchForIdentity) {
        throw new Error("Identity-bound Tools requests are unavailable.");
      }
      const response = await api.fetchForIdentity(owner.identity, path, {
        ...init,
        headers: init.body ? JSON_CONTENT : {},
        signal,
      });
      assertWanted();
      if (!response.ok) {
        throw await readToolsRequestError(response, signal, () => owner.assertCurrent());
      }
      const result: unknown = response.status === 204 ? undefined : await response.json();
      assertWanted();
      return result;
    } finally {
      release();
    }
  };
}

/** Resolves with the parsed JSON. Rejects with HttpResponseError for a non-2xx status. */
export function identityJsonTransport(identity: RequestIdentity): PrivateOperationFetch<unknown> {
  return (path, init) => requestJsonForIdentity(identity, path, init);
}

/** Resolves with a successful response. Rejects with HttpResponseError for a non-2xx status. */
export function identityOkTransport(identity: RequestIdentity): PrivateOperationFetch<Response> {
  return (path, init) => requestOkForIdentity(identity, path, init);
}

export function budgetTransport(identity?: RequestIdentity | null): PrivateOperationFetch<unknown> {
  return (path, init) =>
    identity
      ? requestJsonForIdentity(identity, path, { ...init, cache: "no-store" })
      : requestJson(path, init);
}

/**
 * Sends to a local cell that has no account yet: no credentials, cache or redirects. Resolves with
 * the response, whatever its status.
 */
export function firstRunRestoreTransport(baseUrl: string): PrivateOperationFetch<Response> {
  return async (path, init) =>
    fetch(new URL(path, baseUrl), {
      ...init,
      cache: "no-store",
      credentials: "omit",
      redirect: "error",
    });
}

/** Sends directly to the given server, without the account's authorization. */
export function directBaseTransport(baseUrl: string): PrivateOperationFetch<Response> {
  return (path, init) => fetch(`${baseUrl}${path}`, init);
}

/** Sends to the given server, or to the signed-in account's when `baseUrl` is null. */
export function desktopBaseTransport(baseUrl: string | null): PrivateOperationFetch<Response> {
  return baseUrl === null ? zanvoZodaFetch : directBaseTransport(baseUrl);
}

/** An HTTP client supplied by the caller. */
export interface SuppliedFetcher<Result> {
  fetch(path: string, init: RequestInit): Promise<Result>;
}

export function suppliedFetcherTransport<Result>(
  fetcher: SuppliedFetcher<Result>,
): PrivateOperationFetch<Result> {
  return (path, init = {}) => fetcher.fetch(path, init);
}

/** Without an identity, each request captures the account that is signed in when it is sent. */
export function shiftTransport(
  identity?: ShiftRequestIdentity | null,
): PrivateOperationFetch<unknown, ConnectionRequestInit> {
  return (path, init) => shiftRequest(path, identity ? { ...init, identity } : init);
}

/** Sends the body unchanged, so it serves only the operations that pass JSON text or no body. */
export const connectionJsonTransport: PrivateOperationFetch<
  unknown,
  ConnectionRequestInit
> = async (path, { body, ...init } = {}) => {
  if (body !== undefined && typeof body !== "string") {
    throw new TypeError("This transport sends only JSON text.");
  }
  return requestJson(path, { ...init, body });
};

/** For operations that only build a path. */
export const pathOnlyTransport: PrivateOperationFetch<never> = async () => {
  throw new Error("This operation sends no request.");
};
