import { createListeners } from "@zanvo/zoda/lib/store";
import {
  type PendingRunHereIntentKind,
  persistPendingMobileUiLaunch,
} from "./pendingMobileUiLaunch";

export type { PendingRunHereIntentKind };

const listeners = createListeners();

let pendingKind: PendingRunHereIntentKind | null = null;

/** Call when the Run here link arrives. An intent prepared earlier is kept. */
export function rememberPendingRunHereIntent(): void {
  pendingKind ??= "open-local-profile";
  keepAcrossReload(pendingKind);
  listeners.emit();
}

/** Sets the purpose of the next Run here link in advance. */
export function preparePendingRunHereIntent(kind: PendingRunHereIntentKind): void {
  pendingKind = kind;
  keepAcrossReload(kind);
}

/** Restores an intent that was persisted before the reload. */
export function restorePendingRunHereIntent(
  kind: PendingRunHereIntentKind = "open-local-profile",
): void {
  pendingKind ??= kind;
  listeners.emit();
}

export function hasPendingRunHereIntent(): boolean {
  return pendingKind !== null;
}

export function consumePendingRunHereIntentKind(): PendingRunHereIntentKind | null {
  const kind = pendingKind;
  pendingKind = null;
  return kind;
}

export function consumePendingRunHereIntent(): boolean {
  return consumePendingRunHereIntentKind() !== null;
}

/** Returns an unsubscribe function. */
export const onPendingRunHereIntent: (listener: () => void) => () => void = listeners.subscribe;

function keepAcrossReload(kind: PendingRunHereIntentKind): void {
  // If persisting fails, the in-memory intent still works for this process.
  persistPendingMobileUiLaunch("run-here", kind).catch(() => undefined);
}
