/** The account gate inside the window's chrome. The signed-in client loads only when an account opens. */
import type { AuthV3Runtime, AuthV3RuntimeFactory } from "@zanvo/zoda/accountRuntime/runtimeTypes";
import { WorkingSurface } from "@zanvo/zoda/accountScreens/workingSurface";
import { AuthV3RootGate } from "@zanvo/zoda/gate/authV3RootGate";
import type { RuntimeLifecycleEvent } from "@zanvo/zoda/gate/gateTypes";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { router } from "@zanvo/zoda/platform/router";
import { DesktopChromeShell } from "@zanvo/zoda/shell/desktopChromeShell";
import { lazy, type ReactElement, Suspense } from "react";
import { SafeAreaProvider } from "react-native-safe-area-context";

const loadClient = () => import("./signedInClient");

const SignedInApp = lazy(async () => ({ default: (await loadClient()).SignedInApp }));

const runtimeFactory: AuthV3RuntimeFactory = async (options) =>
  (await loadClient()).createAuthV3Runtime(options);

function renderReady({ accountId, host, authorizedFetch }: AuthV3Runtime): ReactElement {
  return (
    <Suspense fallback={<WorkingSurface label="Preparing your account…" />}>
      <SignedInApp key={accountId} host={host} authorizedFetch={authorizedFetch} />
    </Suspense>
  );
}

let lastAccountId: string | null = null;

/** The address names a session of the account that was open, so another account starts at its list. */
function leaveSessionOfOtherAccount({ kind, accountId }: RuntimeLifecycleEvent): void {
  if (kind !== "ready") return;
  if (lastAccountId !== null && lastAccountId !== accountId) router.replace("/");
  lastAccountId = accountId;
}

export function BrowserRoot(): ReactElement {
  return (
    <SafeAreaProvider>
      <DesktopChromeShell showOpenManager={false}>
        <AuthV3RootGate
          applicationVersion={buildSettings.clientVersion ?? undefined}
          runtimeFactory={runtimeFactory}
          renderReady={renderReady}
          onRuntimeLifecycleChange={leaveSessionOfOtherAccount}
        />
      </DesktopChromeShell>
    </SafeAreaProvider>
  );
}
