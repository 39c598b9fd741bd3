/** The account gate inside the window's chrome. The signed-in client loads while the gate is open. */
import type { AuthV3Runtime, AuthV3RuntimeFactory } from "@zanvo/zoda/accountRuntime/runtimeTypes";
import { isDesktopShell } from "@zanvo/zoda/desktop/desktopShell";
import { AuthV3RootGate } from "@zanvo/zoda/gate/authV3RootGate";
import { loadPart } from "@zanvo/zoda/platform/browser/loadPart";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { cryptoReady } from "@zanvo/zoda/platform/crypto";
import { DesktopChromeShell } from "@zanvo/zoda/shell/desktopChromeShell";
import { type ReactElement, useEffect } from "react";
import { SafeAreaProvider } from "react-native-safe-area-context";
import { leaveSessionOfOtherAccount } from "./addressOwner";

const loadClient = () => loadPart("client", () => import("./signedInClient"));

/**
 * Set before there is a runtime to render. With `lazy`, React would render the client at a low priority
 * and start again at each frame of the loading mark, so that a slow computer might never finish.
 */
let SignedInApp: Awaited<ReturnType<typeof loadClient>>["SignedInApp"];

const runtimeFactory: AuthV3RuntimeFactory = async (options) => {
  const client = await loadClient();
  SignedInApp = client.SignedInApp;
  return client.createAuthV3Runtime(options);
};

function renderReady({ accountId, host, authorizedFetch }: AuthV3Runtime): ReactElement {
  return <SignedInApp key={accountId} host={host} authorizedFetch={authorizedFetch} />;
}

export function BrowserRoot(): ReactElement {
  useEffect(() => {
    // Whoever needs a part that could not be loaded tries again and reports the failure.
    void Promise.allSettled([cryptoReady(), loadClient()]);
  }, []);
  return (
    <SafeAreaProvider>
      <DesktopChromeShell showOpenManager={false}>
        <AuthV3RootGate
          applicationVersion={(!isDesktopShell() && buildSettings.clientVersion) || undefined}
          runtimeFactory={runtimeFactory}
          renderReady={renderReady}
          onRuntimeLifecycleChange={leaveSessionOfOtherAccount}
        />
      </DesktopChromeShell>
    </SafeAreaProvider>
  );
}
