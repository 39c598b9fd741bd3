/** The header, the filter chips and the status line of the notification center. */
import { quietly } from "@zanvo/zoda/lib/quietly";
import { formatSidebarNotificationBadgeCount } from "@zanvo/zoda/sessionMarks/ages";
import { FOCUS_RING_REACH } from "@zanvo/zoda/ui/controls/text/controlText";
import { Button, IconButton } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement } from "react";
import { ScrollView, StyleSheet, Text, View } from "react-native";
import {
  type ActionableNotificationCenterSnapshot,
  listActionableApplicationFilters,
  markAllActionableNotificationsRead,
  refreshActionableNotifications,
  setActionableNotificationFilter,
} from "../actionable/actionableCenter";
import { localSourceOf } from "../actionable/center/drawerItems";
import type { InAppNotification } from "../delivery/inAppNotifications";
import { sourceStatusText } from "./centerSelection";

/**
 * Shared by the header's button and the chip, so both carry the same wording and action.
 */
const MARK_ALL_READ = {
  label: "Mark all read",
  accessibilityLabel: "Mark all notifications read",
  onPress: () => quietly(markAllActionableNotificationsRead),
};

/**
 * With nothing unread, both the badge and the button that marks all as read disappear. The actions
 * keep to the far end through an automatic left margin, and the row may wrap when space is short.
 */
export function CenterHeader({
  unreadCount,
  onClose,
}: {
  /**
   * Compared with 0 in the markup instead of serving as the condition itself: React would render a
   * bare 0, and React Native does not accept a number outside a Text.
   */
  readonly unreadCount: number;
  /**
   * Without it there is no close button.
   */
  readonly onClose?: () => void;
}): ReactElement {
  const { text, fill } = useZodaTheme();
  return (
    <View style={styles.header}>
      <Text
        role="heading"
        aria-level={2}
        style={[Typography.text(16, "semiBold"), { color: text }]}
      >
        Notifications
      </Text>
      {unreadCount > 0 && (
        <View style={[styles.count, { backgroundColor: fill }]}>
          <Text style={[Typography.text(11, "semiBold"), { color: text }]}>
            {formatSidebarNotificationBadgeCount(unreadCount)}
          </Text>
        </View>
      )}
      <View style={styles.headerActions}>
        {unreadCount > 0 && <Button {...MARK_ALL_READ} variant="link" size="sm" />}
        {onClose && (
          <IconButton
            icon="close"
            size="sm"
            accessibilityLabel="Close notifications"
            onPress={onClose}
          />
        )}
      </View>
    </View>
  );
}

/**
 * The variant and size come after the spread props, so a caller cannot change them. A chip that
 * only triggers an action leaves `selected` out.
 */
export function FilterChip(props: {
  readonly label: string;
  readonly accessibilityLabel: string;
  readonly selected?: boolean;
  readonly onPress: () => void;
}): ReactElement {
  return <Button {...props} variant="ghost" size="xs" />;
}

interface ApplicationChipsProps {
  readonly center: ActionableNotificationCenterSnapshot;
  readonly history: readonly InAppNotification[];
  readonly currentApplicationId: string;
  /**
   * True lets the chips flow onto further lines; false keeps them on one line that scrolls
   * sideways.
   */
  readonly wrap: boolean;
  /**
   * The chip appears whenever this is set, without a look at the unread count, so the caller
   * decides when it makes sense.
   */
  readonly offerMarkAllRead: boolean;
}

/**
 * Keeps no state of its own: a press sets the filter in the notification center, and the selected
 * chip follows from the `center` snapshot passed in.
 */
