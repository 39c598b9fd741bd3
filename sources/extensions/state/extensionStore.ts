/** Holds the active account's extension state, and keeps it fresh while anything subscribes. */
import {
  getOptionalDefaultZanvoZodaHost,
  subscribeDefaultZanvoZodaHostChanges,
} from "@zanvo/zoda/host/defaultHost";
import { currentAccountKey } from "@zanvo/zoda/host/readOwnerScope";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { isRecord } from "@zanvo/zoda/lib/records";
import { createListeners } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { dispatchPageEvent, onPageEvent } from "@zanvo/zoda/platform/browser/page";
import { subscribeControlInvalidations } from "@zanvo/zoda/realtime/controlInvalidation";
import { hasInstalledCapability, isExtensionInstalled } from "./extensionQueries";
import { loadPlatformExtensionState } from "./stateLoading";
import type { PlatformExtensionState } from "./stateTypes";

const STATE_EVENT = "zanvo-code:extensions:platform-state";

const INITIAL_STATE: PlatformExtensionState = {
  version: 1,
  catalog: [],
  extensions: {},
  loaded: false,
};

/** Replaced as a whole when the account changes, so no grant or pending load outlives its account. */
interface AccountExtensions {
  readonly owner: string | null;
  state: PlatformExtensionState;
  /** What components render: `state`, or a later one that another bundle on the page broadcast. */
  shown: PlatformExtensionState;
  pending: Promise<PlatformExtensionState> | null;
  /** The server reported a change during the pending load, whose responses may predate it. */
  changedDuringLoad: boolean;
}

const listeners = createListeners<[]>();
let held: AccountExtensions | undefined;
let stopFollowing: (() => void) | null = null;

/** The state to decide access by. It is empty until the active account's state has been loaded. */
export function loadExtensionState(): PlatformExtensionState {
  return activeAccount().state;
}

/** Joins the pending load, if there is one. Never rejects: a failure shows in the state's `error`. */
export function refreshExtensionState(): Promise<PlatformExtensionState> {
  const account = activeAccount();
  if (account.pending) return account.pending;
  account.changedDuringLoad = false;
  account.pending = loadInto(account);
  void account.pending.then(() => {
    account.pending = null;
    if (account.changedDuringLoad && account === activeAccount()) void refreshExtensionState();
  });
  return account.pending;
}

/** The first subscriber starts a load; the server's invalidations are followed until the last leaves. */
export function subscribeExtensionState(listener: () => void): () => void {
  const unsubscribe = listeners.subscribe(listener);
  stopFollowing ??= followChanges();
  return () => {
    unsubscribe();
    if (listeners.size > 0) return;
    stopFollowing?.();
    stopFollowing = null;
  };
}

export function useExtensionState(): PlatformExtensionState {
  return useStore({ getSnapshot: shownState, subscribe: subscribeExtensionState });
}

export function useExtensionInstalled(extensionId: string): boolean {
  return isExtensionInstalled(useExtensionState(), extensionId);
}

export function useExtensionCapability(capability: string, machineId?: string | null): boolean {
  return hasInstalledCapability(useExtensionState(), capability, machineId);
}

/** The owner is compared on every read: without subscribers nothing reports an account switch. */
function activeAccount(): AccountExtensions {
  const owner = getOptionalDefaultZanvoZodaHost() && currentAccountKey();
  if (!held || held.owner !== owner) {
    held = {
      owner,
      state: INITIAL_STATE,
      shown: INITIAL_STATE,
      pending: null,
      changedDuringLoad: false,
    };
  }
  return held;
}

function shownState(): PlatformExtensionState {
  return activeAccount().shown;
}

async function loadInto(account: AccountExtensions): Promise<PlatformExtensionState> {
  const state = await loadPlatformExtensionState().catch((failure: unknown) => ({
    ...account.state,
    loaded: false,
    error: messageOf(failure),
  }));
  // The account changed while we waited: its extensions must not reach the new account.
  if (account !== activeAccount()) return loadExtensionState();
  account.state = state;
  show(state);
  try {
    dispatchPageEvent(STATE_EVENT, state);
  } catch {
    // The state is stored, and this bundle's subscribers have already been notified.
  }
  return state;
}

function show(state: PlatformExtensionState): void {
  const account = activeAccount();
  if (account.shown === state) return;
  account.shown = state;
  listeners.emit();
}

function followChanges(): () => void {
  const stops = [
    subscribeControlInvalidations(["extensions"], onInvalidation),
    subscribeDefaultZanvoZodaHostChanges(onHostChange),
    onPageEvent(STATE_EVENT, (detail) => {
      if (isBroadcastState(detail)) show(detail);
    }),
  ];
  void refreshExtensionState();
  return () => {
    for (const stop of stops) stop();
  };
}

function onInvalidation(): void {
  const account = activeAccount();
  if (account.pending) account.changedDuringLoad = true;
  else void refreshExtensionState();
}

function onHostChange(): void {
  const { owner, state } = activeAccount();
  if (state.loaded) return;
  if (owner !== null) void refreshExtensionState();
  listeners.emit();
}

function isBroadcastState(detail: unknown): detail is PlatformExtensionState {
  return (
    isRecord(detail) &&
    detail.version === 1 &&
    Array.isArray(detail.catalog) &&
    typeof detail.extensions === "object" &&
    detail.extensions !== null
  );
}
