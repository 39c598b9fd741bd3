/** The configurable list of the server's notifications and the client's own history. */
import { quietly } from "@zanvo/zoda/lib/quietly";
import { useExpired } from "@zanvo/zoda/lib/useExpired";
import { FOCUS_RING_REACH } from "@zanvo/zoda/ui/controls/text/controlText";
import { EmptyState, LoadingState } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { Fragment, type ReactElement, type ReactNode, useEffect } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import {
  type ActionableNotification,
  refreshActionableNotifications,
} from "../actionable/actionableCenter";
import { isTerminal } from "../actionable/items/itemTypes";
import type { InAppNotification } from "../delivery/inAppNotifications";
import { ApplicationChips, CenterHeader, SourceStatus } from "./centerParts";
import {
  isSourceAvailable,
  type NotificationAttention,
  type NotificationSelection,
  selectNotifications,
} from "./centerSelection";
import { ActionableNotificationRow, type ActionableNotificationRowProps } from "./notificationRow";
import { useNotificationCenters } from "./useNotificationCenters";

/**
 * Extends the selection so that the component can pass its props on to selectNotifications as they
 * are.
 */
export interface ActionableNotificationCenterProps
  extends NotificationSelection,
    Pick<
      ActionableNotificationRowProps,
      "compact" | "singleLine" | "onOpenLink" | "hasScreen" | "confirmRemoval"
    > {
  /** The application that the "This app" chip selects. */
  readonly currentApplicationId?: string;
  /** "content" lists the rows at their natural height and ignores `height`. */
  readonly layout?: "scroll" | "content";
  /**
   * The visible height of the content. The room for focus rings is added to it outside.
   */
  readonly height?: number;
  /**
   * Without the header, the chips offer to mark everything as read, provided they are shown and
   * something is unread.
   */
  readonly showHeader?: boolean;
  readonly showFilters?: boolean;
  /**
   * Hides only the text about the sources. Rows of an unavailable source still cannot be answered.
   */
  readonly hideCoverage?: boolean;
  /**
   * Replaces the default text, and like it appears only once an empty listing has settled.
   */
  readonly emptyState?: ReactNode;
  /** Placed between the header and the filter chips. */
  readonly controls?: ReactNode;
  /** Shows the close button; also called after a row opened its target. */
  readonly onClose?: () => void;
}

const NOTHING = { title: "No notifications", detail: "Updates about your work will show up here." };
/**
 * A kind of attention without an entry here, such as "important", falls back to NOTHING.
 */
const EMPTY_TEXTS: Partial<Record<NotificationAttention, typeof NOTHING>> = {
  "needs-you": {
    title: "No requests need your response",
    detail: "When something needs an answer from you, it shows up here.",
  },
  updates: { title: "No updates", detail: "Finished work and changes will show up here." },
};

