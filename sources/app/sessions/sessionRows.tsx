import { useMinuteClock } from "@zanvo/zoda/lib/minuteClock";
import type { Session } from "@zanvo/zoda/records/session";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import {
  type ReactElement,
  type RefObject,
  useCallback,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { FlatList, type FlatListProps, StyleSheet } from "react-native";
import { arrowKeys } from "./arrowKeys";
import { SessionRow } from "./sessionRow";

/** Every row is higher. */
const LEAST_ROW_HEIGHT = 40;

export interface SessionRowsProps
  extends Pick<FlatListProps<Session>, "ListHeaderComponent" | "ListFooterComponent"> {
  readonly sessions: readonly Session[];
  readonly openSessionId: string | null;
  readonly scrollOffset: RefObject<number>;
}

/** Begins where its rows were left. Mount it anew for other sessions. */
export function SessionRows({
  sessions,
  openSessionId,
  scrollOffset,
  ...around
}: SessionRowsProps): ReactElement {
  const list = useRef<FlatList<Session>>(null);
  const [startOffset] = useState(() => scrollOffset.current);
  useLayoutEffect(
    () => list.current?.scrollToOffset({ offset: startOffset, animated: false }),
    [startOffset],
  );
  const now = useMinuteClock();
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
  return (
    <FlatList
      {...arrowKeys}
      {...around}
      ref={list}
      data={sessions}
      keyExtractor={idOf}
      renderItem={renderItem}
      initialNumToRender={16 + Math.ceil(startOffset / LEAST_ROW_HEIGHT)}
      onScroll={({ nativeEvent }) => {
        scrollOffset.current = nativeEvent.contentOffset.y;
      }}
      style={stayingInPlace}
      contentContainerStyle={styles.list}
    />
  );
}

function idOf({ id }: Session): string {
  return id;
}

/** A session that gets a message moves to the top, and a browser would scroll there with its row. */
const stayingInPlace: object = { overflowAnchor: "none" };

const styles = StyleSheet.create({
  // The list clips what leaves it, and a focused row has a ring around it.
  list: { paddingHorizontal: SPACING.sm, paddingTop: SPACING.xs, paddingBottom: SPACING.sm },
});
