/** The transcript of one session of the signed-in account, with its loading, empty and failed states. */
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type {
  SessionMessagesLoadState,
  ZanvoZodaStoreState,
} from "@zanvo/zoda/records/storeSnapshot";
import { isNativeRuntime } from "@zanvo/zoda/sessions/agentRuntimeBinding";
import { Button, EmptyState, LoadingState, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { describeFailure } from "@zanvo/zoda/zodaSessions/describeFailure";
import { type ComponentProps, memo, type ReactElement, useMemo, useState } from "react";
import { StyleSheet, View } from "react-native";
import { useIsConnectionLost } from "../connectionNotice";
import { createChatRuntime } from "./chatAdapter";
import { createPermissionHandlers } from "./requests/permissionHandlers";
import { TRANSCRIPT_MAX_WIDTH } from "./transcriptContext";
import { type JumpToLatestRef, TranscriptView } from "./transcriptView";
import { useFork } from "./useFork";

/**
 * A new session id remounts everything below SessionTranscript, while a new onForked or
 * jumpToLatest only renders it again.
 */
export interface SessionTranscriptProps {
  readonly sessionId: string;
  /** Called with the id of the new session once a fork has been made. */
  readonly onForked: (sessionId: string) => void;
  /**
   * Goes to TranscriptView alone, so it is connected to nothing while a placeholder stands in for
   * the messages.
   */
  readonly jumpToLatest?: JumpToLatestRef;
}

/** Fills its parent. The screen around it reports the session to the host as visible and hidden. */
export const SessionTranscript = memo(function SessionTranscript(props: SessionTranscriptProps) {
  // The key makes React build a new BoundTranscript for another session id. Without it, a mode
  // problem or any other hook state of the previous session would show up under the next one.
  return <BoundTranscript key={props.sessionId} {...props} />;
});

/**
 * Gathers the store's view of one session and picks between two layouts: a centred placeholder
 * while there are no messages, or the transcript with its notices stacked below. A load failure
 * can appear in either, as the whole content or as a notice.
 */
function BoundTranscript({
  sessionId,
  onForked,
  jumpToLatest,
}: SessionTranscriptProps): ReactElement {
  const host = useZanvoZodaHost();
  // Tied to the host, so that renders caused by new messages keep the same runtime object; only
  // another host brings a new one.
  const runtime = useMemo(() => createChatRuntime(host.store), [host]);
  // Written by the permission handlers, which receive the setter, and cleared by the Dismiss
  // button. React keeps a state setter stable, so the handlers depend on the host alone.
  const [modeProblem, setModeProblem] = useState<string | null>(null);
  const permissions = useMemo(() => createPermissionHandlers(host, setModeProblem), [host]);
  const fork = useFork(host, sessionId, onForked);
  const { hasContent, isLoaded, status, error } = useZanvoZodaStorage(({ sessionMessages }) => {
    const entry = sessionMessages.get(sessionId);
    // A session without an entry counts as empty and not loaded. Spreading an undefined loadState
    // adds nothing, which leaves status and error undefined and leads to the loading placeholder.
    return {
      hasContent: Boolean(entry?.messages.length),
      isLoaded: entry?.isLoaded ?? false,
      ...entry?.loadState,
    };
  });
  const runsNatively = useZanvoZodaStorage(({ sessions }) =>
    isNativeRuntime(sessions.get(sessionId)?.agentRuntime),
  );
  const isAbandoned = useZanvoZodaStorage((state) => hasSilentFailure(state, sessionId));
  const problem = loadProblem(status);
  const isConnectionLost = useIsConnectionLost();
  // Trying again reports the session as visible once more; there is no separate call for loading.
  const retry = () => host.sessions.onSessionVisible(sessionId);

  // The problem is tested before isLoaded, so an empty session with a failed load offers a retry
  // and does not claim that there are no messages. Once there is a single message, this branch is
  // skipped and a failed load no longer hides what is already there.
  if (!hasContent) {
    return (
      <View style={styles.placeholder}>
        {problem ? (
          <EmptyState
            icon="triangle-alert"
            title={problem}
            detail={error ? describeFailure(error) : undefined}
            actionLabel="Try again"
            onAction={retry}
          />
        ) : isLoaded ? (
          <EmptyState
            icon="messages-square"
            title="No messages yet"
            detail="Write a message below to put the agent to work."
          />
        ) : (
          <LoadingState label="Loading the conversation…" />
        )}
      </View>
    );
  }
  // The load notice is left out when the connection is lost and the status is "error". An
  // "unreadable" status is still reported then, because it concerns decryption. The other notices
  // are independent of each other and can show together.
  return (
    <View style={styles.fill}>
      <TranscriptView
        runtime={runtime}
        sessionId={sessionId}
        permissions={permissions}
        fork={fork.control}
        runsNatively={runsNatively}
        jumpToLatest={jumpToLatest}
      />
      {problem && !(isConnectionLost && status === "error") && (
        <BottomNotice
          tone="warning"
          title={problem}
          detail="Some messages may be missing."
          action={<Button label="Try again" size="sm" onPress={retry} />}
        />
      )}
      {isAbandoned && <BottomNotice live tone="danger" title="The agent stopped responding." />}
      {modeProblem !== null && (
        <BottomNotice
          tone="warning"
          title={modeProblem}
          action={<Button label="Dismiss" size="sm" onPress={() => setModeProblem(null)} />}
        />
      )}
      {fork.failure !== null && (
        <BottomNotice
          tone="danger"
          {...fork.failure}
          action={<Button label="Dismiss" size="sm" onPress={fork.dismissFailure} />}
        />
      )}
    </View>
  );
}

/** An agent that crashed has written nothing about it. */
function hasSilentFailure(
  { sessions, sessionMessages }: ZanvoZodaStoreState,
  sessionId: string,
): boolean {
  // With attention "error", no open turn and a "tool-call" as the last row, the result is true. If
  // a row of a kind not listed below comes last, that row counts as the explanation and the result
  // is false.
  const session = sessions.get(sessionId);
  const last = sessionMessages.get(sessionId)?.messages.at(-1)?.kind;
  // An empty or absent transcript gives undefined here, which differs from all three kinds and so
  // counts as explained; no notice appears for it.
  const isExplained = last !== "tool-call" && last !== "agent-text" && last !== "user-text";
  // For an unknown session the first comparison already fails, so hasOpenTurn is not called
  // without a session.
  return session?.attention === "error" && !hasOpenTurn(session) && !isExplained;
}

/** Between the transcript and the composer. */
function BottomNotice(notice: ComponentProps<typeof Notice>): ReactElement {
  return (
    <View style={styles.notice}>
      <Notice {...notice} />
    </View>
  );
}

/**
 * Null means that there is nothing to report, which covers every other status and a session
 * without any load state.
 */
function loadProblem(status: SessionMessagesLoadState["status"] | undefined): string | null {
  if (status === "error") return "The conversation could not be loaded.";
  return status === "unreadable" ? "The conversation could not be decrypted." : null;
}

/**
 * On the web, a flex child does not shrink below its content by default; minHeight 0 lets the
 * transcript's container do so. The notices share the transcript's maximum width to stay in line
 * with it.
 */
const styles = StyleSheet.create({
  fill: { flex: 1, minHeight: 0 },
  placeholder: { flex: 1, alignItems: "center", justifyContent: "center", padding: SPACING.xl },
  notice: {
    width: "100%",
    maxWidth: TRANSCRIPT_MAX_WIDTH,
    alignSelf: "center",
    paddingHorizontal: SPACING.xl,
    paddingBottom: SPACING.sm,
  },
});
