/** Everything that the gate renders, and the named changes to it. */
import type { AuthV3Runtime } from "@zanvo/zoda/accountRuntime/runtimeTypes";
import type { RecoverableAccountResult } from "@zanvo/zoda/authV3/account/browserAccounts";
import type { ProfileProtection } from "@zanvo/zoda/authV3/vault/profileRecords";
import type { BrowserProfileHeader } from "@zanvo/zoda/browserVault/profileTypes";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { createStore, type Store } from "@zanvo/zoda/lib/store";
import type { AuthGateView } from "./gateTypes";

const OFFERED_ACCOUNT_NAMES = ["Personal", "Zanvonaut", "Zanvostar", "Explorer", "Maker"] as const;
const NO_PROTECTION = { protection: "device", pin: "" } as const;

/** What the person has typed and chosen in the setup steps. */
export interface SetupForm {
  readonly serverUrl: string;
  readonly accountName: string;
  readonly protection: ProfileProtection;
  readonly pin: string;
  readonly advancedOpen: boolean;
  readonly recoverName: string;
  readonly recoveryKey: string;
  readonly pairingCode: string;
  /** The person has ticked that the new recovery key is saved. */
  readonly acknowledged: boolean;
  readonly recoveryWarningOpen: boolean;
}

/** An account that exists on the server but has not been opened yet. */
export interface NewAccount extends RecoverableAccountResult {
  /** Null while the vault has not accepted its profile. */
  readonly stored: BrowserProfileHeader | null;
}

export type AccountMenuState = "closed" | "open" | "confirming-sign-out";

export interface GateState {
  readonly view: AuthGateView;
  /** Of every server. */
  readonly profiles: readonly BrowserProfileHeader[];
  readonly selected: BrowserProfileHeader | null;
  readonly runtime: AuthV3Runtime | null;
  readonly error: string | null;
  readonly notice: string | null;
  readonly workingLabel: string | null;
  readonly unlockTrace: string | null;
  readonly menu: AccountMenuState;
  readonly form: SetupForm;
  readonly newAccount: NewAccount | null;
  readonly connecting: boolean;
  readonly verificationZoda: string | null;
}

export class GateStore {
  private readonly store: Store<GateState>;
  readonly getSnapshot: () => GateState;
  readonly subscribe: (listener: () => void) => () => void;

  constructor(serverUrl: string) {
    this.store = createStore(initialState(serverUrl));
    this.getSnapshot = this.store.getSnapshot;
    this.subscribe = this.store.subscribe;
  }

  get state(): GateState {
    return this.getSnapshot();
  }

  /** Keeps the error and the notice. */
  show(view: AuthGateView): void {
    this.change({ view, form: formFor(view, this.state.form) });
  }

  /** Goes to a view without the error and the notice of the previous one. */
  navigate(view: AuthGateView): void {
    this.change({ error: null, notice: null });
    this.show(view);
  }

  showWithError(view: AuthGateView, error: string): void {
    this.change({ error });
    this.show(view);
  }

  showFailure(failure: unknown): void {
    this.showWithError("failure", messageOf(failure));
  }

  startWorking(): void {
    this.change({ view: "working", workingLabel: null, error: null });
  }

  setWorkingLabel(workingLabel: string | null): void {
    this.change({ workingLabel });
  }

  setNotice(notice: string | null): void {
    this.change({ notice });
  }

  setUnlockTrace(unlockTrace: string | null): void {
    this.change({ unlockTrace });
  }

  setProfiles(profiles: readonly BrowserProfileHeader[]): void {
    const { selected } = this.state;
    const current = profiles.find(({ profileId }) => profileId === selected?.profileId);
    this.change({ profiles, selected: current ?? selected });
  }

  select(selected: BrowserProfileHeader | null): void {
    this.change({ selected });
  }

  setMenu(menu: AccountMenuState): void {
    this.change({ menu });
  }

  editForm(edits: Partial<SetupForm>): void {
    this.change({ form: { ...this.state.form, ...edits } });
  }

  holdNewAccount(newAccount: NewAccount | null): void {
    this.change({ newAccount });
  }

  startConnecting(): void {
    this.change({ connecting: true, error: null, verificationZoda: null });
  }

  showVerificationCode(verificationZoda: string): void {
    this.change({ view: "connecting", verificationZoda });
  }

  stopConnecting(): void {
    this.change({ connecting: false, verificationZoda: null });
  }

  /** Also forgets the secrets of the setup: the PIN, and the keys of a new account. */
  accountOpened(runtime: AuthV3Runtime): void {
    const form = { ...this.state.form, ...NO_PROTECTION, recoveryKey: "" };
    this.change({ view: "ready", runtime, form, newAccount: null, error: null, notice: null });
  }

  accountClosed(): void {
    this.change({ runtime: null, menu: "closed" });
  }

  private change(fields: Partial<GateState>): void {
    this.store.update((state) => ({ ...state, ...fields }));
  }
}

function formFor(view: AuthGateView, previous: SetupForm): SetupForm {
  // Whoever comes to the recover step next must not find the key of someone who has left it.
  const form = view === "recovering" ? previous : { ...previous, recoveryKey: "" };
  // These steps have no PIN control, so a choice left over from the create step would apply unseen.
  if (view === "recovering" || view === "connecting") return { ...form, ...NO_PROTECTION };
  if (view !== "creating" || form.accountName.trim()) return form;
  const offered = OFFERED_ACCOUNT_NAMES[Math.floor(Math.random() * OFFERED_ACCOUNT_NAMES.length)];
  return { ...form, accountName: offered ?? OFFERED_ACCOUNT_NAMES[0] };
}

function initialState(serverUrl: string): GateState {
  return {
    view: "booting",
    profiles: [],
    selected: null,
    runtime: null,
    error: null,
    notice: null,
    workingLabel: null,
    unlockTrace: null,
    menu: "closed",
    form: {
      serverUrl,
      accountName: "",
      ...NO_PROTECTION,
      advancedOpen: false,
      recoverName: "",
      recoveryKey: "",
      pairingCode: "",
      acknowledged: false,
      recoveryWarningOpen: false,
    },
    newAccount: null,
    connecting: false,
    verificationZoda: null,
  };
}
