import { createListeners } from "@zanvo/zoda/lib/store";
import type { ZanvoZodaHost } from "./hostTypes";

/** One record for the whole process, also when this module is loaded into it more than once. */
interface ZanvoZodaDefaultHostState {
  host: ZanvoZodaHost | null;
  /** In the order in which the keys were first added: the last one wins. */
  providerHosts: Map<unknown, ZanvoZodaHost | null | undefined>;
}

const STATE_NAME = "__zanvoZodaDefaultHostState__";

const changes = createListeners({ throwListenerFailures: true });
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

/** With a host, clears only that one, so that whoever disposes of an old host spares its successor. */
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

/** Listeners must not fail: a failure reaches whoever changed the host. */
export const subscribeDefaultZanvoZodaHostChanges: (listener: () => void) => () => void =
  changes.subscribe;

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

// A provider's host may show another account; only the host set explicitly says who is signed in.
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
  changes.emit();
}

/** Screens register several providers while they draw; their changes are told once, after it. */
function notifySoon(): void {
  if (notificationPending) return;
  notificationPending = true;
  queueMicrotask(() => {
    notificationPending = false;
    notifyDefaultZanvoZodaHostChanged();
  });
}
