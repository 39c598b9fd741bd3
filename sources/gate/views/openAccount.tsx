/*
 * Draws the caller's children, puts the account menu over them and turns the menu's choices into
 * transitions of the account. The store's menu value decides whether the menu is visible and
 * whether it opens at the sign-out confirmation. Locking and switching have flows of their own,
 * while the other ways out of the account share one helper.
 */
import type { AuthV3Runtime } from "@zanvo/zoda/accountRuntime/runtimeTypes";
import { AccountMenu } from "@zanvo/zoda/accountScreens/accountMenu";
import { UnlockFailureTrace } from "@zanvo/zoda/accountScreens/unlockFailureTrace";
import type { ReactElement, ReactNode } from "react";
import { lockOpenAccount, switchToProfile, transitionAccount } from "../accountTransitions";
import type { AuthGateIntent } from "../gateTypes";
import type { GateViewProps } from "./viewProps";

export interface OpenAccountProps extends GateViewProps {
  readonly runtime: AuthV3Runtime;
  readonly children: ReactNode;
}

/** The caller's interface for the open account, with the account menu over it. */
export function OpenAccount({ session, state, runtime, children }: OpenAccountProps): ReactElement {
  const closeMenu = (): void => session.store.setMenu("closed");
  // Takes both kinds of intent used below, a view to show next or a profile to remove, and does
  // not wait for the transition to end.
  const leave = (intent: AuthGateIntent): void => void transitionAccount(session, intent);
  return (
    <>
      {children}
      <AccountMenu
        visible={state.menu !== "closed"}
        startConfirmingSignOut={state.menu === "confirming-sign-out"}
        activeAccountId={runtime.accountId}
        profiles={session.serverProfiles().currentProfiles}
        onClose={closeMenu}
        onChoose={(profile) => {
          // Choosing the account that is already open just closes the menu, so its runtime is not
          // put through a switch.
          if (profile.accountId === runtime.accountId) closeMenu();
          else void switchToProfile(session, profile);
        }}
        onManage={() => leave({ kind: "view", view: "chooser" })}
        onRecover={() => leave({ kind: "view", view: "recovering" })}
        // This joins another account from this device; no screen here creates a pairing code.
        onConnect={() => leave({ kind: "view", view: "connecting" })}
        onAdd={() => leave({ kind: "view", view: "add-account" })}
        onLock={() => void lockOpenAccount(session)}
        onSignOut={({ profileId }) => leave({ kind: "remove", profileId })}
      />
      {state.unlockTrace ? <UnlockFailureTrace trace={state.unlockTrace} /> : null}
    </>
  );
}
