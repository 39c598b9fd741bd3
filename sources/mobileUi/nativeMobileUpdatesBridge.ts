// Runs the native loopback HTTP endpoint through which the update engine fetches a mobile UI.

import { encodeBase64, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { createSerialQueue } from "@zanvo/zoda/lib/concurrency";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { isRecord } from "@zanvo/zoda/lib/records";
import {
  type ClearAcknowledgement,
  type MobileUpdatesBridge,
  mobileUpdatesBridge,
} from "@zanvo/zoda/platform/updates/mobileUpdatesBridge";
import { ENGINE_HEADER_PREFIX } from "@zanvo/zoda/platform/updates/updateProtocol";
import type { MobileUiDownloadMeter } from "./mobileUiDownload";
import type { VerifiedMobileUiUpdate } from "./mobileUiUpdateRegistry";
import {
  MOBILE_UPDATES_PATH_PREFIX,
  type MobileUpdateBridgeRequest,
  type MobileUpdateResponse,
  validatedBackendPath,
} from "./mobileUpdateRoute";
import { createPairedBridgeHandler, type PairedBridgeAgent } from "./paired/pairedBridgeHandler";
import {
  createPublishedMobileUiBridgeHandler,
  type PublishedBridgeHandlerOptions,
} from "./published/publishedBridgeHandler";
import {
  loadPublishedMobileUiFeed,
  type PublishedMobileUiFeedSnapshot,
} from "./published/publishedFeed";
import { isToken } from "./valueForms";

/** A loopback endpoint that serves the update engine until it is stopped. */
export interface MobileUpdatesBridgeHandle {
  readonly url: string;
  /** The engine must send this with every request. */
  readonly token: string;
  stop(): void;
}

export interface PublishedUpdatesBridgeHandle extends MobileUpdatesBridgeHandle {
  readonly snapshot: PublishedMobileUiFeedSnapshot;
}

export interface PublishedUpdatesBridgeOptions extends PublishedBridgeHandlerOptions {
  /** Aborts loading the feed. */
  readonly signal?: AbortSignal | undefined;
}

/**
 * `path` is the normalized result of `validatedBackendPath`, whereas `request.pathAndQuery` is
 * still the raw text from the engine. Handlers should route by `path`.
 */
type BridgeHandler = (
  request: MobileUpdateBridgeRequest,
  path: string,
) => Promise<MobileUpdateResponse>;

/**
 * Forwarded in addition to the engine's protocol headers. The endpoint sets Content-Length itself.
 */
const RESPONSE_HEADERS = [
  "content-type",
  "cache-control",
  "etag",
  "content-range",
  "accept-ranges",
];

/** Loads and validates the published feed, then serves its release. */
export async function startPublishedMobileUiUpdatesBridge(
  options: PublishedUpdatesBridgeOptions,
): Promise<PublishedUpdatesBridgeHandle> {
  // A null signal is valid in fetch options and means that the request can't be aborted.
  const { signal = null, fetchImpl = fetch } = options;
  const snapshot = await loadPublishedMobileUiFeed({
    ...options,
    // The signal comes after `init`, so it replaces one set by the loader. The wrapper is used
    // only for loading the feed; the bridge handler below gets the caller's own `fetchImpl`.
    fetchImpl: (address, init) => fetchImpl(address, { ...init, signal }),
  });
  // The endpoint starts only once the feed has loaded, so a failed load leaves nothing to stop.
  const bridge = await startMobileUpdatesBridge(
    createPublishedMobileUiBridgeHandler(options, snapshot),
  );
  return { ...bridge, snapshot };
}

/** Proxies requests to the paired computer. The agent must already be connected to it. */
export function startPairedMobileUpdatesBridge(
  agent: PairedBridgeAgent,
  transfer?: MobileUiDownloadMeter,
): Promise<MobileUpdatesBridgeHandle> {
  return startMobileUpdatesBridge(createPairedBridgeHandler(agent, transfer));
}

/** Runs requests one after another, which serializes the engine's parallel downloads. */
export function createSerializedBridgeRequestQueue<Request, Result>(
  run: (request: Request) => Promise<Result>,
): (request: Request) => Promise<Result> {
  // Each call creates its own queue, so requests wait only for others that were given to the same
  // returned function.
  const enqueue = createSerialQueue();
  return (request) => enqueue(() => run(request));
}

/**
 * Rejects if the build has no bridge, unlike the two functions below, which then do nothing.
 */
export async function restartIntoPendingMobileUpdate(): Promise<void> {
  await requireBridge().restartIntoPendingUpdate();
}

export function reportVerifiedMobileUiUpdate(update: VerifiedMobileUiUpdate): void {
  const { updateId, runtimeVersion, mobileUiApiVersion, source } = update;
  // Both the bridge and this method are optional, so a build that lacks either one skips the
  // report silently.
  mobileUpdatesBridge()?.reportVerifiedMobileUiUpdate?.({
    updateId,
    runtimeVersion,
    mobileUiApiVersion,
    source,
  });
}

export async function acknowledgeMobileUiAcceptanceClear(
  acknowledgement: ClearAcknowledgement,
): Promise<void> {
  // Resolves without sending anything if the bridge or the method is missing, so resolving doesn't
  // prove that the native side was told.
  await mobileUpdatesBridge()?.acknowledgeMobileUiAcceptanceClear?.(acknowledgement);
}

/**
 * Connects a handler to the native endpoint. Events pass the shape check, wait in the queue and
 * are answered by `respondToRequest`. The caller owns the returned handle and must call `stop` to
 * release the listener and the endpoint.
 */
async function startMobileUpdatesBridge(
  handler: BridgeHandler,
): Promise<MobileUpdatesBridgeHandle> {
  const bridge = requireBridge();
  const enqueue = createSerializedBridgeRequestQueue((request: MobileUpdateBridgeRequest) =>
    respondToRequest(bridge, handler, request),
  );
  // Keeps late events out of the queue and makes `stop` run once. Requests that were queued before
  // the stop still run.
  let stopped = false;
  // Subscribe first: a request may arrive before `start` resolves.
  const subscription = bridge.addListener("ZanvoMobileUpdateRequest", (event) => {
    // An event of the wrong shape is dropped without a response. The promise can be left alone
    // because `respondToRequest` handles its own failures.
    if (!stopped && isBridgeRequest(event)) void enqueue(event);
  });
  const stop = (): void => {
    if (stopped) return;
    stopped = true;
    subscription.remove();
    // The native side may fail to stop, for example because it already has; callers of `stop`
    // don't see that.
    quietly(() => bridge.stop());
  };
  try {
    const endpoint = await bridge.start();
    if (!isEndpoint(endpoint)) {
      throw new Error("The native mobile update bridge returned an invalid endpoint.");
    }
    return { url: endpoint.url, token: endpoint.token, stop };
  } catch (error) {
    // Covers both a failed start and a refused endpoint: the listener is removed and the native
    // side stopped, then the original error goes on to the caller.
    stop();
    throw error;
  }
}

function requireBridge(): MobileUpdatesBridge {
  const bridge = mobileUpdatesBridge();
  if (!bridge) {
    throw new Error("This Android build does not contain the paired mobile update bridge.");
  }
  return bridge;
}

/** Never rejects: a failure is sent to the engine as a 502. */
async function respondToRequest(
  bridge: MobileUpdatesBridge,
  handler: BridgeHandler,
  request: MobileUpdateBridgeRequest,
): Promise<void> {
  const { requestId, method, pathAndQuery } = request;
  try {
    // The path is checked inside the `try`, so a path outside the route becomes a 502 and the
    // handler is never called.
    const { status, headers, body } = await handler(request, validatedBackendPath(pathAndQuery));
    // HEAD and 204 responses carry no body, so null is sent. For other responses a null body is
    // encoded as an empty one.
    const hasBody = method !== "HEAD" && status !== 204;
    await bridge.respond(
      requestId,
      status,
      forwardedResponseHeaders(headers),
      hasBody ? encodeBase64(body ?? new Uint8Array()) : null,
    );
  } catch {
    const body = encodeUtf8(JSON.stringify({ error: "paired_backend_unavailable" }));
    const headers = { "content-type": "application/json", "cache-control": "no-store" };
    // This also runs if sending the first response failed. A second failure is swallowed, since
    // the engine can't be reached and a rejection would go unhandled.
    await bridge.respond(requestId, 502, headers, encodeBase64(body)).catch(() => undefined);
  }
}

function forwardedResponseHeaders(
  headers: Readonly<Record<string, string>>,
): Readonly<Record<string, string>> {
  // Names are put in lower case before the filter, because the list above is in lower case.
  // `Expo-Signature` passes as `expo-signature`, while `set-cookie` is dropped. If two names
  // differ only in case, the later value wins.
  return Object.fromEntries(
    Object.entries(headers)
      .map(([name, value]) => [name.toLowerCase(), value] as const)
      .filter(([name]) => RESPONSE_HEADERS.includes(name) || name.startsWith(ENGINE_HEADER_PREFIX)),
  );
}

/**
 * Checks the untyped native event before it is queued. Header values are not checked, which is why
 * their type is `unknown`.
 */
function isBridgeRequest(event: unknown): event is MobileUpdateBridgeRequest {
  return (
    isRecord(event) &&
    typeof event.requestId === "string" &&
    (event.method === "GET" || event.method === "HEAD") &&
    typeof event.pathAndQuery === "string" &&
    isRecord(event.headers)
  );
}

/** Accepts any port; `pointEngineAt` later checks it against the one that the engine uses. */
function isEndpoint(endpoint: unknown): endpoint is { url: string; token: string } {
  // `new URL` throws on text that it can't parse, so `canParse` has to come first.
  if (!isRecord(endpoint) || typeof endpoint.url !== "string" || !URL.canParse(endpoint.url)) {
    return false;
  }
  // The path must match exactly: `/v3/mobile-updates/` with a trailing slash is refused. So is
  // `localhost`, since only the literal address is accepted.
  const { protocol, hostname, pathname } = new URL(endpoint.url);
  return (
    protocol === "http:" &&
    hostname === "127.0.0.1" &&
    pathname === MOBILE_UPDATES_PATH_PREFIX &&
    isToken(endpoint.token)
  );
}
