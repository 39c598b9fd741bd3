/*
 * Holds the start-up state and runs the attempts to load the mobile UI. Callers do not start an
 * attempt directly: they change the profile, the launch mode or the retry count, and one layout
 * effect reacts by aborting the old attempt and starting the next. An attempt reports back through
 * status, error and the download offer, but just until its signal is aborted. Links and native
 * update commands feed the same state from two further effects.
 */
import { nativeAccountProfileVault } from "@zanvo/zoda/authV3/vault/profileVault";
import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";
import { clearPendingMobileUiLaunch } from "@zanvo/zoda/mobileUi/launch/pendingMobileUiLaunch";
import { rememberPendingRunHereIntent } from "@zanvo/zoda/mobileUi/launch/pendingRunHereIntent";
import { type MobileUiDownload, useMobileUiDownload } from "@zanvo/zoda/mobileUi/mobileUiDownload";
import { isRunHereProfile } from "@zanvo/zoda/mobileUi/mobileUiForProfile";
import { installPairedMobileUpdateAcceptanceHandler } from "@zanvo/zoda/mobileUi/paired/pairedBackendUpdate";
import { installPublishedMobileUiAcceptanceHandler } from "@zanvo/zoda/mobileUi/published/publishedUpdate";
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { followStartupLinks } from "../runHere/runHereLink";
import { openDemo, openMobileUiOf } from "./mobileUiAttempt";

export interface MobileUiBootstrap {
  /** True if no account is unlocked and the demo was not requested. */
  readonly needsAccount: boolean;
  /** True after the user has left an account, so that none unlocks automatically. */
  readonly requireExplicitAccountSelection: boolean;
  readonly status: string;
  /** The raw error message. */
  readonly error: string | null;
  /**
   * True after an attempt ended because the user has not agreed to the download, until the next
   * attempt starts or the user leaves.
   */
  readonly isDownloadOffered: boolean;
  readonly download: MobileUiDownload;
  /** Stable across renders. */
  readonly openProfile: (profile: UnlockedAccountProfile) => void;
  readonly retry: () => void;
  readonly confirmDownload: () => void;
  readonly backToAccounts: () => void;
}

/** Loads the mobile UI once an account is unlocked or the demo link is opened. */
export function useMobileUiBootstrap(): MobileUiBootstrap {
  const [profile, setProfile] = useState<UnlockedAccountProfile | null>(null);
  const [launchMode, setLaunchMode] = useState<"demo" | "run-here" | null>(null);
  const [status, setStatus] = useState("Preparing secure pairing…");
  const [error, setError] = useState<string | null>(null);
  // The number itself is not shown; a change in it makes the attempt effect run again with the
  // same profile and mode.
  const [retries, setRetries] = useState(0);
  const [isDownloadOffered, setDownloadOffered] = useState(false);
  const [requireExplicitAccountSelection, setRequireExplicitAccountSelection] = useState(false);
  // A ref, because the attempt effect reads it once and resets it, and neither step should cause a
  // render.
  const isDownloadConfirmed = useRef(false);
  const download = useMobileUiDownload();
  // A dependency of the attempt effect: if its identity changed, the running attempt would be
  // aborted and another started.
  const { begin } = download;

  // Also ends the demo: with the mode still at "demo", no account would be asked for. Locking the
  // vault and dropping the profile go together, so that the page does not keep using a profile of
  // a locked vault.
  const leaveAccount = useCallback((): void => {
    setRequireExplicitAccountSelection(true);
    setLaunchMode(null);
    nativeAccountProfileVault.lock();
    setProfile(null);
  }, []);

  useEffect(
    () =>
      followStartupLinks({
        // With an account open, the change of mode replaces the running attempt, so the intent is
        // stored first. Without one, no attempt starts until a profile is opened.
        onRunHere() {
          rememberPendingRunHereIntent();
          setLaunchMode("run-here");
        },
        onExploreDemo: () => setLaunchMode("demo"),
      }),
    [],
  );

  useEffect(
    () =>
      installPublishedMobileUiAcceptanceHandler({
        onStatus: setStatus,
        onError: ({ message }) => setError(message),
        onClear() {
          leaveAccount();
          setError(null);
        },
      }),
    [leaveAccount],
  );

  useEffect(() => {
    // Profiles with direct transport get no paired handler. For others the returned function is
    // the effect's cleanup, so a change of profile removes the old handler before a new one is
    // installed.
    if (!profile || profile.header.transportPreference === "direct") return undefined;
    return installPairedMobileUpdateAcceptanceHandler({
      profile,
      vault: nativeAccountProfileVault,
      onStatus: setStatus,
      onError: ({ message }) => setError(message),
    });
  }, [profile]);

  // A layout effect, so that the previous attempt's error does not flash before it is cleared.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each retry must start a new attempt
  useLayoutEffect(() => {
    const isDemo = launchMode === "demo";
    if (!profile && !isDemo) return undefined;
    setError(null);
    setDownloadOffered(false);
    // One controller for each attempt, so aborting an old one cannot silence its successor.
    const cancellation = new AbortController();
    const { signal } = cancellation;
    const attempt = {
      signal,
      onStatus(next: string) {
        if (!signal.aborted) setStatus(next);
      },
      download: begin(),
      confirmDownload: !isDownloadConfirmed.current,
    };
    // Reset after it was read, so consent covers one attempt: the attempt after "Download" does
    // not ask, but a later "Try again" does.
    isDownloadConfirmed.current = false;
    // The demo wins over an open account. The second condition serves the type checker, since
    // without a profile this line is reached just in demo mode.
    const opening = isDemo || !profile ? openDemo(attempt) : openMobileUiOf(profile, attempt);
    opening.then(
      (result) => {
        // "reloading" needs no state change, because the app is about to restart.
        if (!signal.aborted && result === "cancelled") setDownloadOffered(true);
      },
      (failure: Error) => {
        if (!signal.aborted) setError(failure.message);
      },
    );
    // Runs before the next attempt and on unmount. The signal checks above then drop whatever the
    // old attempt still reports.
    return () => cancellation.abort();
  }, [profile, launchMode, retries, begin]);

  function retry(): void {
    setStatus("Reconnecting…");
    setRetries((count) => count + 1);
  }

  return {
    needsAccount: !profile && launchMode !== "demo",
    requireExplicitAccountSelection,
    status,
    error,
    isDownloadOffered,
    download,
    openProfile: useCallback((opened) => {
      // Mode and profile change together, so opening an account starts one attempt, already in the
      // right mode.
      setLaunchMode(isRunHereProfile(opened.header) ? "run-here" : null);
      setProfile(opened);
    }, []),
    retry,
    confirmDownload() {
      // Must be set before the retry, whose attempt reads it.
      isDownloadConfirmed.current = true;
      setDownloadOffered(false);
      retry();
    },
    backToAccounts() {
      // Not awaited, and a failure is ignored, so that the user can leave the account in any case.
      clearPendingMobileUiLaunch().catch(() => undefined);
      setDownloadOffered(false);
      leaveAccount();
    },
  };
}
