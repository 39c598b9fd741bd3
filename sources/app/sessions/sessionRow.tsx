/*
 * Draws one session of the list, with all its text derived from the session and the time that the
 * list passes in. A session that waits for the user shows a badge where others show their age.
 */
import {
  formatSessionPreviewAge,
  sessionPreviewText,
} from "@zanvo/zoda/projection/turns/sessionRowText";
import type { Session } from "@zanvo/zoda/records/session";
import { deriveSessionActivityStatus } from "@zanvo/zoda/sessionMarks/sessionActivity";
import { Badge, ListRow } from "@zanvo/zoda/ui/controls/uiKit";
import { memo } from "react";
import { Text } from "react-native";
import { openSession } from "../navigation";
import { tabIndexOfRow } from "./arrowKeys";
import { sessionName } from "./sessionName";

export interface SessionRowProps {
  readonly session: Session;
  readonly isFirst: boolean;
  readonly isOpen: boolean;
  /**
   * Comes from one clock in SessionRows. The row is memoized and would keep an old age if this did
   * not change; between two ticks, rows with unchanged props are not rendered again.
   */
  readonly now: number;
}

export const SessionRow = memo(function SessionRow({
  session,
  isFirst,
  isOpen,
  now,
}: SessionRowProps) {
  const age = formatSessionPreviewAge(session, now);
  const isWaiting = deriveSessionActivityStatus(session) === "awaiting";
  return (
    <ListRow
      leading={{ session }}
      // A string title would become the row's label and hide its status and preview from screen readers.
      title={<Text>{sessionName(session)}</Text>}
      subtitle={sessionPreviewText(session)}
      subtitleLayout="stacked"
      subtitleNumberOfLines={1}
      trailing={isWaiting ? <Badge label="Needs you" tone="warn" /> : age}
      current={isOpen}
      tabIndex={tabIndexOfRow(isFirst, isOpen)}
      onPress={() => openSession(session.id)}
    />
  );
});
