/*
 * Shows the phone's pages between app start and an unlocked account. One store, created per
 * mounted screen, holds the state; pages and forms change it, and each change renders again and
 * picks the page anew. Effects on the outer component mark the screen as open, take pairing links,
 * read the stored profiles and start or resume unlocks. The page is chosen by a chain of early
 * returns, so the order of those checks decides which state wins.
 */
import { AuthV3EntryStep } from "@zanvo/zoda/accountScreens/entryStep";
import { AuthV3SetupSurface } from "@zanvo/zoda/accountScreens/setupSurface";
import { useStepBack } from "@zanvo/zoda/accountScreens/useStepBack";
import { isOnPhoneTargetProfile } from "@zanvo/zoda/authV3/nativeTargetStartup";
import type { AccountProfileHeader } from "@zanvo/zoda/authV3/vault/profileRecords";
import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { plainErrorMessage } from "@zanvo/zoda/mobileUi/plainErrorMessage";
import { STARTUP_MARK_BOX } from "@zanvo/zoda/mobileUi/startupArtwork";
import { consumePendingDevicePairing } from "@zanvo/zoda/pairing/pendingDevicePairing";
import { CometSpinner, StartupCenter } from "@zanvo/zoda/startupVisuals/startupVisuals";
import { ZanvoMark } from "@zanvo/zoda/startupVisuals/zanvoMark";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { type ReactElement, useEffect, useLayoutEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import { onPendingPairingLink } from "../pairing/pairingLink";
import {
  clearRunHereIntent,
  needsRunHere,
  openRunHere,
  useRunHereOnSetup,
} from "../runHere/runHereOnSetup";
import { AccountSetupForm } from "./accountSetupForm";
import { PinPage } from "./pinPage";
import { Loading } from "./setupPieces";
import { createSetupScreen, type SetupScreen, type SetupState } from "./setupScreenState";
import { StoredAccountsPage } from "./storedAccountsPage";
import {
  loadProfiles,
  readStoredProfiles,
  resumeUnlock,
  shouldShowNativeAutoUnlockPending,
  unlockOnlyProfile,
} from "./storedProfiles";

export {
  shouldAutoUnlockNativeDeviceProfile,
  shouldShowNativeAutoUnlockPending,
} from "./storedProfiles";

export interface NativeAuthV3SetupScreenProps {
  /** Keep this function stable: a new one restarts a running Run here check. */
  readonly onUnlocked: (profile: UnlockedAccountProfile) => void;
  /**
   * Set after the user has left an account: none unlocks automatically, and each can be removed.
   */
  readonly requireExplicitAccountSelection?: boolean;
}

/** The phone's screens from app start until an account is unlocked. */
export function NativeAuthV3SetupScreen({
  onUnlocked,
  requireExplicitAccountSelection = false,
}: NativeAuthV3SetupScreenProps): ReactElement {
  // The initializer runs once, so the store survives later renders. A restart profile is looked
  // for unless the user has to choose, and while `reopenPending` is true the loading view covers
  // everything.
  const [screen] = useState(() =>
    createSetupScreen({ reopenPending: !requireExplicitAccountSelection }, onUnlocked),
  );
  const state = useStore(screen);
  const { isRecoveryKeyPending } = state;
  useRunHereOnSetup(screen, state, onUnlocked);

  // A layout effect, because it runs before the ordinary effects below: the screen is marked open
  // before they read profiles or start an unlock. The cleanup marks it closed, so that work which
  // finishes after unmounting can tell.
  useLayoutEffect(() => {
    screen.isOpen = true;
    screen.onUnlocked = onUnlocked;
    return () => {
      screen.isOpen = false;
    };
  }, [screen, onUnlocked]);

  useEffect(() => {
    // While a recovery key is pending no link is taken, since switching to the connect form would
    // remove the one form that can show the key. When the flag clears, the effect runs again and
    // picks up a link that waited.
    if (isRecoveryKeyPending) return undefined;
    const takeLink = (): void => {
      const link = consumePendingDevicePairing();
      if (!link) return;
      // Reads the current state when the link arrives, not the state of the render that set up the
      // effect. The generation goes up by one for each link, for example from 0 to 1, and a second
      // link makes it 2.
      const { pairingLinkGeneration } = screen.read();
      screen.change({
        mode: "connect",
        pendingPairingLink: link,
        pairingLinkGeneration: pairingLinkGeneration + 1,
      });
    };
    // Takes a link that was already waiting, then listens for later ones. The returned function
    // ends the listening when the effect is cleaned up.
    takeLink();
    return onPendingPairingLink(takeLink);
  }, [screen, isRecoveryKeyPending]);

  // `void` drops the promise, because an effect may return nothing but a cleanup function.
  useEffect(() => void readStoredProfiles(screen), [screen]);

  // Has no dependency list, so it runs after every render, and both calls have to bear being
  // repeated. They look at the current state each time and act when it allows an unlock.
  useEffect(() => {
    unlockOnlyProfile(screen, requireExplicitAccountSelection);
    resumeUnlock(screen);
  });

  return (
    <SetupPages
      screen={screen}
      state={state}
      requireExplicitAccountSelection={requireExplicitAccountSelection}
    />
  );
}

function SetupPages({
  screen,
  state,
  requireExplicitAccountSelection,
}: {
  readonly screen: SetupScreen;
  readonly state: SetupState;
  readonly requireExplicitAccountSelection: boolean;
}): ReactElement {
  const { mode, profiles, selectedProfile } = state;
  const error = state.errorMessage === null ? null : plainErrorMessage(state.errorMessage);

  // Null means that the profiles have not been read yet. An empty list is a result and goes on to
  // the setup form.
  if (!profiles || state.reopenPending) return <Loading label="Loading account profiles..." />;
  // Replaces whatever page was shown, so that page unmounts and loses its local state. What has to
  // outlast Run here belongs in the store.
  if (state.runHereIntent) return <Loading label="Connecting to the target on this phone…" />;

  // One stored profile counts as single even before it is selected. With two or more this is null,
  // even if one of them is selected.
  const single = profiles.length === 1 ? (selectedProfile ?? profiles[0] ?? null) : null;
  const autoUnlocks = shouldShowNativeAutoUnlockPending({
    profileCount: profiles.length,
    protection: single?.protection ?? null,
    mode,
    requireExplicitAccountSelection,
    error,
    isLocalOnPhoneTarget: isOnPhoneTargetProfile(selectedProfile),
  });
  // Auto-unlock runs only once, and only for a selected profile; otherwise the user has to ask.
  const wasTried = single !== null && screen.autoUnlockTried.has(single.profileId);
  const isOpening = state.busy || (selectedProfile !== null && !wasTried);
  // A waiting pairing link goes first, because the connect form has to mount to claim it.
  if (autoUnlocks && isOpening && !state.pendingPairingLink) return <WaitingView />;
  if (mode === "welcome") return <WelcomePage screen={screen} hasAccounts={profiles.length > 0} />;
  // Without profiles there is nothing to choose, so the mode "choose" also ends up at the setup
  // form, which then shows the connect form.
  if (mode !== "choose" || profiles.length === 0) {
    return <SetupForm screen={screen} state={state} profiles={profiles} error={error} />;
  }
  // The PIN page is for a lone account that can be unlocked right away. One that needs Run here
  // first goes to the list instead, where pressing it opens the companion app.
  if (single?.protection === "pin" && !needsRunHere(state, single)) {
    return (
      <PinPage
        {...newProfileHandlers(screen)}
        screen={screen}
        state={state}
        profile={single}
        error={error}
      />
    );
  }
  return (
    <StoredAccountsPage
      screen={screen}
      state={state}
      profiles={profiles}
      error={error}
      // A profile that lost its key never unlocks, and would block pairing its account again.
      canRemove={requireExplicitAccountSelection || wasTried}
    />
  );
}

/** Shown while the phone's only account unlocks. */
function WaitingView(): ReactElement {
  const { background, info } = useZodaTheme();
  return (
    <View style={[styles.screen, { backgroundColor: background }]}>
      <StartupCenter>
        <View style={styles.markBox}>
          <ZanvoMark />
        </View>
        <CometSpinner color={info} />
      </StartupCenter>
    </View>
  );
}

function WelcomePage({
  screen,
  hasAccounts,
}: {
  readonly screen: SetupScreen;
  readonly hasAccounts: boolean;
}): ReactElement {
  // Used for both the button and the step back. Without accounts, "choose" leads to the connect
  // form, so going back works there too.
  const goBack = (): void => screen.change({ mode: "choose" });
  useStepBack(goBack);
  return (
    <AuthV3SetupSurface variant="entry">
      <AuthV3EntryStep
        variant={hasAccounts ? "add-account" : "no-profiles"}
        pairingOnly={false}
        hasAccounts={hasAccounts}
        onCreate={() => screen.change({ mode: "create" })}
        onConnect={() => screen.change({ mode: "connect" })}
        onRecover={() => screen.change({ mode: "recover" })}
        onBack={goBack}
      />
    </AuthV3SetupSurface>
  );
}

interface SetupFormProps {
  readonly screen: SetupScreen;
  readonly state: SetupState;
  readonly profiles: readonly AccountProfileHeader[];
  readonly error: string | null;
}

/**
 * Handles "create" and "recover" by name and treats any other mode as connecting. That includes
 * "choose" with an empty list.
 */
function SetupForm(form: SetupFormProps): ReactElement {
  const { screen, state, profiles, error } = form;
  const { mode, selectedProfile, createOnPhone, isRecoveryKeyPending } = state;
  if (mode === "create") {
    return (
      <AccountSetupForm
        {...newProfileHandlers(screen)}
        mode="create"
        createOnPhone={createOnPhone}
        externalError={error ?? undefined}
        onOpenRunHere={() => openRunHere(screen, "create-local-account")}
        onRecoveryKeyPending={(isPending) => screen.change({ isRecoveryKeyPending: isPending })}
        onCancel={() => {
          // Too late to cancel: the account is being created, and only this form can show its key.
          if (isRecoveryKeyPending) return;
          // Clears the error too, or the next form would show it as its own. A creation on the
          // phone's own target goes back to "choose", which is the connect form if no account is
          // stored; any other goes back to the welcome page.
          screen.change({
            createOnPhone: false,
            errorMessage: null,
            mode: createOnPhone ? "choose" : "welcome",
          });
        }}
      />
    );
  }
  // Only a selected profile with a PIN is handed to the form as locked. For one with device
  // protection the form gets none.
  if (mode === "recover") {
    return (
      <AccountSetupForm
        {...newProfileHandlers(screen)}
        mode="recover"
        locked={selectedProfile?.protection === "pin" ? selectedProfile : undefined}
        onCancel={() => screen.change({ mode: profiles.length > 0 ? "choose" : "welcome" })}
      />
    );
  }
  // The key remounts the form for each new link, because the form claims its link on mount.
  return <ConnectForm key={state.pairingLinkGeneration} {...form} />;
}

function ConnectForm({ screen, state, profiles, error }: SetupFormProps): ReactElement {
  // Clearing the link below changes the state but not the generation, so this form stays mounted
  // and the claim it has begun goes on.
  const { createOnPhone, notice, pendingPairingLink } = state;
  // The form claims the link on mount; clear it so that the next form does not claim it again.
  useEffect(() => screen.change({ pendingPairingLink: null }), [screen]);
  // Drops both the pending intent and the wish to create an account on the phone, so neither
  // outlives a pairing that begins or a form that is cancelled.
  const forgetRunHere = (): void => {
    clearRunHereIntent(screen);
    screen.change({ createOnPhone: false });
  };
  return (
    <AccountSetupForm
      {...newProfileHandlers(screen)}
      mode="connect"
      initialPairingPayload={pendingPairingLink ?? undefined}
      externalError={error ?? undefined}
      externalNotice={notice ?? undefined}
      showBack={profiles.length > 0}
      onBeginPairing={forgetRunHere}
      onOpenRunHere={() => {
        // Clears the earlier intent first, then opens Run here for the present goal: creating an
        // account if that was asked for, otherwise opening a stored one.
        clearRunHereIntent(screen);
        return openRunHere(screen, createOnPhone ? "create-local-account" : "open-local-profile");
      }}
      onCancel={() => {
        forgetRunHere();
        // Without profiles the mode stays "connect". The generation is unchanged, so the same form
        // remains on screen.
        screen.change({ mode: profiles.length > 0 ? "choose" : "connect" });
      }}
    />
  );
}

/**
 * Gives the PIN page and the forms the same two callbacks, so each new or changed profile is
 * reported in one way.
 */
function newProfileHandlers(screen: SetupScreen) {
  return {
    onUnlocked: screen.onUnlocked,
    // The caller does not wait for the list to be read again, and a failed read is ignored here so
    // that it does not end as an unhandled rejection.
    onProfilesChanged: () => void loadProfiles(screen).catch(() => undefined),
  };
}

const styles = StyleSheet.create({
  screen: { flex: 1 },
  markBox: { height: STARTUP_MARK_BOX, justifyContent: "center" },
});
