/** Requests to the local server that stores the shared device vault. */
import { accountFetch } from "@zanvo/zoda/authV3/account/accountHttpTransport";
import { startRequestLimit } from "@zanvo/zoda/authV3/account/requestLimit";
import { readConfiguredStandaloneServerUrl } from "@zanvo/zoda/authV3/account/serverConnectionDefaults";
import { abortError, delay, isAbortError } from "@zanvo/zoda/lib/abort";
import { createSharedOperations } from "@zanvo/zoda/lib/concurrency";
import { asRecord, parseJson, textOf } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { withCrossWindowLock } from "@zanvo/zoda/platform/browser/crossWindow";
import { SharedDeviceVaultDocument } from "./vaultDocument";

const VAULT_PATH = "/v3/device/browser-vault";
const MIN_SETTLE_MS = 100;
const MAX_WRITES = 8;

const probes = createSharedOperations<string, boolean>();
const reads = createSharedOperations<string, SharedDeviceVaultDocument>();

/** Aborted when the server returns from an outage: a request from before may wait in vain for its answer. */
let outage = new AbortController();

/** Gives up the requests that are still waiting, and sends the reads among them again. */
export function resendVaultRequests(): void {
  const ended = outage;
  outage = new AbortController();
  ended.abort(abortError());
}

/**
 * False only when the server says that it has no shared vault. Any other failure throws: taking a
 * server that is still starting for one without the vault would hide all of its accounts.
 */
export function probeSharedDeviceBrowserVault(
  serverUrl = readConfiguredStandaloneServerUrl(),
): Promise<boolean> {
  return probes.run(serverUrl, async () => {
    const response = await read(serverUrl, VAULT_PATH);
    if (response.status === 404) return false;
    assertSuccess(response, "read");
    return true;
  });
}

/** Concurrent reads share one request. */
export function readVault(serverUrl: string): Promise<SharedDeviceVaultDocument> {
  return reads.run(serverUrl, () => fetchVault(serverUrl));
}

/**
 * Applies `change` to a fresh read and writes the result, under a lock that all windows of the origin
 * share. `change` is synchronous to keep that gap short; returning the same document writes nothing.
 *
 * Other browsers know nothing of that lock, and the server takes every write. One that had read the
 * document before this write may still replace it, so the change is looked for afterwards and repeated
 * if it is gone.
 */
export function updateVault(
  serverUrl: string,
  change: (document: SharedDeviceVaultDocument) => SharedDeviceVaultDocument,
): Promise<void> {
  const lockName = `zanvo-shared-device-vault:${withoutTrailingSlashes(serverUrl)}`;
  return withCrossWindowLock(lockName, async () => {
    let startedAt = Date.now();
    let current = await fetchVault(serverUrl);
    for (let attempt = 0; attempt < MAX_WRITES; attempt += 1) {
      const next = change(current);
      if (next === current) return;
      if (current.isForeign) {
        throw new Error(
          "The shared device vault was written by another version of Zanvo, so it was left unchanged.",
        );
      }
      await putVault(serverUrl, next).catch((error: unknown) => {
        // The server may have taken a write that it never answered, which the next read tells.
        if (!isAbortError(error)) throw error;
      });
      // Another browser's read and write take about as long as this one's did.
      await delay(Math.max(MIN_SETTLE_MS, 2 * (Date.now() - startedAt)));
      startedAt = Date.now();
      const stored = await fetchVault(serverUrl);
      if (next.survivesIn(stored, current)) return;
      current = stored;
    }
    throw new Error("Other browsers keep changing the shared device vault. Try again.");
  });
}

export async function fetchServerIdentity(serverUrl: string): Promise<string> {
  const response = await read(serverUrl, "/v3/capabilities");
  if (!response.ok) {
    throw new Error(`Local server identity discovery failed (HTTP ${response.status}).`);
  }
  const serverIdentity = textOf(asRecord(parseJson(response.text)), "serverIdentity");
  if (!serverIdentity) throw new Error("The local server returned an invalid identity document.");
  return serverIdentity;
}

async function fetchVault(serverUrl: string): Promise<SharedDeviceVaultDocument> {
  const response = await read(serverUrl, VAULT_PATH);
  assertSuccess(response, "read");
  // JSON.parse would quote the document's secrets in its error.
  const body = parseJson(response.text.trim() || "null");
  if (body === undefined) throw new Error("The shared device vault could not be read.");
  return SharedDeviceVaultDocument.parse(body);
}

async function putVault(serverUrl: string, document: SharedDeviceVaultDocument): Promise<void> {
  reads.forget(serverUrl);
  try {
    assertSuccess(await send(serverUrl, VAULT_PATH, JSON.stringify(document)), "write");
  } finally {
    reads.forget(serverUrl);
  }
}

interface VaultResponse extends Pick<Response, "ok" | "status"> {
  readonly text: string;
}

async function read(serverUrl: string, path: string): Promise<VaultResponse> {
  for (;;) {
    const { signal } = outage;
    try {
      return await send(serverUrl, path);
    } catch (error) {
      if (!signal.aborted) throw error;
    }
  }
}

/** A GET, or a PUT when there is a body. */
async function send(serverUrl: string, path: string, body?: string): Promise<VaultResponse> {
  const limit = startRequestLimit(outage.signal);
  try {
    const response = await accountFetch(withoutTrailingSlashes(serverUrl) + path, {
      method: body ? "PUT" : "GET",
      headers: { Accept: "application/json", ...(body && { "Content-Type": "application/json" }) },
      body,
      cache: "no-store",
      credentials: "omit",
      signal: limit.signal,
    });
    const { ok, status } = response;
    return { ok, status, text: await response.text() };
  } finally {
    limit.release();
  }
}

function assertSuccess({ ok, status }: VaultResponse, action: "read" | "write"): void {
  if (status === 404) throw new Error("Shared device vault route was not found.");
  if (!ok) throw new Error(`Shared device vault ${action} failed (HTTP ${status}).`);
}
