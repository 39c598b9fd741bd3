import type { AuthV3RuntimeFactory } from "@zanvo/zoda/accountRuntime/runtimeTypes";
import type {
  BrowserProfileHeader,
  BrowserProfileVault,
} from "@zanvo/zoda/browserVault/profileTypes";

export type AuthGateView =
  | "booting"
  | "working"
  | "no-profiles"
  | "add-account"
  | "chooser"
  | "locked"
  | "creating"
  | "recovery-confirmation"
  | "connecting"
  | "recovering"
  | "failure"
  | "ready";

/** What the gate does once the worker has locked. */
export type AuthGateIntent =
  | { readonly kind: "locked" | "unlock"; readonly profile: BrowserProfileHeader }
  | {
      readonly kind: "view";
      readonly view: "chooser" | "recovering" | "connecting" | "add-account";
    }
  | { readonly kind: "remove"; readonly profileId: string };

export type RuntimeLifecycleEvent =
  | { readonly kind: "ready" | "interrupted" | "locked"; readonly accountId: string }
  | {
      readonly kind: "account-changed";
      readonly previousAccountId: string;
      readonly accountId: string;
    };

/** What the client's own vaults add for a person whose PIN is refused or forgotten. */
type VaultSafeguards = "supportsPasskeys" | "assertProtection" | "replaceProfile" | "canUnlock";

/** A vault that a caller brings may lack the safeguards. */
export type GateVault = Omit<BrowserProfileVault, VaultSafeguards> &
  Partial<Pick<BrowserProfileVault, VaultSafeguards>>;

export type ProfileVaultFactory = (serverUrl: string) => Promise<GateVault>;

/** The inputs that steer the gate's behaviour. It always reads their latest values. */
export interface GateOptions {
  /**
   * May load its code on first use, so that the gate shows before the rest of the client has loaded. The
   * default does so with the client's own runtime.
   */
  readonly runtimeFactory?: AuthV3RuntimeFactory;
  /** Opens the profile that another window unlocks, instead of announcing this window's own. */
  readonly followDeviceActiveProfile?: boolean;
  /** Disposes the runtime whenever the worker leaves "ready", and opens a new one when it is back. */
  readonly retireRuntimeOnNonReadyAgentState?: boolean;
  readonly onRuntimeLifecycleChange?: (event: RuntimeLifecycleEvent) => void;
}
