/*
 * Finds, verifies, stores and launches updates for a UI that runs in a page. Checking and fetching
 * each request the manifest anew and verify its signature; fetching then stores the assets and,
 * after them, the manifest. After a restart, `launch` reads both back from the store and records
 * the manifest in `launched`. The getters and the request headers depend on that record, so
 * `launch` must have finished before they can describe a running update.
 */
import { decodeBase64, decodeUtf8, encodeBase64Url } from "@zanvo/zoda/lib/bytes";
import { isRecord, parseJson, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { LOOPBACK_UPDATE_URL, type LoopbackAnswer, requestFromLoopback } from "./loopbackUpdates";
import type { UpdateEngine } from "./updateEngineTypes";
import {
  ENGINE_HEADERS,
  MANIFEST_MEDIA_TYPE,
  SIGNING_KEY_ID,
  UPDATE_PROTOCOL_VERSION,
} from "./updateProtocol";

type Bytes = Uint8Array<ArrayBuffer>;

/** A page's storage for its update, keyed by URL. */
export interface UpdateStore {
  read(address: string): Promise<Bytes | null>;
  write(address: string, bytes: Bytes): Promise<void>;
  clear(): Promise<void>;
}

export interface PageUpdateEngineOptions {
  readonly runtimeVersion: string | null;
  /**
   * The publisher's RSA key in SPKI form. Without it nothing can be verified, so the engine is
   * disabled.
   */
  readonly publisherKey: Bytes | null;
  readonly store: UpdateStore;
  readonly restart: () => void;
}

export interface PageUpdateEngine extends UpdateEngine {
  /** Marks the stored update as running and returns its script; null when there is none. */
  launch(): Promise<string | null>;
}

/**
 * Keeps the raw bytes beside the parsed manifest, because the signature covers those exact bytes
 * and they are what gets stored.
 */
interface ManifestResponse {
  readonly bytes: Bytes;
  readonly manifest: UnknownRecord;
}

/**
 * Emulates the phone's update engine in a page: the same requests, the same signature and asset
 * checks, and launching the stored update. It does not support roll-backs.
 */
export function createPageUpdateEngine(options: PageUpdateEngineOptions): PageUpdateEngine {
  const { runtimeVersion, publisherKey, store, restart } = options;
  let requestHeaders: Readonly<Record<string, string>> = {};
  // Null stands for the embedded UI. Only `launch` sets it, so after `fetchUpdate` the getters go
  // on describing the running UI until the page restarts.
  let launched: UnknownRecord | null = null;

  function request(address: string, accept: string): Promise<LoopbackAnswer> {
    // Later entries win, so a header given to `setRequestHeaders` replaces a default of the same
    // name. While `launched` is null, spreading it adds nothing and the current update's id is
    // left out.
    return requestFromLoopback(address, {
      accept,
      [ENGINE_HEADERS.platform]: "android",
      [ENGINE_HEADERS.protocolVersion]: UPDATE_PROTOCOL_VERSION,
      [ENGINE_HEADERS.runtimeVersion]: runtimeVersion ?? "",
      ...(launched && { [ENGINE_HEADERS.currentUpdateId]: String(launched.id).toLowerCase() }),
      ...requestHeaders,
    });
  }

  async function requestManifest(): Promise<ManifestResponse | null> {
    const { status, headers, body } = await request(
      LOOPBACK_UPDATE_URL,
      `multipart/mixed,${MANIFEST_MEDIA_TYPE},application/json`,
    );
    // An answer of 204 offers nothing and has no manifest to verify, so it must be handled before
    // the signature check.
    if (status === 204) return null;
    if (status !== 200) throw new Error("Remote update request not successful");
    if (!(await isSigned(body, headers[ENGINE_HEADERS.signature], publisherKey))) {
      throw new Error("Code signing verification failed for manifest");
    }
    const manifest = parseJson(decodeUtf8(body) ?? "");
    if (!isRecord(manifest)) throw new Error("Invalid update response");
    // An offer for another runtime version or with the running update's id counts as no update.
    // With "a" running on "1.0.0", an offer of "b" for "1.0.0" is news, but "a" for "1.0.0" or "b"
    // for "2.0.0" is not. An update that is downloaded but not yet launched still counts as news.
    const isNews = manifest.runtimeVersion === runtimeVersion && manifest.id !== launched?.id;
    return isNews ? { bytes: body, manifest } : null;
  }

  async function downloadAsset({ url, hash }: UnknownRecord): Promise<void> {
    const { status, body } = await request(String(url), "*/*");
    if (status !== 200) throw new Error(`Failed to download asset from URL ${url}`);
    const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", body));
    if (typeof hash === "string" && encodeBase64Url(digest) !== hash) {
      throw new Error(`File download was successful but base64url-encoded SHA-256 did not match`);
    }
    // The asset is stored under the URL from the manifest, the same address that `launch` looks up
    // later.
    await store.write(String(url), body);
  }

  return {
    isEnabled: publisherKey !== null,
    runtimeVersion,
    get updateId() {
      return launched ? String(launched.id).toLowerCase() : null;
    },
    get manifest() {
      return launched ?? {};
    },
    get isEmbeddedLaunch() {
      return launched === null;
    },
    setRequestHeaders(headers) {
      // Replaces the whole earlier set; headers from a previous call are not merged in.
      requestHeaders = headers;
    },
    async checkForUpdate() {
      const offered = await requestManifest();
      return {
        isAvailable: offered !== null,
        isRollBackToEmbedded: false,
        manifest: offered?.manifest,
      };
    },
    async fetchUpdate() {
      const offered = await requestManifest();
      if (!offered) return { isNew: false, isRollBackToEmbedded: false };
      // The downloads run in parallel. If one fails, this rejects before the manifest is written,
      // so the previously stored manifest stays in place, though some new assets may already be in
      // the store.
      await Promise.all(assetsOf(offered.manifest).map(downloadAsset));
      // Write the manifest last: its presence marks the update as downloaded.
      await store.write(LOOPBACK_UPDATE_URL, offered.bytes);
      return { isNew: true, isRollBackToEmbedded: false, manifest: offered.manifest };
    },
    async reload() {
      restart();
    },
    async launch() {
      const bytes = await store.read(LOOPBACK_UPDATE_URL);
      const manifest = parseJson((bytes && decodeUtf8(bytes)) ?? "");
      // A stored manifest for another runtime version is passed over, as after the app itself has
      // moved to a new version.
      if (!isRecord(manifest) || manifest.runtimeVersion !== runtimeVersion) return null;
      const stored = await store.read(String(assetsOf(manifest)[0]?.url));
      // A phone's UI may be bytecode, which a page cannot run.
      const script = stored && decodeUtf8(stored);
      // Set together with the returned script, so `isEmbeddedLaunch` stays true when the stored
      // script is missing or is not text.
      launched = script === null ? null : manifest;
      return script;
    },
  };
}

/** Returns all assets, the launch asset first. */
function assetsOf({ launchAsset, assets }: UnknownRecord): UnknownRecord[] {
  // A missing launch asset and malformed entries are filtered out, and a value of `assets` that is
  // not an array counts as empty.
  return [launchAsset, ...(Array.isArray(assets) ? assets : [])].filter(isRecord);
}

async function isSigned(
  bytes: Bytes,
  header: string | undefined,
  publisherKey: Bytes | null,
): Promise<boolean> {
  // The header must have exactly the form `sig="...", keyid="..."`. Otherwise `keyId` is
  // undefined, and the check below returns false.
  const [, encoded, keyId] = /^sig="([^"]+)", keyid="([^"]+)"$/.exec(header ?? "") ?? [];
  const signature = decodeBase64(encoded ?? "");
  if (!publisherKey || !signature || keyId !== SIGNING_KEY_ID) return false;
  const algorithm = { name: "RSASSA-PKCS1-v1_5", hash: "SHA-256" };
  // Imported for verifying only and not extractable. Bytes that are not a valid SPKI key make this
  // reject, so the manifest request throws.
  const key = await crypto.subtle.importKey("spki", publisherKey, algorithm, false, ["verify"]);
  return crypto.subtle.verify(algorithm, key, signature, bytes);
}
