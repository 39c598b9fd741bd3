import { decodeBase64Url } from "@zanvo/zoda/lib/bytes";
import { appConfig } from "../appConfig";
import { buildSettings } from "../buildSettings";
import { createPageUpdateEngine, type UpdateStore } from "./pageUpdateEngine";
import type { UpdateEngine } from "./updateEngineTypes";

export type { FetchedUpdate, OfferedUpdate, ReloadScreen, UpdateEngine } from "./updateEngineTypes";

/** What the script of a downloaded UI gets in a page. */
export interface DownloadedUiStage {
  readonly root: HTMLElement;
  readonly updateId: string;
  /** Goes back to the UI that came with the page, as a fresh installation has it. */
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
 * The browser build has no certificate of its own: whoever opens it as the phone names the publisher's
 * key in the address, as `?publisherKey=<SPKI in unpadded base64url>`.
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
 * Starts the UI that this launch is for. On the phone that is decided before any script runs; a page
 * decides here, and gives a downloaded UI its stage together with what `describeLaunch` says.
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
  // A page without a cache of its own can keep nothing, but it can start.
  const script = await engine.launch().catch(() => null);
  if (script === null) {
    startEmbedded();
    return;
  }
  const stage: DownloadedUiStage = {
    root: document.getElementById("root") ?? document.body,
    updateId: engine.updateId ?? "",
    async remove() {
      await pageStore.clear();
      globalThis.location.reload();
    },
  };
  // The engine has kept nothing whose signature and digests it had not checked.
  const start = new Function("stage", script);
  start({ ...(await describeLaunch()), ...stage });
}
