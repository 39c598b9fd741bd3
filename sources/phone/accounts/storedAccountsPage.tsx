/*
 * Lists the stored accounts as rows and puts the actions for the selected one below them, along
 * with ways to create, connect or recover an account. Selection, PIN, mode and pending removal all
 * live in the `screen` store: handlers patch it or pass it to the stored-profile functions, and
 * the result returns through `state`. A PIN field and biometric actions appear only when the
 * selected profile is protected by a PIN. Removal takes two steps, linked by `removeCandidateId`.
 */
import { accountDisplayName } from "@zanvo/zoda/accountScreens/accountNames";
import { isLongEnoughPin } from "@zanvo/zoda/authV3/vault/pinRule";
import type { AccountProfileHeader } from "@zanvo/zoda/authV3/vault/profileRecords";
import { describeAccountProfileIdentity } from "@zanvo/zoda/pairing/pairingIdentity";
import { ZanvoMark } from "@zanvo/zoda/startupVisuals/zanvoMark";
import { InlineInput } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet, Text } from "react-native";
import { clearRunHereIntent, openRunHere } from "../runHere/runHereOnSetup";
import { StartupFooter } from "../startup/startupFooter";
import {
  type AccountDetail,
  NativeAccountChooserFrame,
  NativeAccountProfileRow,
} from "./accountChooser";
import { setupText } from "./setupPage";
import { LinkButton, profileLastUsedLabel } from "./setupPieces";
import type { SetupScreen, SetupState } from "./setupScreenState";
import { chooseProfile, removeProfile, unlockProfile } from "./storedProfiles";

export interface StoredAccountsPageProps {
  readonly screen: SetupScreen;
  readonly state: SetupState;
  readonly profiles: readonly AccountProfileHeader[];
  readonly error: string | null;
  /**
   * Controls both routes to removal: the one on each row and the one among the actions.
   */
  readonly canRemove: boolean;
}

/** Lets the user choose among the phone's accounts. */
export function StoredAccountsPage(page: StoredAccountsPageProps): ReactElement {
  const { screen, state, profiles, canRemove } = page;
  return (
    <NativeAccountChooserFrame
      brand={<ZanvoMark />}
      heading="Choose an account"
      description={"Choose one of the accounts\non this phone."}
      accounts={profiles.map((profile) => {
        // A row's `onRemove` deletes nothing. It selects the profile, clears the PIN and error
        // that belonged to the previous selection, and marks the profile as removal candidate, so
        // the action below the list already asks for confirmation.
        const { profileId, accountId, accountName } = profile;
        return (
          <NativeAccountProfileRow
            key={profileId}
            testID={`native-account-profile-${profileId}`}
            title={accountDisplayName(accountName, accountId)}
            accountId={accountId}
            subtitle={profileLastUsedLabel(profile)}
            details={profileDetails(profile)}
            selected={profileId === state.selectedProfile?.profileId}
            onPress={() => chooseProfile(screen, profile)}
            onRemove={
              canRemove
                ? () =>
                    screen.change({
                      selectedProfile: profile,
                      pin: "",
                      errorMessage: null,
                      removeCandidateId: profileId,
                    })
                : undefined
            }
          />
        );
      })}
      actions={<AccountActions {...page} />}
      footer={<StartupFooter />}
    />
  );
}

function AccountActions({
  screen,
  state,
  error,
  canRemove,
}: StoredAccountsPageProps): ReactElement {
  const { danger } = useZodaTheme();
  // `busy` disables every button in this group, so no second action can be started from here while
  // one is running.
  const { busy, selectedProfile } = state;
  // False when nothing is selected. As a constant it also narrows the type, which is why
  // `biometricQuickUnlock` can be read below without `?.`. Setting up biometrics unlocks with the
  // typed PIN first, so that button waits until the trimmed PIN is long enough.
  const hasPin = selectedProfile?.protection === "pin";
  return (
    <>
      {hasPin && <PinInput screen={screen} pin={state.pin} />}
      {/* At the end of the page, a small phone would not show it. */}
      {error ? (
        <Text role="alert" style={[setupText.copy, { color: danger }]}>
          {error}
        </Text>
      ) : null}
      <LinkButton
        testID="create-on-this-phone"
        label="Create on this phone"
        disabled={busy}
        onPress={() => {
          // Clearing comes before `openRunHere`, so it can only affect an earlier intent, not the
          // one about to be opened.
          clearRunHereIntent(screen);
          screen.change({ createOnPhone: true });
          void openRunHere(screen, "create-local-account");
        }}
      />
      {hasPin &&
        (selectedProfile.biometricQuickUnlock ? (
          <LinkButton
            label={busy ? "Unlocking…" : "Unlock with biometrics"}
            disabled={busy}
            onPress={() => unlockProfile(screen, { useBiometric: true })}
          />
        ) : (
          <LinkButton
            label="Set up biometric unlock"
            disabled={busy || !isLongEnoughPin(state.pin.trim())}
            onPress={() => unlockProfile(screen, { enableBiometric: true })}
          />
        ))}
      <LinkButton
        label="Connect another account"
        disabled={busy}
        onPress={() => {
          // Drops any earlier intent before leaving. The page does no navigation of its own; it
          // only changes `mode` in the store.
          clearRunHereIntent(screen);
          screen.change({ mode: "connect" });
        }}
      />
      <LinkButton
        label="Recover an account"
        disabled={busy}
        onPress={() => {
          clearRunHereIntent(screen);
          screen.change({ mode: "recover" });
        }}
      />
      {canRemove && selectedProfile && (
        <RemoveAction screen={screen} state={state} profile={selectedProfile} />
      )}
    </>
  );
}

