import { createListeners } from "@zanvo/zoda/lib/store";
import {
  type PendingRunHereIntentKind,
  persistPendingMobileUiLaunch,
} from "./pendingMobileUiLaunch";

export type { PendingRunHereIntentKind };

const listeners = createListeners();

let pendingKind: PendingRunHereIntentKind | null = null;

/** The Run here link has come. What was prepared for it stays. */
export function rememberPendingRunHereIntent(): void {
  pendingKind ??= "open-local-profile";
  keepAcrossReload(pendingKind);
  listeners.emit();
}

/** Says beforehand what the next Run here link is for. */
export function preparePendingRunHereIntent(kind: PendingRunHereIntentKind): void {
  pendingKind = kind;
  keepAcrossReload(kind);
}

/** Takes up an intent that was stored before the reload. */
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

/** Returns the function that ends the listening. */
export const onPendingRunHereIntent: (listener: () => void) => () => void = listeners.subscribe;

function keepAcrossReload(kind: PendingRunHereIntentKind): void {
  // The intent of this process stands without the stored one.
  persistPendingMobileUiLaunch("run-here", kind).catch(() => undefined);
}
