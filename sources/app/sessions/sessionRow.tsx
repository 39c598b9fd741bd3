import { formatCompactAge, sessionPreviewText } from "@zanvo/zoda/projection/turns/sessionRowText";
import type { Session } from "@zanvo/zoda/records/session";
import { deriveSessionActivityStatus } from "@zanvo/zoda/sessionMarks/sessionActivity";
import { Badge, ListRow } from "@zanvo/zoda/ui/controls/uiKit";
import { memo } from "react";
import { openSession } from "../navigation";
import { sessionName } from "./sessionName";

export interface SessionRowProps {
  readonly session: Session;
  readonly isOpen: boolean;
  readonly now: number;
}

export const SessionRow = memo(function SessionRow({ session, isOpen, now }: SessionRowProps) {
  const title = sessionName(session);
  const preview = sessionPreviewText(session);
  const age = formatCompactAge(session.lastMessageAt ?? session.updatedAt, now);
  const isWaiting = deriveSessionActivityStatus(session) === "awaiting";
  return (
    <ListRow
      leading={{ session }}
      title={title}
      accessibilityLabel={[title, preview, isWaiting ? "Needs you" : age]
        .filter(Boolean)
        .join(", ")}
      subtitle={preview}
      subtitleLayout="stacked"
      subtitleNumberOfLines={1}
      trailing={isWaiting ? <Badge label="Needs you" tone="warn" /> : age}
      current={isOpen}
      onPress={() => openSession(session.id)}
    />
  );
});
