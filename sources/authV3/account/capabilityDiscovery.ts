/** Fetches the account server's capability document for the browser and desktop builds. */
import { abortError, abortReason, linkAbort, raceWithSignal } from "@zanvo/zoda/lib/abort";
import { definedFields, isFilledText, isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { accountFetch } from "./accountHttpTransport";
import { accountRefusal, normalizeAccountServerUrl } from "./browserAccountRequests";
import {
  AUTH_V3_PROTOCOL_VERSION,
  type AuthV3Capabilities,
  readAnswerBody,
  readCommonCapabilities,
  readProtocolVersions,
} from "./capabilities";

export interface CapabilityDiscoveryOptions {
  /** Covers both headers and body. A negative or non-finite value means no timeout. */
  readonly timeoutMs?: number | undefined;
  readonly signal?: AbortSignal | null | undefined;
  readonly onTrace?: ((event: CapabilityTraceEvent) => void) | undefined;
}

export interface CapabilityTraceEvent {
  readonly phase: "request-start" | "response" | "body-start" | "capabilities";
  /** Absent in the "request-start" phase. */
  readonly status?: number;
  /** These two are set only in the "capabilities" phase. */
  readonly mobileUiApiVersion?: number | undefined;
  readonly canServeMobileUi?: boolean | undefined;
  /** Time since the discovery started. */
  readonly elapsedMs: number;
}

export class AuthV3CapabilitiesTimeoutError extends Error {
  override readonly name = "AuthV3CapabilitiesTimeoutError";

  constructor(readonly phase: "fetch" | "body") {
    super(`Auth V3 capability discovery timed out during ${phase}.`);
  }
}

const CANCELLED = "Capability discovery was cancelled.";

/**
 * Fetches the server's capabilities. `pairingCapability`, the secret of a pairing offer, authorizes
 * a device that has no account on the server yet.
 */
export async function discoverAuthV3Capabilities(
  serverUrl: string,
  fetchImpl: typeof fetch = accountFetch,
  pairingCapability?: string,
  { timeoutMs, signal, onTrace }: CapabilityDiscoveryOptions = {},
): Promise<AuthV3Capabilities> {
  const server = normalizeAccountServerUrl(serverUrl);
  const startedAt = Date.now();
  let phase: "fetch" | "body" = "fetch";
  if (signal?.aborted) throw abortError(CANCELLED);

  const trace = (event: Omit<CapabilityTraceEvent, "elapsedMs">): void => {
    try {
      onTrace?.(definedFields({ ...event, elapsedMs: Math.max(0, Date.now() - startedAt) }));
    } catch {
      // A throwing trace listener must not break the discovery.
    }
  };
  const hasLimit = timeoutMs !== undefined && Number.isFinite(timeoutMs) && timeoutMs >= 0;
  const cancellation = linkAbort(
    [signal],
    hasLimit
      ? { milliseconds: timeoutMs, reason: () => new AuthV3CapabilitiesTimeoutError(phase) }
      : undefined,
  );
  try {
    trace({ phase: "request-start" });
    const request = fetchImpl(`${server}/v3/capabilities`, {
      method: "GET",
      headers: {
        Accept: "application/json",
        ...(pairingCapability && { "X-Zanvo-Pairing-Capability": pairingCapability }),
      },
      cache: "no-store",
      signal: cancellation.signal,
    });
    const response = await raceWithSignal(request, cancellation.signal);
    const { status } = response;
    trace({ phase: "response", status });
    phase = "body";
    trace({ phase: "body-start", status });
    const document = await raceWithSignal(readAnswerBody(response), cancellation.signal);
    if (!response.ok) throw accountRefusal("Server discovery failed", status, document);

    const capabilities = readCapabilityDocument(document, server);
    const { mobileUiApiVersion, canServeMobileUi } = capabilities;
    trace({ phase: "capabilities", status, mobileUiApiVersion, canServeMobileUi });
    return capabilities;
  } catch (error) {
    // Replace the HTTP client's own abort error with the timeout or the caller's reason.
    throw cancellation.signal.aborted ? abortReason(cancellation.signal, CANCELLED) : error;
  } finally {
    cancellation.release();
  }
}

function readCapabilityDocument(document: unknown, server: string): AuthV3Capabilities {
  if (!isRecord(document) || typeof document.serverIdentity !== "string") {
    throw new Error("Server returned an invalid Auth V3 capability document.");
  }
  const protocolVersions = readProtocolVersions(document).filter(Number.isFinite);
  if (!protocolVersions.includes(AUTH_V3_PROTOCOL_VERSION)) {
    throw new Error("This server does not support Auth V3.");
  }
  const { serverKeyReplaced, qaBuild, qaRevision } = document;
  return definedFields({
    serverIdentity: document.serverIdentity,
    protocolVersions,
    directEndpoint: untrimmedText(document, "directEndpoint") ?? server,
    signalingEndpoint: untrimmedText(document, "signalingEndpoint"),
    ...readCommonCapabilities(document),
    serverKeyReplaced:
      isRecord(serverKeyReplaced) && typeof serverKeyReplaced.identityKept === "boolean"
        ? { identityKept: serverKeyReplaced.identityKept }
        : undefined,
    qaBuild: qaBuild === true ? true : undefined,
    qaRevision:
      typeof qaRevision === "string" && /^[0-9a-f]{40}$/.test(qaRevision) ? qaRevision : undefined,
  });
}

/** Returns the field untrimmed if it is a non-blank string, otherwise null. */
function untrimmedText(document: UnknownRecord, name: string): string | null {
  const value = document[name];
  return isFilledText(value) ? value : null;
}
