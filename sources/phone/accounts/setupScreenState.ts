import type { AccountProfileHeader } from "@zanvo/zoda/authV3/vault/profileRecords";
import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";
import { createStore, type Store } from "@zanvo/zoda/lib/store";
import type { RunHereScreen, RunHereState } from "../runHere/runHereOnSetup";

/** The state of the phone's setup screen while it is mounted. */
export interface SetupState extends RunHereState {
  /** The profile whose removal still has to be confirmed. */
  readonly removeCandidateId: string | null;
  /** True until we have tried to reopen the profile that was open before the last restart. */
  readonly reopenPending: boolean;
  /** A link for the connect form, which asks the user to confirm it on mount. */
  readonly pendingPairingLink: string | null;
  /** Incremented for each incoming link. */
  readonly pairingLinkGeneration: number;
}

export interface UnlockOptions {
  /** Unlock with biometrics instead of the PIN. */
  readonly useBiometric?: boolean;
  /** Unlock with the PIN, then enable biometric unlock for next time. */
  readonly enableBiometric?: boolean;
}

export interface UnlockAttempt {
  readonly profile: AccountProfileHeader;
  readonly options: UnlockOptions;
  readonly pin: string;
}

/** The handle through which async operations read and update the setup screen. */
export interface SetupScreen
  extends RunHereScreen,
    Pick<Store<SetupState>, "getSnapshot" | "subscribe"> {
  read(): SetupState;
  change(patch: Partial<SetupState>): void;
  /** Ids of the profiles for which auto-unlock has run; each gets only one attempt. */
  readonly autoUnlockTried: Set<string>;
  /** The unlock that goes on once the companion app has started the phone's own target. */
  unlockAfterRunHere: UnlockAttempt | null;
  /** False after unmount, so that a late unlock is discarded. */
  isOpen: boolean;
  onUnlocked: (profile: UnlockedAccountProfile) => void;
}

export function createSetupScreen(
  start: Pick<SetupState, "reopenPending">,
  onUnlocked: SetupScreen["onUnlocked"],
): SetupScreen {
  const store = createStore<SetupState>({
    mode: "choose",
    profiles: null,
    selectedProfile: null,
    pin: "",
    busy: false,
    errorMessage: null,
    notice: null,
    createOnPhone: false,
    runHereIntent: null,
    intentGeneration: 0,
    runHereReadyProfileId: null,
    isRecoveryKeyPending: false,
    removeCandidateId: null,
    pendingPairingLink: null,
    pairingLinkGeneration: 0,
    ...start,
  });
  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    read: store.getSnapshot,
    change: (patch) => store.update((state) => ({ ...state, ...patch })),
    autoUnlockTried: new Set(),
    unlockAfterRunHere: null,
    isOpen: true,
    onUnlocked,
  };
}
