/*
 * Lets the user pick an account to open or start adding one. Accounts of the current server are
 * listed from the start, while those of other servers wait behind a toggle and then appear as
 * disabled rows with a badge. The list holds the state for all rows, namely the toggle and the id
 * of the one expanded row, and rows report presses back through callbacks. Opening and adding are
 * left to the parent.
 */
import {
  describeAccountProfileIdentity,
  identityFingerprint,
} from "@zanvo/zoda/pairing/pairingIdentity";
import { LIST_ROW_METRICS } from "@zanvo/zoda/ui/controls/lists/listRow";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Badge, Button, ListRow, UserAvatar } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES } from "@zanvo/zoda/ui/tokens/typeScale";
import { type ReactElement, useState } from "react";
import { StyleSheet, View } from "react-native";
import { accountLastUsedLabel } from "./accountNames";
import type { ListedProfile } from "./listedProfile";

/**
 * Used for the avatar and for the indent of the details in `styles`, which keeps the details
 * aligned with the account name.
 */
const AVATAR_SIZE = 36;
const OTHER_SERVER = "Different server";
/**
 * Looked up by `profile.protection`. A new kind of protection needs an entry here, or its line in
 * the details stays blank.
 */
const PROTECTION_LABELS = { device: "Opens automatically", passkey: "Passkey", pin: "PIN" };

export interface AccountChooserListProps<Profile extends ListedProfile> {
  /** Profiles of the server that this window uses. */
  readonly currentProfiles: readonly Profile[];
  /** Profiles of other servers. They can be inspected but not opened. */
  readonly otherProfiles: readonly Profile[];
  /**
   * Receives the very object that was passed in, with the caller's own profile type, so no lookup
   * by id is needed.
   */
  readonly onChoose: (profile: Profile) => void;
  readonly onAdd: () => void;
}

export function AccountChooserList<Profile extends ListedProfile>({
  currentProfiles,
  otherProfiles,
  onChoose,
  onAdd,
}: AccountChooserListProps<Profile>): ReactElement {
  const { card, muted } = useZodaTheme();
  const [showsOthers, setShowsOthers] = useState(false);
  // A single id for the whole list, so expanding one row collapses the one before. Hiding the
  // other servers' accounts doesn't reset it: a row expanded there is expanded again when they
  // return.
  const [expandedId, setExpandedId] = useState<string | null>(null);
  // Foreign profiles go last, so the toggle doesn't move the rows above them. With no current
  // profiles and two foreign ones, the list reads "No accounts" until the toggle, which shows the
  // count 2, is pressed.
  const profiles = showsOthers ? [...currentProfiles, ...otherProfiles] : currentProfiles;
  return (
    <View style={styles.chooser}>
      {profiles.length === 0 ? (
        <ControlText color={muted} style={styles.empty}>
          No accounts
        </ControlText>
      ) : (
        <View style={[styles.card, { backgroundColor: card }]}>
          {profiles.map((profile) => (
            <ProfileRow
              key={profile.profileId}
              profile={profile}
              isForeign={otherProfiles.some(({ profileId }) => profileId === profile.profileId)}
              expanded={expandedId === profile.profileId}
              onExpand={(expand) => setExpandedId(expand ? profile.profileId : null)}
              onChoose={() => onChoose(profile)}
            />
          ))}
        </View>
      )}
      <View style={styles.links}>
        <Button label="+ Add new account" variant="link" onPress={onAdd} style={styles.link} />
        {otherProfiles.length > 0 && (
          <Button
            label={`${showsOthers ? "Hide" : "Show"} accounts bound to a different server (${otherProfiles.length})`}
            variant="link"
            size="sm"
            accessibilityState={{ expanded: showsOthers }}
            onPress={() => setShowsOthers(!showsOthers)}
            style={styles.link}
          />
        )}
      </View>
    </View>
  );
}

interface ProfileRowProps {
  readonly profile: ListedProfile;
  /**
   * Decided by whether the profile's id occurs in `otherProfiles`, so an id must not be in both
   * lists: its row would be disabled even as a current profile.
   */
  readonly isForeign: boolean;
  readonly expanded: boolean;
  /**
   * Gets the wanted state rather than a plain toggle: true makes this row the expanded one, false
   * leaves none expanded.
   */
  readonly onExpand: (expand: boolean) => void;
  readonly onChoose: () => void;
}

/**
 * Draws the row and, below it, the optional details. For a foreign profile the row itself is
 * disabled, and a badge replaces the chevron, but the "Details" button is a separate action that
 * still works.
 */
function ProfileRow({
  profile,
  isForeign,
  expanded,
  onExpand,
  onChoose,
}: ProfileRowProps): ReactElement {
  const { text, muted } = useZodaTheme();
  const { profileId, accountId, accountName } = profile;
  // Shown in the details and read out in the accessibility label, which helps to tell apart
  // accounts that have the same name.
  const fingerprint = identityFingerprint(accountId);
  // Measured against the clock at render time, so the label ages only when the row renders again.
  const lastUsed = accountLastUsedLabel(profile.updatedAt);
  const { connectionLabel, identityLabel } = describeAccountProfileIdentity(profile);
  // Common text props, spread into the three detail lines.
  const detail = { size: FONT_SIZES.sm, color: muted };
  return (
    <View>
      <ListRow
        testID={`account-chooser-row-${profileId}`}
        minHeight={56}
        leading={<UserAvatar name={accountName} seed={accountId} size={AVATAR_SIZE} />}
        title={
          <ControlText size={FONT_SIZES.base} color={text} numberOfLines={1} style={styles.name}>
            {accountName}
          </ControlText>
        }
        subtitle={lastUsed}
        subtitleLayout="centred"
        trailing={isForeign ? <Badge label={OTHER_SERVER} tone="neutral" /> : undefined}
        trailingIcon={isForeign ? undefined : "chevron-right"}
        disabled={isForeign}
        accessibilityLabel={`${isForeign ? "Different server account" : "Open account"} ${accountName}. #${fingerprint}. ${lastUsed}.`}
        onPress={onChoose}
        action={
          <Button
            label="Details"
            variant="ghost"
            size="sm"
            accessibilityLabel={`Details of ${accountName}`}
            accessibilityState={{ expanded }}
            testID={`account-chooser-details-toggle-${profileId}`}
            onPress={() => onExpand(!expanded)}
          />
        }
      />
      {expanded && (
        <View testID={`account-chooser-details-${profileId}`} style={styles.details}>
          <ControlText {...detail}>{connectionLabel}</ControlText>
          <ControlText {...detail}>{`#${fingerprint} · ${identityLabel}`}</ControlText>
          <ControlText {...detail}>
            {isForeign ? OTHER_SERVER : PROTECTION_LABELS[profile.protection]}
          </ControlText>
        </View>
      )}
    </View>
  );
}

/**
 * The left padding of `details` adds up the row's padding, the avatar and the gap, so the text
 * starts under the name. It has to follow any change in the row's layout.
 */
const styles = StyleSheet.create({
  chooser: { alignSelf: "stretch", gap: SPACING.xl },
  empty: { textAlign: "center" },
  card: { borderRadius: RADIUS.card, padding: SPACING.s },
  name: { fontWeight: "600" },
  details: {
    gap: SPACING.xxs,
    paddingLeft: LIST_ROW_METRICS.paddingX + AVATAR_SIZE + LIST_ROW_METRICS.gap,
    paddingRight: SPACING.sm,
    paddingBottom: SPACING.m,
  },
  links: { gap: SPACING.xs },
  link: { alignSelf: "center" },
});
