/** Stands in front of the whole interface in the browser and the desktop shell until an account is open. */
import type { AuthV3Runtime } from "@zanvo/zoda/accountRuntime/runtimeTypes";
import type { ApplicationLabel } from "@zanvo/zoda/accountScreens/setupSurface";
import { WorkingSurface } from "@zanvo/zoda/accountScreens/workingSurface";
import { readConfiguredStandaloneServerUrl } from "@zanvo/zoda/authV3/account/serverConnectionDefaults";
import { createBrowserProfileVault } from "@zanvo/zoda/browserVault/vaultSelection";
import { useAppBrand } from "@zanvo/zoda/desktop/brandMark";
import { productMarks } from "@zanvo/zoda/desktop/productMarks";
import { QA_LOCAL_BUILD_ENABLED } from "@zanvo/zoda/drafts/qaLocalBuild";
import { windowDraftMemory } from "@zanvo/zoda/drafts/windowDraftMemory";
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { onWindowEvent } from "@zanvo/zoda/platform/browser/page";
import { hasDesktopShell } from "@zanvo/zoda/platform/target";
import { ServerAvailabilityOverlay } from "@zanvo/zoda/serverAvailability/serverAvailabilityOverlay";
import { useDesktopChromeMode } from "@zanvo/zoda/shell/chromeRegistrations";
import { type ReactElement, type ReactNode, useEffect, useLayoutEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import { followAnnouncedProfile } from "./accountTransitions";
import { subscribeDeviceActiveProfile } from "./deviceActiveProfileChannel";
import { GateController } from "./gateController";
import type { AuthGateView, GateOptions, ProfileVaultFactory } from "./gateTypes";
import { GateForm } from "./views/gateForm";
import { OpenAccount } from "./views/openAccount";
import { RestoreScreen } from "./views/restoreScreen";

// Runs once when the module is first loaded, outside the component, so mounting the gate again
// adds no second listener.
if (!QA_LOCAL_BUILD_ENABLED) windowDraftMemory.listen();

export interface AuthV3RootGateProps extends GateOptions, ApplicationLabel {
  /**
   * Called during the gate's own rendering, and again on later renders while the account is open,
   * so it must have no side effects.
   */
  readonly renderReady: (runtime: AuthV3Runtime) => ReactNode;
  /** Called before the screen is painted. */
  readonly onUnlockedChange?: (unlocked: boolean, accountId: string | null) => void;
  /**
   * Called after the view is committed, once on mount and then whenever the view changes. A new
   * function alone triggers no call.
   */
  readonly onViewChange?: (view: AuthGateView) => void;
  /** Must keep its identity: a new function closes the account and makes a new vault. */
  readonly profileVaultFactory?: ProfileVaultFactory;
}

/**
 * Chooses what stands on the stage: the restore screen first, then the open account, the working
 * surface, and the form for whatever is left. The controller's store and session decide; only the
 * restore flag is local.
 */
export function AuthV3RootGate(props: AuthV3RootGateProps): ReactElement {
  const brand = useAppBrand();
  const { renderReady, applicationName = productMarks[brand].name, applicationVersion } = props;
  const application = { applicationName, applicationVersion };
  const gate = useGateController(props);
  const state = useStore(gate.store);
  const session = useStore(gate.session);
  // Stays set until onBack, but counts only in the no-profiles view, so a change of view replaces
  // the restore screen by itself.
  const [restoreOpen, setRestoreOpen] = useState(false);
  const { view } = state;
  // Null outside the ready view even if the store still holds a runtime, so chrome, server address
  // and account screen change together.
  const runtime = view === "ready" ? state.runtime : null;

  useDesktopChromeMode(runtime && state.menu === "closed" ? "full" : "minimal");
  useReportsToCaller(props, view, state.runtime);
  useLeaveWarning(state.newAccount !== null);
  // Without a session or the option nothing is subscribed. Otherwise the returned function closes
  // the channel when either changes or the gate unmounts.
  useEffect(() => {
    if (!session || !props.followDeviceActiveProfile) return;
    return subscribeDeviceActiveProfile((id) => void followAnnouncedProfile(session, id));
  }, [session, props.followDeviceActiveProfile]);

  // A restore restarts the server, so the availability overlay stays away from this screen.
  if (restoreOpen && view === "no-profiles") {
    return (
      <RestoreScreen
        serverUrl={gate.expectedServerUrl}
        application={application}
        onBack={() => setRestoreOpen(false)}
      />
    );
  }

  function renderView(): ReactNode {
    if (runtime && session) {
      return (
        <OpenAccount session={session} state={state} runtime={runtime}>
          {renderReady(runtime)}
        </OpenAccount>
      );
    }
    if (view === "booting") return <WorkingSurface label={`Starting Zanvo ${applicationName}…`} />;
    // Ready is listed here too, for a render in which the runtime or the session is missing;
    // otherwise the form would appear.
    if (view === "working" || view === "ready") {
      return <WorkingSurface label={state.workingLabel ?? "Preparing your account…"} />;
    }
    return (
      <GateForm
        gate={gate}
        session={session}
        state={state}
        application={application}
        onRestore={() => setRestoreOpen(true)}
      />
    );
  }

  return (
    <View style={styles.stage}>
      {/* Never the typed server address: a half-typed one would cover the form that corrects it. */}
      <ServerAvailabilityOverlay
        serverUrl={runtime?.serverUrl ?? gate.expectedServerUrl}
        onAnswer={(hasReturned) => gate.serverAnswered(hasReturned)}
      >
        {renderView()}
      </ServerAvailabilityOverlay>
    </View>
  );
}

/**
 * Kept at module level for a stable identity. Written inside the hook, it would be a new function
 * on each render and restart the gate each time.
 */
const createDefaultVault: ProfileVaultFactory = (serverUrl) =>
  createBrowserProfileVault(serverUrl, { requireSharedWhenPreferred: hasDesktopShell() });

/**
 * Keeps one controller for the life of the component. Changed props reach it through the latest
 * ref without a restart; only a new vault factory causes one.
 */
function useGateController(props: AuthV3RootGateProps): GateController {
  const latest = useLatest(props);
  const [gate] = useState(
    () => new GateController(readConfiguredStandaloneServerUrl(), () => latest.current),
  );
  const { profileVaultFactory = createDefaultVault } = props;
  // With a new factory, stop runs before start on the same controller, so a stopped controller has
  // to be able to start again.
  useEffect(() => {
    void gate.start(profileVaultFactory);
    return () => gate.stop();
  }, [gate, profileVaultFactory]);
  return gate;
}

function useReportsToCaller(
  { onUnlockedChange, onViewChange }: AuthV3RootGateProps,
  view: AuthGateView,
  runtime: AuthV3Runtime | null,
): void {
  // The callback is a dependency, so a caller that passes a new function on each render is called
  // after each one. The id comes from the runtime alone, so false can arrive together with an
  // account id.
  useLayoutEffect(() => {
    onUnlockedChange?.(view === "ready" && runtime !== null, runtime?.accountId ?? null);
  }, [onUnlockedChange, view, runtime]);
  const latestOnViewChange = useLatest(onViewChange);
  useEffect(() => {
    latestOnViewChange.current?.(view);
  }, [latestOnViewChange, view]);
}

/** A new recovery key exists only on its page, so the browser asks before that is closed or reloaded. */
function useLeaveWarning(holdsNewRecoveryKey: boolean): void {
  useEffect(() => {
    if (!holdsNewRecoveryKey) return;
    // Returns the unsubscriber, so the warning ends as soon as the new account leaves the state.
    return onWindowEvent("beforeunload", (event) => event.preventDefault());
  }, [holdsNewRecoveryKey]);
}

const styles = StyleSheet.create({ stage: { flex: 1 } });
