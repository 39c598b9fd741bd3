/*
 * Shows the device's accounts in a modal, with the actions for them, and guards the removal of the
 * active one with one or two questions. Presses go out through the callback props, and no action
 * closes the menu by itself, so the parent has to do that. The only state is the progress of the
 * removal, kept in the component that asks the questions. That component is remounted when the
 * menu opens or closes, so that a half-finished confirmation doesn't survive.
 */
import { describeAccountProfileIdentity } from "@zanvo/zoda/pairing/pairingIdentity";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Button, ListRow, MenuDivider, MenuItem, UserAvatar } from "@zanvo/zoda/ui/controls/uiKit";
import { ZanvoIcon } from "@zanvo/zoda/ui/icons/productIcon";
import { StandardModal } from "@zanvo/zoda/ui/overlays/standardModal";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES } from "@zanvo/zoda/ui/tokens/typeScale";
import { type ReactElement, useState } from "react";
import { StyleSheet, View } from "react-native";
import type { ListedProfile } from "./listedProfile";

/** A profile that the menu can also remove. */
export interface RemovableProfile extends ListedProfile {
  /** Null while nobody has confirmed that the account's recovery key is saved. */
  readonly recoveryConfirmedAt: number | null;
}

export interface AccountMenuProps<Profile extends RemovableProfile> {
  readonly visible: boolean;
  /** Opens the menu on the removal confirmation. */
  readonly startConfirmingSignOut?: boolean;
  /**
   * Compared with `accountId`, not `profileId`.
   */
  readonly activeAccountId: string;
  readonly profiles: readonly Profile[];
  readonly onClose: () => void;
  readonly onChoose: (profile: Profile) => void;
  readonly onManage: () => void;
  readonly onRecover: () => void;
  readonly onConnect: () => void;
  readonly onAdd: () => void;
  readonly onLock: () => void;
  /**
   * Called only after the last question has been agreed to.
   */
  readonly onSignOut: (profile: Profile) => void;
}

export function AccountMenu<Profile extends RemovableProfile>({
  visible,
  startConfirmingSignOut = false,
  activeAccountId,
  profiles,
  ...actions
}: AccountMenuProps<Profile>): ReactElement {
  const { muted } = useZodaTheme();
  // The request to confirm counts only while the menu is visible. If it arrives early, the key
  // goes from `false:true` to `true:true` on opening, and the fresh mount then starts on the first
  // question.
  const startsConfirming = visible && startConfirmingSignOut;
  // Undefined if the active account isn't in the list; the removal action is then left out.
  const activeProfile = profiles.find(({ accountId }) => accountId === activeAccountId);
  return (
    <StandardModal
      visible={visible}
      size="sm"
      title="Zanvo accounts"
      subtitle="Switch accounts on this device."
      onClose={actions.onClose}
    >
      <View>
        {profiles.map((profile) => (
          <MenuProfileRow
            key={profile.profileId}
            profile={profile}
            selected={profile.accountId === activeAccountId}
            onPress={() => actions.onChoose(profile)}
          />
        ))}
        <MenuDivider />
        <AccountMenuAction label="Switch account" icon="user" onPress={actions.onManage} />
        <AccountMenuAction label="Account recovery" icon="key" onPress={actions.onRecover} />
        <AccountMenuAction label="Connect a device" icon="mobile-alt" onPress={actions.onConnect} />
        <MenuDivider />
        <AccountMenuAction label="Add Zanvo account" icon="plus" onPress={actions.onAdd} />
        <AccountMenuAction label="Close this account" icon="lock" onPress={actions.onLock} />
        {activeProfile && (
          <RemoveAccount
            // A change of either input discards a confirmation in progress.
            key={`${visible}:${startConfirmingSignOut}`}
            profile={activeProfile}
            startsConfirming={startsConfirming}
            onRemove={() => actions.onSignOut(activeProfile)}
          />
        )}
        <ControlText size={FONT_SIZES.micro} color={muted} style={styles.footnote}>
          AI provider connections are managed separately in Settings.
        </ControlText>
      </View>
    </StandardModal>
  );
}

export interface AccountMenuActionProps {
  readonly label: string;
  readonly icon: string;
  readonly danger?: boolean;
  readonly onPress: () => void;
}

/**
 * Passes the label, icon and press handler through unchanged and translates only `danger` into the
 * menu item's `destructive`.
 */
export function AccountMenuAction({
  danger = false,
  ...item
}: AccountMenuActionProps): ReactElement {
  return <MenuItem {...item} accessibilityRole="button" destructive={danger} />;
}

/**
 * A row that isn't selected gets the lock icon whatever its protection is; only the subtitle tells
 * PIN accounts apart.
 */
