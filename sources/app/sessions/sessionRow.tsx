import { formatCompactAge, sessionPreviewText } from "@zanvo/zoda/projection/turns/sessionRowText";
import type { Session } from "@zanvo/zoda/records/session";
import { sessionTitle } from "@zanvo/zoda/sessionMarks/sessionIdentity";
import { ListRow } from "@zanvo/zoda/ui/controls/uiKit";
import { memo } from "react";
import { openSession } from "../navigation";

export interface SessionRowProps {
  readonly session: Session;
  readonly isOpen: boolean;
  readonly now: number;
}

export const SessionRow = memo(function SessionRow({ session, isOpen, now }: SessionRowProps) {
  return (
    <ListRow
      leading={{ session }}
      title={sessionTitle(session)}
      subtitle={sessionPreviewText(session)}
      subtitleLayout="stacked"
      subtitleNumberOfLines={1}
      trailing={formatCompactAge(session.lastMessageAt ?? session.updatedAt, now)}
      current={isOpen}
      onPress={() => openSession(session.id)}
    />
  );
});
