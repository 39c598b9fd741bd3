import {
  type NewAccountProfile,
  nativeAccountProfileVault as vault,
} from "@zanvo/zoda/authV3/vault/profileVault";
import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { useEffect, useRef, useState } from "react";
import { lockAgain } from "./lockAgain";

/** False once the attempt has been replaced or ended, or its form has closed. */
export type IsCurrent = () => boolean;

export interface SetupAttempts {
  readonly busy: boolean;
  readonly error: string | null;
  /**
   * Starts an attempt, replacing any running one. The form stays busy until it fails or is ended.
   */
  readonly start: (
    work: (isCurrent: IsCurrent) => Promise<void>,
    toMessage?: (error: unknown) => string,
  ) => void;
  /** Ends the running attempt; its late results are ignored. */
  readonly end: () => void;
}

/** Tracks a setup form's single running attempt, which ends when the form unmounts. */
export function useSetupAttempts(): SetupAttempts {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const latest = useRef(0);
  const isOpen = useRef(true);

  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);

  const begin = (nowBusy: boolean): IsCurrent => {
    latest.current += 1;
    const attempt = latest.current;
    setBusy(nowBusy);
    setError(null);
    return () => isOpen.current && latest.current === attempt;
  };

  return {
    busy,
    error,
    start(work, toMessage = messageOf) {
      const isCurrent = begin(true);
      work(isCurrent).catch((failure: unknown) => {
        if (!isCurrent()) return;
        setBusy(false);
        setError(toMessage(failure));
      });
    },
    end: () => void begin(false),
  };
}

/** Callbacks for a newly stored profile. */
export interface NewProfileHandlers {
  /** The profile is stored and unlocked. */
  readonly onUnlocked: (profile: UnlockedAccountProfile) => void;
  /** The profile was stored after the user had left, so it stays locked and only joins the list. */
  readonly onProfilesChanged?: () => void;
}

export async function openNewProfile(
  profile: NewAccountProfile,
  isCurrent: IsCurrent,
  handlers: NewProfileHandlers,
): Promise<void> {
  openUnlocked(await vault.createProfile(profile), isCurrent, handlers);
}

/** Also replaces the account's stored profile if its PIN is what kept the user out. */
export async function openRecoveredProfile(
  profile: NewAccountProfile,
  isCurrent: IsCurrent,
  handlers: NewProfileHandlers,
): Promise<void> {
  openUnlocked(await vault.replacePinProfile(profile), isCurrent, handlers);
}

function openUnlocked(
  unlocked: UnlockedAccountProfile,
  isCurrent: IsCurrent,
  { onUnlocked, onProfilesChanged }: NewProfileHandlers,
): void {
  if (isCurrent()) {
    onUnlocked(unlocked);
    return;
  }
  lockAgain(unlocked);
  onProfilesChanged?.();
}
