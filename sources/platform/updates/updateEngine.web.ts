import { decodeBase64Url } from "@zanvo/zoda/lib/bytes";
import { appConfig } from "../appConfig";
import { buildSettings } from "../buildSettings";
import { createPageUpdateEngine, type UpdateStore } from "./pageUpdateEngine";
import type { UpdateEngine } from "./updateEngineTypes";

export type { FetchedUpdate, OfferedUpdate, ReloadScreen, UpdateEngine } from "./updateEngineTypes";

/** What a downloaded UI's script receives in a page. */
export interface DownloadedUiStage {
  readonly root: HTMLElement;
  readonly updateId: string;
  /** What `startMobileUi` was given. */
  describeLaunch(): Promise<object>;
  /** Deletes the download and reloads into the embedded UI, as on a fresh installation. */
  remove(): Promise<void>;
}

const pageStore: UpdateStore = {
  async read(address) {
    const kept = await (await openCache()).match(address);
    return kept ? new Uint8Array(await kept.arrayBuffer()) : null;
  },
  async write(address, bytes) {
    await (await openCache()).put(address, new Response(bytes));
  },
  async clear() {
    await caches.delete(CACHE);
  },
};

const CACHE = "zanvo-mobile-ui";

function openCache(): Promise<Cache> {
  return caches.open(CACHE);
}

/**
 * The browser build has no certificate, so when it runs as the phone the publisher's key comes from
 * the URL: `?publisherKey=<SPKI in unpadded base64url>`.
 */
function publisherKey(): Uint8Array<ArrayBuffer> | null {
  if (!buildSettings.runAsPhone) return null;
  const key = new URLSearchParams(globalThis.location?.search).get("publisherKey");
  return key ? decodeBase64Url(key) : null;
}

const engine = createPageUpdateEngine({
  runtimeVersion: typeof appConfig.runtimeVersion === "string" ? appConfig.runtimeVersion : null,
  publisherKey: publisherKey(),
  store: pageStore,
  restart: () => globalThis.location.reload(),
});

export const updateEngine: UpdateEngine = engine;

/**
 * Starts the downloaded UI if there is one, else the embedded one. On the phone the native engine
 * decides before any script runs; a page decides here, and passes a downloaded UI its stage.
 */
export function startMobileUi(
  startEmbedded: () => void,
  describeLaunch: () => Promise<object>,
): void {
  if (engine.isEnabled) void startKeptUpdate(startEmbedded, describeLaunch);
  else startEmbedded();
}

/**
 * For the entry of a downloaded UI. In a page its script brings its own copy of the engine, which must
 * first read which update is running.
 */
export function startDownloadedUi(start: () => void): void {
  void engine.launch().then(start);
}

async function startKeptUpdate(
  startEmbedded: () => void,
  describeLaunch: () => Promise<object>,
): Promise<void> {
  // If the cache is unavailable, start the embedded UI.
  const script = await engine.launch().catch(() => null);
  if (script === null) {
    startEmbedded();
    return;
  }
  const stage: DownloadedUiStage = {
    root: document.getElementById("root") ?? document.body,
    updateId: engine.updateId ?? "",
    describeLaunch,
    async remove() {
      await pageStore.clear();
      globalThis.location.reload();
    },
  };
  // Safe to run: the engine stores an update only after verifying its signature and digests.
  const start = new Function("stage", script);
  start(stage);
}