export function ActionableNotificationCenter(
  props: ActionableNotificationCenterProps,
): ReactElement {
  const {
    compact = true,
    height = 300,
    showHeader = false,
    showFilters = true,
    attention = "all",
    singleLine,
    onClose,
  } = props;
  const palette = useZodaTheme();
  // unreadCount comes from the hook and not from the rows below, so an attention or a limit in the
  // props does not lower it.
  const { inApp, center, unreadCount } = useNotificationCenters();
  const items = selectNotifications(inApp.history, center, props);
  const isEmpty = items.length === 0;
  // Keeps the empty text from appearing while a listing is still under way or its result is
  // unknown.
  const isSettled = center.loadStatus === "ready" && !center.offline && !center.refreshing;
  const scrolls = props.layout !== "content";
  useRefreshAtExpiry(items);

  // A row's pending answer and error must not survive into another account or session.
  const owner = `${inApp.scope.accountId}:${inApp.scope.runtimeEpoch}:${center.generation}`;
  // A new key makes React drop the old row with its state and mount a fresh one. Separators stand
  // between rows, so three rows get two; one-line rows in the "content" layout get none.
  const rows = items.map((item, index) => (
    <Fragment key={`${owner}:${item.id}`}>
      {index > 0 && (scrolls || !singleLine) && (
        <View style={[styles.separator, { backgroundColor: palette.border }]} />
      )}
      <ActionableNotificationRow
        item={item}
        compact={compact}
        singleLine={singleLine}
        sourceAvailable={isSourceAvailable(item, center)}
        localExtensionId={extensionIdOf(item, inApp.history)}
        onOpen={onClose}
        onOpenLink={props.onOpenLink}
        hasScreen={props.hasScreen}
        confirmRemoval={props.confirmRemoval}
      />
    </Fragment>
  ));

  // The outer box is larger than `height` by the ring's reach on both sides, and the padding takes
  // that up again. With a reach of 3 and a height of 300, the box has 306 and the content keeps
  // 300. Without this, clipping would cut off the focus rings at the edge.
  return (
    <View
      role="group"
      aria-label="Notification center"
      style={[
        styles.center,
        scrolls && [styles.clipped, styles.ringRoom, { height: height + 2 * FOCUS_RING_REACH }],
      ]}
    >
      {showHeader && <CenterHeader unreadCount={unreadCount} onClose={onClose} />}
      {props.controls}
      {showFilters && (
        <ApplicationChips
          center={center}
          history={inApp.history}
          currentApplicationId={props.currentApplicationId ?? center.currentApplicationId}
          wrap={compact}
          offerMarkAllRead={!showHeader && unreadCount > 0}
        />
      )}
      {isEmpty && center.loadStatus === "loading" && <LoadingState label="Loading notifications" />}
      {!props.hideCoverage && <SourceStatus center={center} hasItems={!isEmpty} />}
      {isEmpty &&
        isSettled &&
        (props.emptyState ?? <EmptyState icon="bell" {...(EMPTY_TEXTS[attention] ?? NOTHING)} />)}
      {!isEmpty && !scrolls && <View>{rows}</View>}
      {!isEmpty && scrolls && (
        <ScrollView nestedScrollEnabled>
          <View style={[styles.card, styles.clipped, { backgroundColor: palette.card }]}>
            {rows}
          </View>
        </ScrollView>
      )}
    </View>
  );
}

/** The buttons of the next request must go when it expires. */
function useRefreshAtExpiry(items: readonly ActionableNotification[]): void {
  // Items that are over are left out, as an expiry in their past would be the minimum for good and
  // hide the next real one. Items without expiresAt add nothing.
  const expiries = items
    .filter((item) => !isTerminal(item))
    .flatMap(({ expiresAt }) => expiresAt ?? []);
  // Math.min() without arguments gives Infinity, so an empty list is turned into undefined
  // instead.
  const next = expiries.length > 0 ? Math.min(...expiries) : undefined;
  // Holds the time that passed, not just true. If 1000 has expired and the next expiry, 2000, has
  // too, the value still changes and the effect runs again. If the refresh returns the same
  // expiry, it does not change, so no loop of refreshes starts.
  const passed = useExpired(next) ? next : undefined;
  useEffect(() => {
    if (passed !== undefined) quietly(refreshActionableNotifications);
  }, [passed]);
}

/**
 * Looks only at local entries, so a server item gets no extension even if its id also occurs in
 * the history. The result is also undefined when the entry has left the history or has another
 * kind of origin.
 */
function extensionIdOf(
  item: ActionableNotification,
  history: readonly InAppNotification[],
): string | undefined {
  const origin = item.localOnly ? history.find(({ id }) => id === item.id)?.origin : undefined;
  return origin?.kind === "extension" ? origin.extensionId : undefined;
}

const styles = StyleSheet.create({
  center: { gap: SPACING.sm },
  clipped: { overflow: "hidden" },
  // Moves the clipping edge outwards without moving the content.
  ringRoom: { margin: -FOCUS_RING_REACH, padding: FOCUS_RING_REACH },
  card: { borderRadius: RADIUS.card },
  separator: { height: 1 },
});