/** The remove button, which needs a second press to confirm. */
function RemoveAction({
  screen,
  state: { busy, removeCandidateId },
  profile,
}: Pick<StoredAccountsPageProps, "screen" | "state"> & {
  readonly profile: AccountProfileHeader;
}): ReactElement {
  // Comparing ids ties the confirmation to one profile. With "a" selected, the first press stores
  // "a" and the button turns into the confirming one; if "b" is then selected, the ids differ and
  // the first label returns, so "b" cannot be removed by a confirmation meant for "a".
  if (removeCandidateId !== profile.profileId) {
    return (
      <LinkButton
        label="Remove local profile"
        disabled={busy}
        onPress={() => screen.change({ removeCandidateId: profile.profileId })}
      />
    );
  }
  return (
    <LinkButton
      label={busy ? "Removing…" : "Confirm remove local profile"}
      disabled={busy}
      aimedAt={profile.profileId}
      onPress={() =>
        void removeProfile(
          screen,
          profile,
          "Profile removed from this phone. Pair it again from your desktop to create a fresh device credential.",
        )
      }
    />
  );
}

/**
 * Writes each edit to the store, not to local state, because the biometric setup button and the
 * unlock need the same PIN. Submitting names no profile or options, unlike the page for a single
 * account, which passes both.
 */
function PinInput({
  screen,
  pin,
}: Pick<StoredAccountsPageProps, "screen"> & { readonly pin: string }): ReactElement {
  const { inputSurface, borderStrong } = useZodaTheme();
  return (
    <InlineInput
      testID="native-account-pin-input"
      accessibilityLabel="PIN"
      value={pin}
      onChangeText={(text) => screen.change({ pin: text })}
      onSubmitEditing={() => unlockProfile(screen)}
      placeholder="PIN"
      keyboardType="number-pad"
      returnKeyType="go"
      secureTextEntry
      autoComplete="off"
      style={styles.pinText}
      containerStyle={[styles.pin, { backgroundColor: inputSurface, borderColor: borderStrong }]}
    />
  );
}

function profileDetails(profile: AccountProfileHeader): AccountDetail[] {
  const { accountId, serverId, serverUrl, transportPreference, pairedMachine } = profile;
  // The helper takes the server's identity under another name than the header uses, so it is added
  // beside the spread.
  const { connectionLabel } = describeAccountProfileIdentity({
    ...profile,
    serverIdentity: serverId,
  });
  // These five rows are present for every profile. A paired machine adds a sixth, and a known host
  // instance a seventh.
  const details = [
    { label: "Account ID", value: accountId },
    { label: "Server ID", value: serverId },
    { label: "Server address", value: serverUrl },
    { label: "Connection", value: connectionLabel },
    { label: "Transport", value: transportPreference },
  ];
  if (pairedMachine) details.push({ label: "Machine ID", value: pairedMachine.machineId });
  // Checked separately, since a paired machine may lack this id and the row would then have no
  // value.
  if (pairedMachine?.hostInstanceId) {
    details.push({ label: "Installation ID", value: pairedMachine.hostInstanceId });
  }
  return details;
}

const styles = StyleSheet.create({
  pin: {
    width: 200,
    alignSelf: "center",
    borderWidth: 1,
    borderRadius: RADIUS.card,
    paddingHorizontal: SPACING.xl,
    marginBottom: SPACING.sm,
  },
  pinText: { textAlign: "center" },
});