export function ApplicationChips({
  center,
  history,
  currentApplicationId,
  wrap,
  offerMarkAllRead,
}: ApplicationChipsProps): ReactElement {
  const { filter } = center;
  // Joins the applications found in the center's items with those found in the local history.
  // Entries without a source add nothing, because flatMap flattens the empty array away.
  const uniqueAppIds = new Set([
    ...listActionableApplicationFilters(center.allItems),
    ...history.flatMap((entry) => localSourceOf(entry) ?? []),
  ]);
  // The current application has a fixed chip right after "All apps" and would otherwise be listed
  // a second time.
  uniqueAppIds.delete(currentApplicationId);

  // `label` is the short visible text and `name` goes into the accessibility label. For the other
  // applications the label is the id without its prefix, so "app.zanvo-mail" shows as "mail",
  // while the full id remains the filter value and the spoken name.
  const applicationChip = (applicationId: string, label: string, name: string) => (
    <FilterChip
      key={applicationId}
      label={label}
      accessibilityLabel={`Show notifications from ${name}`}
      selected={filter.kind === "app" && filter.applicationId === applicationId}
      onPress={() => setActionableNotificationFilter({ kind: "app", applicationId })}
    />
  );
  // The other applications are sorted by full id, so their chips do not change places when
  // notifications arrive in a different order.
  const chips = (
    <View style={[styles.chips, wrap && styles.wrapping]}>
      <FilterChip
        label="All apps"
        accessibilityLabel="Show notifications from all applications"
        selected={filter.kind === "all"}
        onPress={() => setActionableNotificationFilter({ kind: "all" })}
      />
      {applicationChip(currentApplicationId, "This app", "this application")}
      {[...uniqueAppIds]
        .sort()
        .map((id) => applicationChip(id, id.replace(/^(?:app\.)?(?:zanvo-)?/, ""), id))}
      {offerMarkAllRead && <FilterChip {...MARK_ALL_READ} />}
    </View>
  );
  // A scroll view clips its content, which would cut off a focus ring drawn outside a chip. The
  // content is therefore padded by the ring's reach, and a negative margin of the same size keeps
  // the row where it would be without the padding.
  return wrap ? (
    chips
  ) : (
    <ScrollView
      horizontal
      showsHorizontalScrollIndicator={false}
      style={styles.chipScroller}
      contentContainerStyle={styles.chipScrollerContent}
    >
      {chips}
    </ScrollView>
  );
}

/**
 * Renders nothing when there is no status text, so a problem without a text shows no Refresh
 * button either.
 */
export function SourceStatus({
  center,
  hasItems,
}: {
  readonly center: ActionableNotificationCenterSnapshot;
  readonly hasItems: boolean;
}): ReactElement | null {
  const { muted } = useZodaTheme();
  const text = sourceStatusText(center, hasItems);
  if (!text) return null;
  // A source that is merely unavailable while the device is online gets a plain text, with no
  // alert role and no Refresh button. Being offline counts as a problem in any load status, and so
  // does any other status that produced a text. The button stays visible but disabled while a
  // refresh is running.
  const isProblem = center.offline || center.loadStatus !== "unavailable";
  return (
    <View style={styles.status}>
      <Text
        role={isProblem ? "alert" : undefined}
        style={[styles.statusText, Typography.text(12), { color: muted }]}
      >
        {text}
      </Text>
      {isProblem && (
        <Button
          label="Refresh"
          variant="link"
          size="sm"
          disabled={center.refreshing}
          onPress={() => quietly(refreshActionableNotifications)}
        />
      )}
    </View>
  );
}

/**
 * The scroller turns off growing and shrinking because a React Native ScrollView otherwise
 * stretches to fill its parent, which would leave empty space below the single line of chips.
 */
const styles = StyleSheet.create({
  header: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: SPACING.sm },
  count: { paddingHorizontal: SPACING.s, paddingVertical: SPACING.xxs, borderRadius: RADIUS.pill },
  headerActions: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.sm,
    marginLeft: "auto",
  },
  chips: { flexDirection: "row", gap: SPACING.xs },
  wrapping: { flexWrap: "wrap" },
  chipScroller: { flexGrow: 0, flexShrink: 0, margin: -FOCUS_RING_REACH },
  chipScrollerContent: { padding: FOCUS_RING_REACH },
  status: { alignItems: "flex-start", gap: SPACING.xs },
  // As far in as the notifications below it, and as the label of the button.
  statusText: { paddingHorizontal: SPACING.md },
});
