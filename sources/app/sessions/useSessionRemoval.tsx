/** Archives, restores and deletes sessions. What it shows outlives the screen of the session. */
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import { cutText } from "@zanvo/zoda/lib/text";
import type { Session } from "@zanvo/zoda/records/session";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Dialog, Notice, Toast } from "@zanvo/zoda/ui/controls/uiKit";
import { StandardModal } from "@zanvo/zoda/ui/overlays/standardModal";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { describeFailure, notDone } from "@zanvo/zoda/zodaSessions/describeFailure";
import { type ReactElement, type ReactNode, useEffect, useEffectEvent, useState } from "react";
import { StyleSheet, View } from "react-native";
import { leaveSession, openSession } from "../navigation";
import { sessionName } from "./sessionName";

/**
 * Nothing is returned to the caller: outcomes appear in `notice` and `dialog`. The whole session
 * is passed because its name is still needed after the screen has closed.
 */
export interface SessionRemoval {
  archive(session: Session): void;
  restore(session: Session): void;
  askToDelete(session: Session): void;
}

export interface SessionRemovalViews {
  readonly removal: SessionRemoval;
  /** Offers to undo an archiving, or reports a failure. Show it under the session list. */
  readonly notice: ReactNode;
  /**
   * Holds the question before a deletion or the report of a failure; the report goes first when
   * there are both.
   */
  readonly dialog: ReactNode;
}

/**
 * Kept together with the wanted state, so that the report can be withdrawn once the store shows
 * that state.
 */
interface Failure {
  readonly sessionId: string;
  /** Whether the session was to be archived, or restored. */
  readonly archived: boolean;
  readonly title: string;
  readonly description: string;
}

/** The store decides what was archived or deleted: the response to the request can be lost. */
export function useSessionRemoval(openSessionId: string | null): SessionRemovalViews {
  const { sessions } = useZanvoZodaHost();
  // Set as soon as archiving is asked for and kept afterwards for Undo, so by itself it does not
  // mean that the session is archived.
  const [toArchive, setToArchive] = useState<Session | null>(null);
  const [toDelete, setToDelete] = useState<Session | null>(null);
  const [failure, setFailure] = useState<Failure | null>(null);
  // Over another session, the question would seem to be about that one.
  if (toDelete && toDelete.id !== openSessionId) setToDelete(null);
  const isArchived = useZanvoZodaStorage((state) =>
    Boolean(toArchive && state.sessions.get(toArchive.id)?.archived),
  );
  // True once the store holds what the failed request wanted. After a failed archiving (`archived:
  // true`) this happens when the session becomes archived. An absent flag counts as false, which
  // settles a failed restore. A session missing from the store never matches, so its report stays.
  const hasHappened = useZanvoZodaStorage(({ sessions }) => {
    const session = failure && sessions.get(failure.sessionId);
    return Boolean(session) && Boolean(session?.archived) === failure?.archived;
  });
  // Setting state during the render makes React render again at once, before the outdated report
  // can appear.
  if (hasHappened) setFailure(null);
  // Becomes true however the session disappeared, also when that was not through the dialog.
  const isDeleted = useZanvoZodaStorage((state) =>
    Boolean(toDelete && !state.sessions.has(toDelete.id)),
  );

  // An effect event reads the current `openSessionId` without being a dependency of the effects
  // below. As a dependency, it would run the archiving effect again when the user reopens an
  // archived session, and send them away from it.
  const leave = useEffectEvent((session: Session) => {
    setFailure(null);
    if (session.id === openSessionId) leaveSession();
  });
  // Runs when the store confirms the archiving, whether or not the request has been answered.
  // `toArchive` stays set, since the notice needs it.
  useEffect(() => {
    if (toArchive && isArchived) leave(toArchive);
  }, [toArchive, isArchived]);
  useEffect(() => {
    if (!toDelete || !isDeleted) return;
    setToDelete(null);
    leave(toDelete);
  }, [toDelete, isDeleted]);

  // `notDone` words the title by the kind of error: a refusal reads "was not restored", a lost
  // response "may not have been restored".
  function report(sessionId: string, archived: boolean, error: unknown): void {
    const title = `The session ${notDone(error)} ${archived ? "archived" : "restored"}`;
    setFailure({ sessionId, archived, title, description: describeFailure(error) });
  }

  async function archive(session: Session): Promise<void> {
    // Must come before the request, because the store can show the archiving before the response
    // arrives. It is not reset after a failure, so a late confirmation still counts.
    setToArchive(session);
    try {
      await sessions.archiveSession(session.id);
    } catch (error) {
      report(session.id, true, error);
    }
  }

  /** Resolves with false after a failure, which it has reported. */
  async function restore({ id }: Session): Promise<boolean> {
    try {
      await sessions.archiveSession(id, false);
      // Another session may have been archived meanwhile; its notice must stay, so only a matching
      // id is cleared.
      setToArchive((archived) => (archived?.id === id ? null : archived));
      return true;
    } catch (error) {
      report(id, false, error);
      return false;
    }
  }

  // Undo also returns to the session, whereas Restore in the menu leaves the user in place.
  async function undo(session: Session): Promise<void> {
    if (await restore(session)) openSession(session.id);
  }

  return {
    removal: { archive, restore, askToDelete: setToDelete },
    notice: toArchive && isArchived && (
      <View style={styles.notice}>
        <Toast
          title={`${nameOf(toArchive)} was archived.`}
          actionLabel="Undo"
          onAction={() => undo(toArchive)}
          onDismiss={() => setToArchive(null)}
        />
      </View>
    ),
    dialog: failure ? (
      <Dialog
        visible
        title={failure.title}
        description={failure.description}
        onClose={() => setFailure(null)}
      />
    ) : (
      toDelete && <DeleteDialog session={toDelete} onClose={() => setToDelete(null)} />
    ),
  };
}

