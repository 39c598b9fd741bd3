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

export interface AccountMenuProps<Profile extends ListedProfile> {
  readonly visible: boolean;
  /** Opens the menu on the removal confirmation. */
  readonly startConfirmingSignOut?: boolean;
  readonly activeAccountId: string;
  readonly profiles: readonly Profile[];
  readonly onClose: () => void;
  readonly onChoose: (profile: Profile) => void;
  readonly onManage: () => void;
  readonly onRecover: () => void;
  readonly onConnect: () => void;
  readonly onAdd: () => void;
  readonly onLock: () => void;
  readonly onSignOut: (profile: Profile) => void;
}

export function AccountMenu<Profile extends ListedProfile>({
  visible,
  startConfirmingSignOut = false,
  activeAccountId,
  profiles,
  ...actions
}: AccountMenuProps<Profile>): ReactElement {
  const { textFaint } = useZodaTheme();
  const startsConfirming = visible && startConfirmingSignOut;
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
            accountName={activeProfile.accountName}
            startsConfirming={startsConfirming}
            onRemove={() => actions.onSignOut(activeProfile)}
          />
        )}
        <ControlText size={FONT_SIZES.micro} color={textFaint} style={styles.footnote}>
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

export function AccountMenuAction({
  danger = false,
  ...item
}: AccountMenuActionProps): ReactElement {
  return <MenuItem {...item} accessibilityRole="button" destructive={danger} />;
}

function MenuProfileRow({
  profile,
  selected,
  onPress,
}: {
  readonly profile: ListedProfile;
  readonly selected: boolean;
  readonly onPress: () => void;
}): ReactElement {
  const { info, textFaint } = useZodaTheme();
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
          <ControlText size={FONT_SIZES.sm} color={info}>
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

function RemoveAccount({
  accountName,
  startsConfirming,
  onRemove,
}: {
  readonly accountName: string;
  readonly startsConfirming: boolean;
  readonly onRemove: () => void;
}): ReactElement {
  const [isConfirming, setIsConfirming] = useState(startsConfirming);
  if (!isConfirming) {
    return (
      <AccountMenuAction
        danger
        label="Remove from this device"
        icon="sign-out-alt"
        onPress={() => setIsConfirming(true)}
      />
    );
  }
  return (
    <View style={styles.confirmation}>
      <ControlText style={styles.question}>
        {`Remove ${accountName} from this device? The account and its other devices are not affected.`}
      </ControlText>
      <View style={styles.buttons}>
        <Button label="Cancel" variant="secondary" onPress={() => setIsConfirming(false)} />
        <Button label="Remove account" variant="danger" onPress={onRemove} />
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  confirmation: { gap: SPACING.md, paddingVertical: SPACING.md },
  question: { textAlign: "center" },
  buttons: { flexDirection: "row", justifyContent: "center", gap: SPACING.sm },
  footnote: { marginTop: SPACING.md, paddingHorizontal: SPACING.sm },
});