function MenuProfileRow({
  profile,
  selected,
  onPress,
}: {
  readonly profile: ListedProfile;
  readonly selected: boolean;
  readonly onPress: () => void;
}): ReactElement {
  const { accentText, textFaint } = useZodaTheme();
  // Only an unselected profile with a PIN reads "PIN protected". The selected one reads "This
  // device" even if it has a PIN, and so do profiles with a passkey or with automatic opening.
  const access = selected || profile.protection !== "pin" ? "This device" : "PIN protected";
  return (
    <ListRow
      selected={selected}
      minHeight={56}
      leading={<UserAvatar name={profile.accountName} seed={profile.accountId} />}
      title={profile.accountName}
      subtitle={`${describeAccountProfileIdentity(profile).connectionLabel} · ${access}`}
      subtitleLayout="centred"
      trailing={
        selected ? (
          <ControlText size={FONT_SIZES.sm} color={accentText}>
            Current
          </ControlText>
        ) : (
          <ZanvoIcon name="lock" size={16} color={textFaint} />
        )
      }
      accessibilityLabel={`${selected ? "Current " : ""}Zanvo account: ${profile.accountName}`}
      onPress={onPress}
    />
  );
}

interface RemovalQuestion {
  readonly text: string;
  /**
   * Label of the button that abandons the removal, whichever question is showing.
   */
  readonly refuse: string;
  /**
   * Label of the button that leads to the next question or, on the last one, removes the account.
   */
  readonly agree: string;
}

/** Without its recovery key, an account may be gone for good, so that removal is asked about twice. */
function removalQuestions({
  accountName,
  recoveryConfirmedAt,
}: RemovableProfile): readonly RemovalQuestion[] {
  // Compares with null rather than testing for truth, so a time of 0 still counts as confirmed.
  if (recoveryConfirmedAt !== null) {
    return [
      {
        text: `Remove ${accountName} from this device? The account and its other devices are not affected.`,
        refuse: "Cancel",
        agree: "Remove account",
      },
    ];
  }
  // The order matters: `RemoveAccount` asks these by index, 0 and then 1, and only agreeing to the
  // last one removes the account.
  return [
    {
      text: `You never saved the recovery key of ${accountName}. Unless another device has this account open, removing it here deletes it for good, with all its sessions.`,
      refuse: "Keep account",
      agree: "Remove anyway",
    },
    {
      text: `Lose ${accountName} for good? Nobody can bring it back, not even Zanvo.`,
      refuse: "Keep account",
      agree: "Lose account",
    },
  ];
}

/**
 * Walks through the questions. For an unsaved recovery key, `agreed` goes from null to 0 on the
 * first press and to 1 on "Remove anyway", and "Lose account" then calls `onRemove`. Refusing sets
 * it back to null at any point.
 */
function RemoveAccount({
  profile,
  startsConfirming,
  onRemove,
}: {
  readonly profile: RemovableProfile;
  readonly startsConfirming: boolean;
  readonly onRemove: () => void;
}): ReactElement {
  // The number of questions agreed to so far, which is also the index of the one to show; null
  // means that removal hasn't been started. The initial value is read only on mount, so
  // `AccountMenu` has to change the key for a new `startsConfirming` to take effect.
  const [agreed, setAgreed] = useState(startsConfirming ? 0 : null);
  const questions = removalQuestions(profile);
  const question = agreed === null ? undefined : questions[agreed];
  // Also covers a list that gets shorter. If the recovery key is confirmed while question 1 is
  // showing, only question 0 is left, and the component falls back to the plain action.
  if (agreed === null || !question) {
    return (
      <AccountMenuAction
        danger
        label="Remove from this device"
        icon="sign-out-alt"
        onPress={() => setAgreed(0)}
      />
    );
  }
  // With a single question this is true at once (0 of 1); with two, only at index 1. Agreeing to
  // the last one leaves `agreed` as it is, so the question stays until the parent closes the menu
  // or drops the profile.
  const isLast = agreed === questions.length - 1;
  return (
    // New buttons, in the other order: a double press on the first question must not answer the second.
    <View key={agreed} style={styles.confirmation}>
      <ControlText style={styles.question}>{question.text}</ControlText>
      <View style={[styles.buttons, agreed > 0 && styles.swapped]}>
        <Button label={question.refuse} variant="secondary" onPress={() => setAgreed(null)} />
        <Button
          label={question.agree}
          variant="danger"
          onPress={isLast ? onRemove : () => setAgreed(agreed + 1)}
        />
      </View>
    </View>
  );
}

/**
 * `swapped` follows `buttons` in the style array, so its `flexDirection` wins.
 */
const styles = StyleSheet.create({
  confirmation: { gap: SPACING.md, paddingVertical: SPACING.md },
  question: { textAlign: "center" },
  buttons: { flexDirection: "row", justifyContent: "center", gap: SPACING.sm },
  swapped: { flexDirection: "row-reverse" },
  footnote: { marginTop: SPACING.md, paddingHorizontal: SPACING.sm },
});
