/** One session: its header, transcript and composer. */

import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useSession, useWorkspace, useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import { quietly } from "@zanvo/zoda/lib/quietly";
import {
  isZanvoAppForeground,
  onZanvoAppForegroundChange,
} from "@zanvo/zoda/notifications/delivery/nativeNotifications";
import { markSessionRead, sessionActivityMarker } from "@zanvo/zoda/sessionMarks/readMarkers";
import { EmptyState, IconButton, LoadingState } from "@zanvo/zoda/ui/controls/uiKit";
import { type ReactElement, useEffect, useId, useRef } from "react";
import { StyleSheet, View } from "react-native";
import { ActivityButton } from "../activity/activityButton";
import { ComposerHosts } from "../composer/composerHosts";
import { useComposerFocus } from "../composer/composerInput";
import { SessionComposer } from "../composer/sessionComposer";
import { openSession, openSessionList } from "../navigation";
import { PaneHeader } from "../paneHeader";
import { ScreenBoundary } from "../screenBoundary";
import { SessionTranscript } from "../transcript/sessionTranscript";
import type { JumpToLatestRef } from "../transcript/transcriptView";
import { useRunningPlace } from "./runningPlace";
import { SessionMenu } from "./sessionMenu";
import { sessionName } from "./sessionName";
import { type SessionStart, startSession } from "./sessionStarts";
import { UnsentText } from "./unsentText";
import type { SessionRemoval } from "./useSessionRemoval";

export interface SessionScreenProps {
  readonly sessionId: string;
  /** Given while the session is starting and has only its provisional id. */
  readonly start: SessionStart | undefined;
  /** The session list is not on screen, so the header leads back to it. */
  readonly isOnlyPane: boolean;
  readonly removal: SessionRemoval;
}

/**
 * Shows one of four things below the header. A list failure comes first, if the transcript has not
 * loaded either. A known session gets its composer, with the transcript above it or, during a
 * start, the progress of that start. An id without a session leads to MissingSession.
 * ComposerHosts and SessionComposer keep their place in the tree when a start becomes a session,
 * and only the part above the composer is exchanged.
 */
export function SessionScreen({
  sessionId,
  start,
  isOnlyPane,
  removal,
}: SessionScreenProps): ReactElement {
  // The stored session wins as soon as there is one. Until then a start lends its provisional
  // session, so that the composer has something to work with.
  const session = useSession(sessionId) ?? start?.provisional;
  const workspace = useWorkspace(session?.workspaceId);
  const place = useRunningPlace(workspace, session);
  // Without its session's key, a transcript does not start to load, so the list's failure stands for it.
  const isHeldUp = useZanvoZodaStorage(
    ({ resourceStates, sessionMessages }) =>
      !start &&
      resourceStates.sessions.status === "error" &&
      !sessionMessages.get(sessionId)?.isLoaded,
  );
  // Null until a transcript sets it, so sending a message during a start jumps nowhere.
  const jumpToLatest: JumpToLatestRef = useRef(null);
  // A provisional id means nothing to the host, so nothing is reported during a start.
  useReportedVisible(start ? null : sessionId);
  // Null keeps the session unread while its transcript cannot be seen: when it is unknown, still
  // starting or held up by a failed list.
  useMarkedRead(sessionId, session && !start && !isHeldUp ? sessionActivityMarker(session) : null);
  return (
    <>
      <PaneHeader
        title={session?.metadata ? sessionName(session) : "Session"}
        subtitle={place || workspace?.title}
        // On a phone, hardly more than the beginning of a name fits into one line.
        titleLines={isOnlyPane ? 2 : 1}
        leading={
          isOnlyPane && (
            <IconButton
              icon="arrow-left"
              accessibilityLabel="Back to sessions"
              onPress={openSessionList}
            />
          )
        }
      >
        {isOnlyPane && <ActivityButton />}
        {session && !start && <SessionMenu session={session} removal={removal} />}
      </PaneHeader>
      {isHeldUp ? (
        <ListFailure />
      ) : session ? (
        <ComposerHosts ownerKey={sessionId}>
          {start ? (
            <StartState start={start} />
          ) : (
            <ScreenBoundary>
              <SessionTranscript
                sessionId={sessionId}
                onForked={openSession}
                jumpToLatest={jumpToLatest}
              />
            </ScreenBoundary>
          )}
          <SessionComposer
            session={session}
            start={start}
            onSend={() => jumpToLatest.current?.()}
          />
        </ComposerHosts>
      ) : (
        <MissingSession sessionId={sessionId} />
      )}
    </>
  );
}

