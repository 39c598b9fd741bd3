/** What the gate remembers across a reload: this tab's profile and the onboarding marker. */
import { isFiniteNumber } from "@zanvo/zoda/lib/records";
import { readStoredText, writeStoredText } from "@zanvo/zoda/platform/webStorage";

const TAB_PROFILE_KEY = "zanvo.authV3.tabProfile";
const ONBOARDING_KEY = "zanvo-zoda.account-onboarding-complete.v1";

export const CURRENT_ZODA_ONBOARDING_VERSION = 1;

/** The id of the profile that this tab opened last. */
export function readTabProfile(): string | null {
  return readStoredText("session", TAB_PROFILE_KEY) || null;
}

export function rememberTabProfile(profileId: string | null): void {
  writeStoredText("session", TAB_PROFILE_KEY, profileId || null);
}

/** An account without a version predates onboarding and counts as complete. */
export function resolveAccountOnboardingState(version: unknown): "pending" | "complete" {
  return isFiniteNumber(version) && version < CURRENT_ZODA_ONBOARDING_VERSION
    ? "pending"
    : "complete";
}

export function readOnboardingComplete(value: string): boolean {
  return readStoredText("local", ONBOARDING_KEY) === value;
}

/** Leaves a marker with another value alone when `complete` is false. */
export function rememberOnboardingComplete(value: string, complete: boolean): void {
  if (complete) writeStoredText("local", ONBOARDING_KEY, value);
  else if (readOnboardingComplete(value)) forgetOnboardingComplete();
}

export function forgetOnboardingComplete(): void {
  writeStoredText("local", ONBOARDING_KEY, null);
}
