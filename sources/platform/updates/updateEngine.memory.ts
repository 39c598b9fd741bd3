/*
 * Provides an update engine held in memory that tests can swap. It begins with a page engine
 * without a publisher key and with an empty store, and both start functions simply run their
 * callback at once.
 */
import { createPageUpdateEngine } from "./pageUpdateEngine";
import type { UpdateEngine } from "./updateEngineTypes";

export type { DownloadedUiStage } from "./updateEngine.web";
export type { FetchedUpdate, OfferedUpdate, ReloadScreen, UpdateEngine } from "./updateEngineTypes";

let installed: UpdateEngine = createPageUpdateEngine({
  runtimeVersion: null,
  publisherKey: null,
  store: { read: async () => null, write: async () => undefined, clear: async () => undefined },
  restart: () => undefined,
});

/** Lets tests replace the device's engine. By default, updates are disabled. */
export function setMemoryUpdateEngine(engine: UpdateEngine): void {
  installed = engine;
}

/**
 * Looks up each property in `installed` at the time of access, so modules that imported
 * `updateEngine` earlier also see an engine set later.
 */
export const updateEngine: UpdateEngine = new Proxy({} as UpdateEngine, {
  get: (_target, name) => Reflect.get(installed, name),
});

export function startMobileUi(startEmbedded: () => void): void {
  startEmbedded();
}

export function startDownloadedUi(start: () => void): void {
  start();
}
