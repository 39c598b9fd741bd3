/** The host's `api` group: authorized requests to the code server. */
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { currentReadOwnerScope, sameReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { asArray, asRecord, numberOr, parseJson } from "@zanvo/zoda/lib/records";
import { createJsonPublicApi } from "@zanvo/zoda/server/publicApi";
import { nothingSentError } from "../syncClient/readContext";
import { waitForTranscriptPriority } from "../syncClient/transcripts/transcriptPriority";
import { fetchForIdentity, type RequestPlane } from "./identityRequests";
import { failedResponseError, type JsonResponse, requestError } from "./responseErrors";
import { sendWithLimit } from "./responseLimit";
import { isSameOrigin } from "./serverUrl";

export function createHostApi(plane: RequestPlane): StandaloneZanvoZodaHost["api"] {
  const publicApi = createJsonPublicApi((path, init) => fetchJson(plane, path, init));
  return {
    getServerUrl: plane.transport.getServerUrl,
    async fetch(path, init = {}) {
      const sendAsOwner = bindToOwner(plane);
      await waitForTranscriptPriority(path, init.method);
      const headers = new Headers(init.headers);
      if (needsToken(plane, path, headers)) setBearer(headers, await plane.getAccessToken());
      return sendAsOwner(path, { ...init, headers });
    },
    fetchForIdentity: (identity, path, init) => fetchForIdentity(plane, identity, path, init),
    fetchJson: (path, init) => fetchJson(plane, path, init),
    async fetchWorkflowRunHistory(workspaceId, options) {
      const { runs, total } = asRecord(await publicApi.listWorkflowRuns(workspaceId, options));
      return { runs: asArray(runs), total: numberOr(total, 0) };
    },
  };
}

async function fetchJson(
  plane: RequestPlane,
  path: string,
  init: RequestInit = {},
): Promise<unknown> {
  const sendAsOwner = bindToOwner(plane);
  await waitForTranscriptPriority(path, init.method);
  const authorize = needsToken(plane, path, new Headers(init.headers));

  async function send(token: string | null | undefined): Promise<JsonResponse> {
    const headers = jsonHeaders(init);
    setBearer(headers, token);
    const response = await sendAsOwner(path, { ...init, headers });
    const text = await response.text();
    // A sign-in page of the network answers any request with "200 OK", and the server never saw it.
    if (response.ok && /^\s*</.test(text)) {
      throw requestError(
        "Cannot reach the Zanvo server: a web page came instead of its response.",
        502,
      );
    }
    return { ok: response.ok, status: response.status, text, body: parseJson(text) ?? null };
  }

  let response = await send(authorize ? await plane.getAccessToken() : null);
  if (authorize && isAuthorizationFailure(response)) {
    const freshToken = await refreshToken(plane);
    if (freshToken) response = await send(freshToken);
  }
  if (!response.ok) throw failedResponseError(path, response);
  return response.body;
}

/** A request waits for its turn and for a token, and that token may already be the next account's. */
function bindToOwner({ transport, getHost }: RequestPlane): FetchFunction {
  const owner = currentReadOwnerScope(getHost());
  return async (path, init) => {
    if (!sameReadOwnerScope(owner, currentReadOwnerScope(getHost()))) throw nothingSentError();
    return sendWithLimit(transport.send, path, init);
  };
}

/** The account's token goes only to the account's server, and never replaces the caller's own. */
function needsToken({ transport }: RequestPlane, path: string, headers: Headers): boolean {
  return (
    !headers.has("Authorization") &&
    isSameOrigin(transport.resolveUrl(path), transport.getServerUrl())
  );
}

function setBearer(headers: Headers, token: string | null | undefined): void {
  if (token) headers.set("Authorization", `Bearer ${token}`);
}

function jsonHeaders({ headers: given, body }: RequestInit): Headers {
  const headers = new Headers(given);
  if (!headers.has("Accept")) headers.set("Accept", "application/json");
  // The platform sets the type of form data itself, together with its boundary.
  if (body && !(body instanceof FormData) && !headers.has("Content-Type"))
    headers.set("Content-Type", "application/json");
  return headers;
}

function isAuthorizationFailure({ status, body }: JsonResponse): boolean {
  const { zoda, error } = asRecord(body);
  return status === 401 || (status === 403 && [zoda, error].includes("insufficient_scope"));
}

async function refreshToken({ options }: RequestPlane): Promise<string | null | undefined> {
  try {
    return await options.onAuthRefresh?.();
  } catch {
    // The caller gets the original authorization failure instead.
    return null;
  }
}
