import { getDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import type { RequestIdentity, ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { assertRequestIdentity, zanvoZodaFetch } from "@zanvo/zoda/host/http";
import { abortError, linkAbort, throwIfAborted } from "@zanvo/zoda/lib/abort";
import { requestJson, requestJsonForIdentity, requestOk, requestOkForIdentity } from "../requests";
import { type ShiftRequestIdentity, shiftRequest } from "../shift";
import type { ConnectionRequestInit } from "./connections";
import { JSON_CONTENT, type PrivateOperationFetch } from "./operation";
import { readToolsRequestError, toolsRequestCanceled } from "./toolsRequestError";

/**
 * The ways to a server that the families of private operations are built over. Each says for whom a
 * request is made, and drops an answer that arrives after the account, the server or the host changed.
 */

/** Whoever asks for the agent runtimes of an execution host. */
export interface RuntimeOwner {
  /** The default host at the moment the owner was made. */
  readonly host: Pick<ZanvoZodaHost, "api">;
  readonly identity: RequestIdentity;
  readonly executionEnvironmentId: string;
  /** Fires when the caller cancels, when the owner goes stale and when its work ends. */
  readonly signal: AbortSignal;
  /** Fails once the owner is stale. */
  assertCurrent(): void;
}

export type ToolsOwner = Pick<RuntimeOwner, "host" | "identity" | "assertCurrent"> & {
  readonly signal?: AbortSignal;
};

/** Gives the parsed answer. Never sends a body. */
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
    const answer: unknown = await response.json();
    assertWanted();
    return answer;
  };
}

/** Gives the response whatever its status. */
export function studioPromoTransport(identity: RequestIdentity): PrivateOperationFetch<Response> {
  return async (path, init = {}) => {
    const { api } = getDefaultZanvoZodaHost();
    if (!api.fetchForIdentity) {
      throw new Error("This client cannot reach the saved Studio promos.");
    }
    throwIfAborted(init.signal);
    await assertRequestIdentity(identity);
    const response = await api.fetchForIdentity(identity, path, init);
    await assertRequestIdentity(identity);
    throwIfAborted(init.signal);
    return response;
  };
}

/** Gives the parsed answer, or nothing for status 204. A refused request fails with ToolsRequestError. */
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
      const answer: unknown = response.status === 204 ? undefined : await response.json();
      assertWanted();
      return answer;
    } finally {
      release();
    }
  };
}

/** Gives the parsed answer. A refused request fails with HttpResponseError. */
export function identityJsonTransport(identity: RequestIdentity): PrivateOperationFetch<unknown> {
  return (path, init) => requestJsonForIdentity(identity, path, init);
}

/** Gives a successful response. A refused request fails with HttpResponseError. */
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
 * To a local cell that has no account yet. The answer comes from that very cell, unasked for any
 * credential and from no cache, whatever its status.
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

/** Straight to a server that the caller names, without the account's authorization. */
export function directBaseTransport(baseUrl: string): PrivateOperationFetch<Response> {
  return (path, init) => fetch(`${baseUrl}${path}`, init);
}

/** To the signed-in account's server where no other is named. */
export function desktopBaseTransport(baseUrl: string | null): PrivateOperationFetch<Response> {
  return baseUrl === null ? zanvoZodaFetch : directBaseTransport(baseUrl);
}

/** A client of the caller's own that can send requests. */
export interface SuppliedFetcher<Answer> {
  fetch(path: string, init: RequestInit): Promise<Answer>;
}

export function suppliedFetcherTransport<Answer>(
  fetcher: SuppliedFetcher<Answer>,
): PrivateOperationFetch<Answer> {
  return (path, init = {}) => fetcher.fetch(path, init);
}

/** Without an identity, each request captures the account that is signed in when it is sent. */
export function shiftTransport(
  identity?: ShiftRequestIdentity | null,
): PrivateOperationFetch<unknown, ConnectionRequestInit> {
  return (path, init) => shiftRequest(path, identity ? { ...init, identity } : init);
}

/** The code server pair sends a body as it is, so it takes only the operations that give text. */
export const connectionJsonTransport = requestJson as PrivateOperationFetch<
  unknown,
  ConnectionRequestInit
>;
export const connectionOkTransport = requestOk as PrivateOperationFetch<
  Response,
  ConnectionRequestInit
>;

/** For the operations that only build an address. */
export const pathOnlyTransport: PrivateOperationFetch<never> = async () => {
  throw new Error("This operation sends no request.");
};
