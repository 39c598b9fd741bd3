/** The first pane: the account's machines and workspaces, and the sessions below them. */
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { onHardwareBack } from "@zanvo/zoda/platform/hardwareBack";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { rememberSessionBaselines } from "@zanvo/zoda/sessionMarks/readMarkers";
import { IconButton, ListRow } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, type RefObject, useEffect, useRef } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { ActivityButton } from "../activity/activityButton";
import { useIsConnectionLost } from "../connectionNotice";
import { PaneHeader, PaneSection } from "../paneHeader";
import { useListedSessions } from "./listedSessions";
import { Places } from "./places";
import { ListFailure, ListFoot } from "./sessionListStates";
import { SessionRows } from "./sessionRows";

/** A lower window, such as that of a phone on its side, cannot show both lists at once. */
const LEAST_HEIGHT_OF_TWO_LISTS = 480;

/**
 * Keeps the sessions and the archive as two lists in one place. SessionRows reads its start offset
 * only when it mounts, so the key made from showsArchive mounts it anew at each switch, and each
 * list then begins at its own offset. The failure notice is held back only while the connection is
 * lost and there are rows to show; an empty list shows it in either case.
 */
export function SessionList({
  openSessionId,
  scrollOffset,
}: {
  /**
   * Null while no session is open, and then no row is marked as the current one.
   */
  readonly openSessionId: string | null;
  /** Outlives the list, which a narrow window takes away while a session is open. */
  readonly scrollOffset: RefObject<number>;
}): ReactElement {
  const account = useZanvoZodaHost().ui?.accountSession;
  const { sessions, isIncomplete, hasArchive, showsArchive, setShowsArchive } =
    useListedSessions(openSessionId);
  useEffect(() => rememberSessionBaselines(sessions), [sessions]);
  // Keeps the archive's scroll position apart from that of the sessions, so a look into the
  // archive does not move the other list. It lasts only as long as this component, unlike
  // scrollOffset, which the parent owns.
  const archiveOffset = useRef(0);
  // The back button is taken over only while the archive is shown, where it leads back to the
  // sessions. React calls what onHardwareBack returns when showsArchive changes or the list goes
  // away, so the handler does not outlive the archive.
  useEffect(() => {
    if (!showsArchive) return;
    return onHardwareBack(() => {
      setShowsArchive(false);
      return true;
    });
  }, [showsArchive, setShowsArchive]);
  const isConnectionLost = useIsConnectionLost();
  // At a height of 480, the places scroll in their own area above the sessions. At 479, places and
  // title move into the header of the rows and scroll away with them, and the archive then shows
  // no places at all.
  const hasTwoLists = useWindowSize().height >= LEAST_HEIGHT_OF_TWO_LISTS;
  const sessionsTitle = <PaneSection title={showsArchive ? "Archived sessions" : "Sessions"} />;
  return (
    <>
      <PaneHeader title="Zanvo Zoda" subtitle={account?.accountName}>
        <ActivityButton />
        {account?.openMenu && (
          <IconButton
            icon="user"
            accessibilityLabel="Account menu"
            hasPopup="dialog"
            onPress={account.openMenu}
          />
        )}
      </PaneHeader>
      {hasTwoLists && (
        <>
          {/* "New" stays in reach while the sessions scroll. */}
          <ScrollView style={styles.places} contentContainerStyle={styles.inList}>
            <Places />
          </ScrollView>
          <View style={styles.inList}>{sessionsTitle}</View>
        </>
      )}
      <SessionRows
        key={String(showsArchive)}
        sessions={sessions}
        openSessionId={openSessionId}
        scrollOffset={showsArchive ? archiveOffset : scrollOffset}
        ListHeaderComponent={
          <>
            {!hasTwoLists && !showsArchive && <Places />}
            {!hasTwoLists && sessionsTitle}
            {(sessions.length === 0 || !isConnectionLost) && <ListFailure />}
          </>
        }
        ListFooterComponent={
          <ListFoot
            isEmpty={sessions.length === 0}
            isIncomplete={isIncomplete}
            hasArchive={hasArchive}
          />
        }
      />
      {hasArchive && (
        <View style={styles.archive}>
          <ListRow
            quiet
            icon={showsArchive ? "arrow-left" : "archive"}
            title={showsArchive ? "Back to sessions" : "Archived sessions"}
            onPress={() => setShowsArchive(!showsArchive)}
          />
        </View>
      )}
    </>
  );
}

/**
 * Without growing or shrinking, the places are as high as their content, until 45% of the pane's
 * height makes them scroll. The rest stays with the sessions.
 */
const styles = StyleSheet.create({
  inList: { paddingHorizontal: SPACING.sm },
  archive: { paddingHorizontal: SPACING.sm, paddingBottom: SPACING.xs },
  places: { flexGrow: 0, flexShrink: 0, maxHeight: "45%" },
});