/** The host loads a visible session's transcript and keeps it up to date. */
function useReportedVisible(sessionId: string | null): void {
  const { sessions } = useZanvoZodaHost();
  // The same id goes with both calls, so the host can match the end of a view to its beginning.
  const viewId = useId();
  useEffect(() => {
    if (sessionId === null) return;
    sessions.onSessionVisible(sessionId, viewId);
    // When another session is opened, React runs this with the old id before it reports the new
    // one as visible.
    return () => sessions.onSessionHidden(sessionId, viewId);
  }, [sessions, sessionId, viewId]);
}

/** What arrives while the app is in the background stays unread until it is in front again. */
function useMarkedRead(sessionId: string, marker: number | null): void {
  // A new marker runs the effect again, so activity in an open session is marked as read at once
  // if the app is in front. If marker 7 arrives in the background, the first call does nothing,
  // and the change to the foreground marks 7. The cleanup drops the listener that still holds the
  // older marker.
  useEffect(() => {
    if (marker === null) return;
    const markIfActive = (isActive: boolean): void => {
      if (isActive) markSessionRead(sessionId, marker);
    };
    markIfActive(isZanvoAppForeground());
    return onZanvoAppForegroundChange(markIfActive);
  }, [sessionId, marker]);
}

/**
 * A failed start is repeated with the same draft and provisional session, because startSession
 * takes over the last start of the workspace if that has a failure. What was typed into the
 * composer therefore stays.
 */
function StartState({ start }: { readonly start: SessionStart }): ReactElement {
  const host = useZanvoZodaHost();
  const keepKeyboardFocus = useComposerFocus();
  return (
    <View style={styles.centered}>
      {start.failure === null ? (
        <LoadingState label="Starting the session…" />
      ) : (
        <EmptyState
          icon="triangle-alert"
          title="The session could not be opened"
          detail={start.failure}
          actionLabel="Try again"
          onAction={() => {
            // Must come before the start, which clears the failure at once and so takes away the
            // button that was just pressed.
            keepKeyboardFocus();
            // Nothing waits for the promise, because a start that fails again comes back through
            // start.failure.
            void startSession(host, start.workspace);
          }}
        />
      )}
    </View>
  );
}

/**
 * Takes the place of transcript and composer, and reads the whole list again rather than this one
 * session, since the failure of the list is what holds the session up.
 */
function ListFailure(): ReactElement {
  const { sessions } = useZanvoZodaHost();
  return (
    <View style={styles.centered}>
      <EmptyState
        icon="triangle-alert"
        title="This session could not be loaded"
        detail="Check your connection, then try again."
        actionLabel="Try again"
        onAction={() => quietly(sessions.refreshSessions)}
      />
    </View>
  );
}

/** A session that the store lacks may be new, or may not exist at all: only the server can say. */
function MissingSession({ sessionId }: { readonly sessionId: string }): ReactElement {
  // Undefined if the store has no entry for the id, which counts as not loading and shows the
  // session as unavailable.
  const status = useZanvoZodaStorage(
    ({ sessionMessages }) => sessionMessages.get(sessionId)?.loadState.status,
  );
  // Unsent text is looked up by account, so without one only the explanation is shown.
  const account = useZanvoZodaHost().ui?.accountSession;
  const isLoading = status === "loading" || status === "refreshing";
  return (
    <View style={styles.centered}>
      {isLoading ? (
        <LoadingState label="Loading the session…" />
      ) : (
        <>
          <EmptyState
            icon="circle-question-mark"
            title="This session is not available"
            detail="It may have been deleted, or belong to another account."
            actionLabel="Show all sessions"
            onAction={openSessionList}
          />
          {account && <UnsentText account={account} sessionId={sessionId} />}
        </>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  centered: { flex: 1, alignItems: "center", justifyContent: "center" },
});
