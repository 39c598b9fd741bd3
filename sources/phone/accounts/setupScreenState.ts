import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/profileRecords";
import { createStore, type Store } from "@zanvo/zoda/lib/store";
import type { RunHereScreen, RunHereState } from "../runHere/runHereOnSetup";

/** Lives as long as the phone's setup screen is open. */
export interface SetupState extends RunHereState {
  /** The profile whose removal still has to be confirmed. */
  readonly removeCandidateId: string | null;
  /** The profile that was open before the last restart has not had its try yet. */
  readonly reopenPending: boolean;
  /** For the connect form, which asks about it when it opens. */
  readonly pendingPairingLink: string | null;
  /** Counts the links that came. */
  readonly pairingLinkGeneration: number;
}

/** The setup screen as its operations see it. */
export interface SetupScreen
  extends RunHereScreen,
    Pick<Store<SetupState>, "getSnapshot" | "subscribe"> {
  read(): SetupState;
  change(patch: Partial<SetupState>): void;
  /** The profiles that have been opened without being asked for: each gets one try. */
  readonly autoUnlockTried: Set<string>;
  /** What an operation of a closed screen still opens is for nobody. */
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
    isOpen: true,
    onUnlocked,
  };
}
