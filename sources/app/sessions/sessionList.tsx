/** The first pane: the account's machines and workspaces, and the sessions below them. */
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useAllSessions, useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import { useMinuteClock } from "@zanvo/zoda/lib/minuteClock";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import type { Session } from "@zanvo/zoda/records/session";
import { rememberSessionBaselines } from "@zanvo/zoda/sessionMarks/readMarkers";
import { IconButton } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import {
  type ReactElement,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { FlatList, ScrollView, StyleSheet, View } from "react-native";
import { ActivityButton } from "../activity/activityButton";
import { useIsConnectionLost } from "../connectionNotice";
import { PaneHeader, PaneSection } from "../paneHeader";
import { arrowKeys } from "./arrowKeys";
import { Places } from "./places";
import { ListFailure, ListFoot } from "./sessionListStates";
import { SessionRow } from "./sessionRow";
import { useSteadyOrder } from "./useSteadyOrder";

const NO_IDS: readonly string[] = [];
/** A lower window, such as that of a phone on its side, cannot show both lists at once. */
const LEAST_HEIGHT_OF_TWO_LISTS = 480;
/** Every row is higher. */
const LEAST_ROW_HEIGHT = 40;

export function SessionList({
  openSessionId,
  scrollOffset,
}: {
  readonly openSessionId: string | null;
  /** Outlives the list, which a narrow window takes away while a session is open. */
  readonly scrollOffset: RefObject<number>;
}): ReactElement {
  const account = useZanvoZodaHost().ui?.accountSession;
  const allSessions = useSteadyOrder(useAllSessions());
  const undecrypted = useUndecryptedSessions(openSessionId);
  const sessions = useMemo(
    () => allSessions.filter(({ id, archived }) => !archived && !undecrypted.has(id)),
    [allSessions, undecrypted],
  );
  useEffect(() => rememberSessionBaselines(sessions), [sessions]);
  const list = useRef<FlatList<Session>>(null);
  const [startOffset] = useState(() => scrollOffset.current);
  useLayoutEffect(
    () => list.current?.scrollToOffset({ offset: startOffset, animated: false }),
    [startOffset],
  );
  const now = useMinuteClock();
  const isConnectionLost = useIsConnectionLost();
  const renderItem = useCallback(
    ({ item, index }: { readonly item: Session; readonly index: number }) => (
      <SessionRow
        session={item}
        isFirst={index === 0}
        isOpen={item.id === openSessionId}
        now={now}
      />
    ),
    [openSessionId, now],
  );
  const hasTwoLists = useWindowSize().height >= LEAST_HEIGHT_OF_TWO_LISTS;
  const sessionsTitle = <PaneSection title="Sessions" />;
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
      <FlatList
        {...arrowKeys}
        ref={list}
        data={sessions}
        keyExtractor={idOf}
        renderItem={renderItem}
        initialNumToRender={16 + Math.ceil(startOffset / LEAST_ROW_HEIGHT)}
        onScroll={({ nativeEvent }) => {
          scrollOffset.current = nativeEvent.contentOffset.y;
        }}
        ListHeaderComponent={
          <>
            {!hasTwoLists && <Places />}
            {!hasTwoLists && sessionsTitle}
            {(sessions.length === 0 || !isConnectionLost) && <ListFailure />}
          </>
        }
        ListFooterComponent={
          <ListFoot isEmpty={sessions.length === 0} isIncomplete={undecrypted.size > 0} />
        }
        contentContainerStyle={styles.list}
      />
    </>
  );
}

function idOf({ id }: Session): string {
  return id;
}

/**
 * The sessions that wait for their keys. They have no titles yet, and each would show as its id. The
 * list brings the keys, but the open session gets its own before.
 */
function useUndecryptedSessions(openSessionId: string | null): ReadonlySet<string> {
  const ids = useZanvoZodaStorage(({ resourceStates, sessions, sessionMessages }) => {
    const all = [...sessions.values()];
    const hasKeys = all.some(({ id, agentState }) => agentState && id !== openSessionId);
    if (hasKeys && resourceStates.sessions.status === "ready") return NO_IDS;
    return all
      .filter(({ agentState, metadata }) => !agentState && !metadata)
      .map(({ id }) => id)
      .filter((id) => sessionMessages.get(id)?.loadState.status !== "unreadable");
  });
  return useMemo(() => new Set(ids), [ids]);
}

const styles = StyleSheet.create({
  inList: { paddingHorizontal: SPACING.sm },
  places: { flexGrow: 0, flexShrink: 0, maxHeight: "45%" },
  // The list clips what leaves it, and a focused row has a ring around it.
  list: { paddingHorizontal: SPACING.sm, paddingTop: SPACING.xs, paddingBottom: SPACING.sm },
});
