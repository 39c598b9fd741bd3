/** Tracks the default code host, which code outside React uses to reach the account. */
import type { ZanvoZodaHost } from "./hostTypes";

/** Kept on `globalThis`, so that it is shared even if this module is loaded more than once. */
interface ZanvoZodaDefaultHostState {
  host: ZanvoZodaHost | null;
  /** In order of first registration; the last one wins. */
  providerHosts: Map<unknown, ZanvoZodaHost | null | undefined>;
}

const STATE_NAME = "__zanvoZodaDefaultHostState__";

const listeners = new Set<() => void>();
let notificationPending = false;
let accountIdResolver: (() => unknown) | null = null;

export function getOptionalDefaultZanvoZodaHost(): ZanvoZodaHost | null {
  const { host, providerHosts } = getDefaultHostState();
  return [...providerHosts.values()].at(-1) ?? host;
}

export function getDefaultZanvoZodaHost(): ZanvoZodaHost {
  const host = getOptionalDefaultZanvoZodaHost();
  if (!host) {
    throw new Error(
      "No default ZanvoZodaHost configured. Wrap routes in ZanvoZodaHostProvider or call setDefaultZanvoZodaHost().",
    );
  }
  return host;
}

export function setDefaultZanvoZodaHost(host: ZanvoZodaHost): void {
  getDefaultHostState().host = host;
  notifyDefaultZanvoZodaHostChanged();
}

/**
 * Given a host, clears the default only if it is that host, so that disposing an old host does not
 * clear its successor.
 */
export function clearDefaultZanvoZodaHost(host?: ZanvoZodaHost): void {
  const state = getDefaultHostState();
  if (host && host !== state.host) return;
  state.host = null;
  notifyDefaultZanvoZodaHostChanged();
}

export function registerDefaultZanvoZodaHostProvider(
  providerKey: unknown,
  host: ZanvoZodaHost | null | undefined,
): void {
  const { providerHosts } = getDefaultHostState();
  if (providerHosts.has(providerKey) && providerHosts.get(providerKey) === host) return;
  providerHosts.set(providerKey, host);
  notifySoon();
}

export function unregisterDefaultZanvoZodaHostProvider(providerKey: unknown): void {
  if (getDefaultHostState().providerHosts.delete(providerKey)) notifySoon();
}

/**
 * A listener subscribed twice is held once. Listeners must not throw: the error would propagate to
 * the code that changed the host.
 */
export function subscribeDefaultZanvoZodaHostChanges(listener: () => void): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

export function registerActiveAccountIdResolver(resolver: () => unknown): void {
  accountIdResolver = resolver;
}

export function activeAccountId(): string | null {
  try {
    const accountId = accountIdResolver?.();
    return (typeof accountId === "string" && accountId.trim()) || null;
  } catch {
    return null;
  }
}

// A provider's host may belong to another account; only the explicit host identifies the signed-in
// one.
registerActiveAccountIdResolver(() => getDefaultHostState().host?.ui?.accountSession?.accountId);

function getDefaultHostState(): ZanvoZodaDefaultHostState {
  const shared = globalThis as { [STATE_NAME]?: Partial<ZanvoZodaDefaultHostState> };
  const state = shared[STATE_NAME] ?? {};
  shared[STATE_NAME] = state;
  state.host ??= null;
  state.providerHosts ??= new Map();
  return state as ZanvoZodaDefaultHostState;
}

function notifyDefaultZanvoZodaHostChanged(): void {
  for (const listener of [...listeners]) {
    if (listeners.has(listener)) listener();
  }
}

/** Screens register several providers while rendering, so notify once, in a microtask. */
function notifySoon(): void {
  if (notificationPending) return;
  notificationPending = true;
  queueMicrotask(() => {
    notificationPending = false;
    notifyDefaultZanvoZodaHostChanged();
  });
}
