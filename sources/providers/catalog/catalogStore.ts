/** Holds the provider catalog of the active account, and drops it when the account changes. */
import {
  getOptionalDefaultZanvoZodaHost,
  subscribeDefaultZanvoZodaHostChanges,
} from "@zanvo/zoda/host/defaultHost";
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { createListeners } from "@zanvo/zoda/lib/store";
import { sameAccount } from "@zanvo/zoda/records/ownerScope";
import { requestJson } from "@zanvo/zoda/server/requests";
import type { LlmProviderCatalog, ProviderDefinition, ProviderFamily } from "./catalogTypes";
import {
  isProviderCatalogSnapshot,
  PROVIDER_CATALOG_PATH,
  resolveProviderCatalogSnapshot,
} from "./snapshotResolution";

interface LlmProviderCatalogScope {
  readonly host: ZanvoZodaHost | null;
  readonly accountId: string | null;
  readonly serverUrl: string | null;
}

/** A read may happen while React renders, so a reset that it causes notifies in a microtask. */
type NotificationMode = "now" | "deferred";

type Providers = readonly ProviderDefinition[];

const listeners = createListeners<[LlmProviderCatalog]>();
let scope = readLlmProviderCatalogScope();
let catalog = emptyCatalog();
let loaded = false;
let sharedLoad: Promise<Providers> | null = null;
/** Only the load that holds the current generation may publish. */
let generation = 0;

subscribeDefaultZanvoZodaHostChanges(() => ensureLlmProviderCatalogScope("now"));

export function getCurrentLlmProviderCatalog(): LlmProviderCatalog {
  ensureLlmProviderCatalogScope();
  return catalog;
}

export function subscribeLlmProviderCatalog(
  listener: (catalog: LlmProviderCatalog) => void,
): () => void {
  ensureLlmProviderCatalogScope();
  return listeners.subscribe(listener);
}

export function getLlmProviderDefinition(providerId: string): ProviderDefinition | undefined {
  return getCurrentLlmProviderCatalog().providers.find(({ id }) => id === providerId);
}

export function getLlmProviderFamily(providerId: string): ProviderFamily | undefined {
  return getLlmProviderDefinition(providerId)?.family;
}

/** Loads the catalog anew. A load that a later one overtakes returns its providers unpublished. */
export async function listLlmProviders(): Promise<Providers> {
  const loadScope = ensureLlmProviderCatalogScope();
  generation += 1;
  const loadGeneration = generation;
  const resolved = await fetchCatalog(loadScope.host);
  if (!isSameScope(loadScope, ensureLlmProviderCatalogScope("now"))) {
    throw new Error("The active account changed while loading providers. Refresh and try again.");
  }
  if (loadGeneration === generation) {
    loaded = true;
    publish(resolved);
  }
  return resolved.providers;
}

/** Concurrent callers share one load. A failed load is retried by the next call. */
export function ensureLlmProviderCatalogLoaded(): Promise<Providers> {
  ensureLlmProviderCatalogScope();
  if (loaded) return Promise.resolve(catalog.providers);
  if (sharedLoad) return sharedLoad;
  const load = listLlmProviders().finally(() => {
    if (sharedLoad === load) sharedLoad = null;
  });
  sharedLoad = load;
  return load;
}

/** For previews and tests. The next shared load replaces it. Returns the function that removes it. */
export function installLlmProviderCatalogFixture(providers: Providers): () => void {
  ensureLlmProviderCatalogScope();
  const fixture = { ...emptyCatalog(), providers };
  loaded = false;
  publish(fixture);
  return () => {
    if (catalog === fixture) resetLlmProviderCatalog(readLlmProviderCatalogScope(), "now");
  };
}

async function fetchCatalog(host: ZanvoZodaHost | null): Promise<LlmProviderCatalog> {
  const authorization = host?.ui?.providerAuthorization;
  if (!authorization) {
    throw new Error(
      "The active host cannot resolve provider authorization methods. Refresh and try again.",
    );
  }
  const snapshot = await requestJson(PROVIDER_CATALOG_PATH);
  if (!isProviderCatalogSnapshot(snapshot)) {
    throw new Error(
      "The provider catalog response is missing providers, families, execution hosts, or diagnostics. Refresh and try again.",
    );
  }
  return resolveProviderCatalogSnapshot(snapshot, {
    authorizationHost: authorization.getContext(),
  });
}

function publish(next: LlmProviderCatalog): void {
  catalog = next;
  listeners.emit(next);
}

/** The registry does not announce a new account on the same host, so every read checks for one. */
function ensureLlmProviderCatalogScope(
  mode: NotificationMode = "deferred",
): LlmProviderCatalogScope {
  const current = readLlmProviderCatalogScope();
  if (!isSameScope(scope, current)) resetLlmProviderCatalog(current, mode);
  return current;
}

function resetLlmProviderCatalog(nextScope: LlmProviderCatalogScope, mode: NotificationMode): void {
  const empty = emptyCatalog();
  scope = nextScope;
  catalog = empty;
  loaded = false;
  sharedLoad = null;
  generation += 1;
  const notify = (): void => {
    if (catalog === empty) listeners.emit(empty);
  };
  if (mode === "now") notify();
  else queueMicrotask(notify);
}

function readLlmProviderCatalogScope(): LlmProviderCatalogScope {
  const host = getOptionalDefaultZanvoZodaHost();
  const session = host?.ui?.accountSession;
  return { host, accountId: session?.accountId ?? null, serverUrl: session?.serverUrl ?? null };
}

function isSameScope(left: LlmProviderCatalogScope, right: LlmProviderCatalogScope): boolean {
  return left.host === right.host && sameAccount(left, right);
}

function emptyCatalog(): LlmProviderCatalog {
  return { providers: [], families: [], diagnostics: [] };
}
