import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/profileRecords";
import {
  type NewAccountProfile,
  nativeAccountProfileVault as vault,
} from "@zanvo/zoda/authV3/vault/profileVault";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { useEffect, useRef, useState } from "react";
import { lockAgain } from "./lockAgain";

/** Whether somebody still waits for what an attempt brings. */
export type IsCurrent = () => boolean;

export interface SetupAttempts {
  readonly busy: boolean;
  readonly error: string | null;
  /** Takes the place of the attempt that runs. The form stays busy until the attempt fails or is ended. */
  readonly start: (
    work: (isCurrent: IsCurrent) => Promise<void>,
    sayFailure?: (error: unknown) => string,
  ) => void;
  /** What the attempt still brings is dropped. */
  readonly end: () => void;
}

/** The one attempt at a time that a setup form makes. It is over when the form closes. */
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
    start(work, sayFailure = messageOf) {
      const isCurrent = begin(true);
      work(isCurrent).catch((failure: unknown) => {
        if (!isCurrent()) return;
        setBusy(false);
        setError(sayFailure(failure));
      });
    },
    end: () => void begin(false),
  };
}

/** What becomes of a new profile. */
export interface NewProfileHandlers {
  /** It is stored and open. */
  readonly onUnlocked: (profile: UnlockedAccountProfile) => void;
  /** It was stored for a person who had left by then, so it is only another one to choose. */
  readonly onProfilesChanged: () => void;
}

export async function openNewProfile(
  profile: NewAccountProfile,
  isCurrent: IsCurrent,
  { onUnlocked, onProfilesChanged }: NewProfileHandlers,
): Promise<void> {
  const unlocked = await vault.createProfile(profile);
  if (isCurrent()) {
    onUnlocked(unlocked);
    return;
  }
  lockAgain(unlocked);
  onProfilesChanged();
}