/**
 * The short form is for the notice only; the delete question shows the full name.
 */
function nameOf(session: Session): string {
  return `“${cutText(sessionName(session), 40)}”`;
}

/**
 * Does not close itself after a success: the hook above removes it once the session is gone from
 * the store. After a failure it stays open, and the same button tries again.
 */
function DeleteDialog({
  session,
  onClose,
}: {
  readonly session: Session;
  readonly onClose: () => void;
}): ReactElement {
  const { sessions } = useZanvoZodaHost();
  const [isDeleting, setDeleting] = useState(false);
  // Null means no failure. An empty string is a failure without a message, which is why the notice
  // below is tied to `!== null` and not to a truthy text.
  const [failure, setFailure] = useState<string | null>(null);

  async function remove(): Promise<void> {
    setDeleting(true);
    setFailure(null);
    // A failure comes back in the result, so it is read from `success` and not caught.
    const { success, message } = await sessions.deleteSession(session.id);
    setDeleting(false);
    if (!success) setFailure(message ?? "");
  }

  return (
    <StandardModal
      visible
      size="sm"
      title="Delete this session?"
      busy={isDeleting}
      onClose={onClose}
      primary={{ label: "Delete session", tone: "danger", loading: isDeleting, onPress: remove }}
    >
      {/* The whole name: two sessions can differ at the end. As the content, a long one scrolls. */}
      <ControlText size={14} style={styles.question}>
        {`“${sessionName(session)}” and its messages will be gone for good, on all your devices. The files on your computer stay as they are.`}
      </ControlText>
      {failure !== null && (
        <Notice
          live
          tone="danger"
          // The host returns only a text, which does not tell a refusal from a lost response.
          title="The session may not have been deleted."
          detail={describeFailure(failure)}
        />
      )}
    </StandardModal>
  );
}

/**
 * The line height of 21 is one and a half times the question's text size of 14.
 */
const styles = StyleSheet.create({
  notice: { padding: SPACING.sm },
  question: { lineHeight: 21 },
});
