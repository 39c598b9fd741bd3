/** The composer of one session, connected to its draft, its queue and the code host. */
import {
  AgentInput,
  type SendButtonState,
  useNativePopoverAvailable,
} from "@zanvo/zoda/agentChat/composer/composerIndex";
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useSessionZodaUsage } from "@zanvo/zoda/hooks/storeHooks";
import type { Session } from "@zanvo/zoda/records/session";
import { ControlSpinner, ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Button, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { StrokeGlyph } from "@zanvo/zoda/ui/icons/strokeIcons";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useMemo, useState } from "react";
import { StyleSheet, View } from "react-native";
import { isNewSession } from "../sessions/sessionName";
import type { SessionStart } from "../sessions/sessionStarts";
import { TRANSCRIPT_MAX_WIDTH } from "../transcript/transcriptContext";
import { popoverPickerAdapter } from "./composerHosts";
import { useComposerFocus, useComposerInput, useFocusOnOpen } from "./composerInput";
import { FILE_MENTION_PREFIXES, fileSuggestionSource } from "./fileSuggestions";
import { OfflineNotice } from "./offlineNotice";
import { type OpenDraft, sessionDraft } from "./openDraft";
import { QueuedMessages } from "./queuedMessages";
import { type SendMode, useMessageSending } from "./useMessageSending";

/**
 * Renders a session's message composer, with notices, queued messages and turn buttons stacked
 * above the text input. The exported component settles which draft is edited and renders nothing
 * while there is none. The inner component passes that draft to useMessageSending, whose result
 * supplies the text, the busy flags and the send and stop actions to both the input and the
 * buttons above it. Typed text goes straight to the draft through its edit method, so no copy is
 * held in component state. One blocked reason both holds back sending and tells the input what to
 * show.
 */
export interface SessionComposerProps {
  readonly session: Session;
  /** Given while the session is starting and has only its provisional id. */
  readonly start?: SessionStart;
  /** Called when the user sends a message to the agent, but not when it has to wait in the queue. */
  readonly onSend?: () => void;
}

/**
 * Needs the host provider and `ComposerHosts` above it. Mount it anew for another session, but not when a
 * session has started: someone may be typing.
 */
export function SessionComposer(props: SessionComposerProps): ReactElement | null {
  const { session, start } = props;
  const account = useZanvoZodaHost().ui?.accountSession;
  // A starting session's own draft wins; otherwise the draft is looked up by account and session
  // id. Without either source the result is undefined. The memo depends on the id, not the session
  // object, so a refreshed object with the same id causes no new lookup.
  const openDraft = useMemo(
    () => start?.draft ?? (account && sessionDraft(account, session.id)),
    [account, session.id, start?.draft],
  );
  // The check sits outside Composer because hooks cannot be called conditionally: every hook in
  // there can rely on a draft being present.
  return openDraft ? <Composer {...props} openDraft={openDraft} /> : null;
}

function Composer({
  session,
  start,
  openDraft,
  onSend,
}: SessionComposerProps & { readonly openDraft: OpenDraft }): ReactElement {
  const { id } = session;
  // True for as long as a start is given, even one that has failed. It turns off file suggestions,
  // the queue and the configuration controls, but does not by itself block sending.
  const isStarting = start !== undefined;
  const blockedReason = whyBlocked(session, start);
  const host = useZanvoZodaHost();
  const input = useComposerInput();
  const keepKeyboardFocus = useComposerFocus();
  const view = useFocusOnOpen(isNewSession(session));
  const usage = useSessionZodaUsage(id)?.session;
  // No suggestion source is built for a provisional id. When the start goes away, isStarting
  // changes and the memo builds one for the id then in use.
  const suggestFiles = useMemo(
    () => (isStarting ? undefined : fileSuggestionSource(host, id)),
    [host, id, isStarting],
  );
  const hasPopoverHost = useNativePopoverAvailable();
  // Attached files end up here and nowhere else: they are kept only to show the notice and choose
  // its wording, and are not part of what is sent.
  const [refusedFiles, setRefusedFiles] = useState<readonly File[]>([]);
  const { background } = useZodaTheme();
  const sending = useMessageSending({
    session,
    openDraft,
    isBlocked: blockedReason !== undefined,
    // Any send clears the file notice, but only a mode other than "queue" reports to the parent.
    // QueuedMessages gets the same callback separately.
    beforeSend(mode) {
      setRefusedFiles([]);
      if (mode !== "queue") onSend?.();
    },
  });
  const { draft, hasText, isWorking } = sending;

  return (
    <View
      ref={view}
      role="region"
      aria-label="Composer"
      style={[styles.composer, { backgroundColor: background }]}
    >
      <View style={styles.above}>
        <OfflineNotice session={session} />
        {sending.notice}
        {refusedFiles.length > 0 && (
          <Notice
            live
            title={`${refusedFiles.every(isPicture) ? "Pictures" : "Files"} cannot be sent yet.`}
            action={
              <Button
                label="Dismiss"
                size="sm"
                onPress={() => {
                  // Clearing the list removes the notice along with the button just pressed, so
                  // keyboard focus is dealt with in the same handler.
                  setRefusedFiles([]);
                  keepKeyboardFocus();
                }}
              />
            }
          />
        )}
        {draft.isUnsaved && draft.text !== "" && (
          <Notice
            live
            tone="warning"
            title="This draft could not be saved."
            detail="Send or copy it before you leave this session."
          />
        )}
        {!isStarting && <QueuedMessages sessionId={id} attempt={sending.attempt} onSend={onSend} />}
        {/* The message that starts a turn is still here when the turn begins, and steers nothing. */}
        {isWorking && !session.archived && hasText && !draft.isSending && (
          <TurnActions
            preferred={sending.preferredMode}
            disabled={draft.isBusy}
            onSend={sending.send}
            onStop={sending.stop}
          />
        )}
      </View>
      <AgentInput
        {...sending.pickers}
        ref={input}
        value={draft.text}
        onChangeText={(text) => openDraft.edit(text)}
        placeholder={isWorking ? "Add to the conversation" : "Message the agent, @ for files"}
        onKeyPress={sending.handleKey}
        onFilesAttached={setRefusedFiles}
        onSend={() => sending.send()}
        // A send can hang. Once the user has cleared its text, the button must offer Stop again.
        isSending={draft.isSending && hasText}
        isSendDisabled={draft.isBusy}
        blockSend={blockedReason !== undefined}
        sendBlockedReason={blockedReason}
        configurationDisabled={session.archived || isStarting}
        showAbortButton={isWorking}
        onAbort={sending.stop}
        renderSendButtonContent={renderSendGlyph}
        autocompletePrefixes={FILE_MENTION_PREFIXES}
        autocompleteSuggestions={suggestFiles}
        nativeChromePicker={hasPopoverHost ? popoverPickerAdapter : undefined}
        sessionTokens={usage?.totalTokens ?? undefined}
        compactionPercent={usage?.lastContextCall?.contextWindow?.usedPercent ?? undefined}
        chromeRowFullBleed
      />
    </View>
  );
}

