// Runs one mobile UI update for an account or the demo, and turns failures into user-facing errors.

import { nativeAccountProfileVault } from "@zanvo/zoda/authV3/vault/profileVault";
import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";
import type { MobileUiDownloadHandle } from "@zanvo/zoda/mobileUi/mobileUiDownload";
import {
  applyMobileUiUpdateForProfile,
  NO_MOBILE_UI_MESSAGE,
} from "@zanvo/zoda/mobileUi/mobileUiForProfile";
import { applyPublishedMobileUiUpdate } from "@zanvo/zoda/mobileUi/published/publishedUpdate";

export interface MobileUiAttempt {
  readonly signal: AbortSignal;
  readonly onStatus: (status: string) => void;
  readonly download: MobileUiDownloadHandle;
  readonly confirmDownload: boolean;
}

/** "reloading": the app is restarting. "cancelled": the user declined the download. */
export type MobileUiAttemptResult = "reloading" | "cancelled";

/** Error messages by update result. */
type Failures = Readonly<Record<string, string>>;

const PROFILE_FAILURES: Failures = {
  unsupported:
    "This installation cannot load the selected mobile app update. Install the current Play Store version.",
  unavailable: NO_MOBILE_UI_MESSAGE,
};

const DEMO_FAILURES: Failures = {
  unsupported:
    "This installation cannot load published mobile UI updates. Install the current Play Store version.",
};

/** Opens the account's mobile UI, or rejects with a user-facing message. */
export function openMobileUiOf(
  profile: UnlockedAccountProfile,
  attempt: MobileUiAttempt,
): Promise<MobileUiAttemptResult> {
  return settle(
    applyMobileUiUpdateForProfile({ ...attempt, profile, vault: nativeAccountProfileVault }),
    PROFILE_FAILURES,
    "No newer compatible mobile app was available. Update Zanvo Zoda on the computer, then retry.",
    "The mobile app could not be loaded.",
  );
}

/** Opens the published mobile UI as a demo, which needs no account. */
export function openDemo(attempt: MobileUiAttempt): Promise<MobileUiAttemptResult> {
  return settle(
    applyPublishedMobileUiUpdate({ ...attempt, mode: "demo" }),
    DEMO_FAILURES,
    "The demo is not available. Check your connection, then try again.",
    "The demo UI could not be loaded.",
  );
}

async function settle(
  update: Promise<string>,
  failures: Failures,
  otherResult: string,
  unknownFailure: string,
): Promise<MobileUiAttemptResult> {
  const result = await update.catch((error: unknown) => {
    throw error instanceof Error ? error : new Error(unknownFailure);
  });
  if (result === "reloading" || result === "cancelled") return result;
  throw new Error(failures[result] ?? otherResult);
}