/**
 * Archiving is tested first, so an archived session whose start also failed reports that it is
 * archived. A start without a failure gives undefined, which leaves sending open while the session
 * is still starting.
 */
function whyBlocked(session: Session, start: SessionStart | undefined): string | undefined {
  if (session.archived) return "This session is archived.";
  return start?.failure ? "This session has not started." : undefined;
}

/**
 * Goes by the MIME type, not the file name. The notice needs all files to pass: image/png alone
 * reads "Pictures", while image/png with application/pdf reads "Files".
 */
function isPicture({ type }: File): boolean {
  return type.startsWith("image/");
}

interface TurnActionsProps {
  readonly preferred: SendMode;
  readonly disabled: boolean;
  readonly onSend: (mode: SendMode) => void;
  readonly onStop: () => Promise<void>;
}

/** What a draft can do during a turn besides being sent. It has taken the composer's Stop button. */
function TurnActions({ preferred, disabled, onSend, onStop }: TurnActionsProps): ReactElement {
  const palette = useZodaTheme();
  const [isStopping, setStopping] = useState(false);
  // The hint describes what a plain send does, and the button offers the opposite. With "queue"
  // preferred, the hint says sending waits and the button sends with "steer".
  const queues = preferred === "queue";

  // The Stop button shows as loading until the promise from onStop resolves, so that promise must
  // cover the whole wait.
  async function stop(): Promise<void> {
    setStopping(true);
    await onStop();
    setStopping(false);
  }

  return (
    <View style={styles.turnActions}>
      <ControlText size={12} color={palette.muted} style={styles.hint}>
        {queues ? "Sending waits for this turn to end." : "Sending steers the running turn."}
      </ControlText>
      <Button
        label={queues ? "Steer instead" : "Queue instead"}
        size="sm"
        disabled={disabled}
        onPress={() => onSend(queues ? "steer" : "queue")}
      />
      <Button
        label="Stop"
        accessibilityLabel="Stop generating"
        variant="stop"
        size="sm"
        loading={isStopping}
        onPress={stop}
      />
    </View>
  );
}

/**
 * Defined at module level so its identity is the same on every render. It returns an element
 * instead of drawing the glyph itself, because SendGlyph calls a theme hook and must run as a
 * component.
 */
const renderSendGlyph = (state: SendButtonState) => <SendGlyph {...state} />;

function SendGlyph({ isDisabled, isStopMode, isSending, isAborting }: SendButtonState) {
  const palette = useZodaTheme();
  // The button's fills are the theme's text accents, so the page's background contrasts with them.
  const color = isDisabled ? palette.muted : palette.background;
  // Tested before stop mode, so a stop in progress shows the spinner in place of the square.
  if (isSending || isAborting) return <ControlSpinner size={16} color={color} />;
  // The view has no content: its 5-wide borders meet in the middle and form a solid block, 10 by
  // 10 unless the parent stretches it.
  if (isStopMode) return <View style={[styles.stop, { borderColor: color }]} />;
  return <StrokeGlyph name="arrow-up" size={18} color={color} accessible={false} />;
}

/**
 * React Native views do not shrink by default, so both composer and above need flexShrink for a
 * lack of height to reach the queue.
 */
const styles = StyleSheet.create({
  composer: {
    width: "100%",
    maxWidth: TRANSCRIPT_MAX_WIDTH,
    alignSelf: "center",
    gap: SPACING.s,
    paddingBottom: SPACING.s,
    flexShrink: 1,
  },
  // In a low window, the queue gives way to the input.
  above: { flexShrink: 1, gap: SPACING.s, paddingHorizontal: 8 },
  turnActions: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.sm,
    paddingLeft: SPACING.m,
  },
  hint: { flex: 1 },
  // A contrast theme keeps borders, but no backgrounds.
  stop: { borderWidth: 5, borderRadius: 2 },
});
