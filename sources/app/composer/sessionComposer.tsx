/** The composer of one session, connected to its draft, its queue and the code host. */
import {
  AgentInput,
  getAgentInputEnterAction,
  type MultiTextInputKeyEvent,
  type SendButtonState,
  useNativePopoverAvailable,
} from "@zanvo/zoda/agentChat/composer/composerIndex";
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useSession, useSessionZodaUsage } from "@zanvo/zoda/hooks/storeHooks";
import { definedFields } from "@zanvo/zoda/lib/records";
import type { Session } from "@zanvo/zoda/records/session";
import { ControlSpinner, ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Button, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { StrokeGlyph } from "@zanvo/zoda/ui/icons/strokeIcons";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import {
  loadZodaGlobalDefaults,
  subscribeZodaGlobalDefaults,
  type ZodaRunDefaults,
} from "@zanvo/zoda/zodaSessions/defaults/runDefaults";
import { type ReactElement, useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { StyleSheet, View } from "react-native";
import { isNewSession } from "../sessions/sessionName";
import { TRANSCRIPT_MAX_WIDTH } from "../transcript/transcriptContext";
import { popoverPickerAdapter } from "./composerHosts";
import { hasTouchKeyboard, useComposerFocus, useComposerInput } from "./composerInput";
import { FILE_MENTION_PREFIXES, fileSuggestionSource } from "./fileSuggestions";
import { QueuedMessages } from "./queuedMessages";
import { UNKNOWN_MODE, useSessionPickers } from "./sessionPickers";
import { useArrival } from "./useArrival";
import { sessionDraftName, useComposerDraft } from "./useComposerDraft";
import { type Attempt, useFailureNotice } from "./useFailureNotice";

type SendMode = ZodaRunDefaults["messageSendMode"];

const MESSAGE = "Your message";

/** Needs the host provider and `ComposerHosts` above it. Renders nothing for an unknown session. */
export function SessionComposer({
  sessionId,
  onSend,
}: {
  readonly sessionId: string;
  /** Called when the user sends a message to the agent, but not when it has to wait in the queue. */
  readonly onSend?: () => void;
}): ReactElement | null {
  const account = useZanvoZodaHost().ui?.accountSession;
  const session = useSession(sessionId);
  if (!account || !session) return null;
  const draftName = sessionDraftName(account, sessionId);
  return <Composer key={draftName} {...{ session, draftName, onSend }} />;
}

function Composer({
  session,
  draftName,
  onSend,
}: {
  readonly session: Session;
  readonly draftName: string;
  readonly onSend?: () => void;
}): ReactElement {
  const { id } = session;
  const host = useZanvoZodaHost();
  const input = useComposerInput();
  const keepKeyboardFocus = useComposerFocus();
  const draft = useComposerDraft(draftName);
  const [notice, attempt, withdraw] = useFailureNotice();
  const pickers = useSessionPickers(session, changeSetting);
  const usage = useSessionZodaUsage(id)?.session;
  const suggestFiles = useMemo(() => fileSuggestionSource(host, id), [host, id]);
  const preferredMode = useSyncExternalStore(subscribeZodaGlobalDefaults, readSendMode);
  const hasPopoverHost = useNativePopoverAvailable();
  const [pendingChanges, setPendingChanges] = useState(0);
  const [refusedFiles, setRefusedFiles] = useState<readonly File[]>([]);
  /** The user has pressed Enter before the last message or change of a setting was through. */
  const [isSendWaiting, setSendWaiting] = useState(false);
  const isBusy = draft.isSending || pendingChanges > 0;
  const isWorking = session.thinking || Boolean(session.turnInFlight);
  const hasText = draft.text.trim() !== "";
  useArrival(id, draft.unansweredId, () => {
    draft.accept();
    withdraw(MESSAGE);
  });

  useEffect(() => {
    if (!isSendWaiting || isBusy) return;
    setSendWaiting(false);
    const hasFailed = notice !== null || draft.unansweredId !== null;
    if (hasText && !hasFailed) void sendAsPreferred();
  });

  /** A message carries the settings that are shown, so none is sent while they are changing. */
  async function changeSetting(...change: Parameters<Attempt>): Promise<void> {
    setPendingChanges((count) => count + 1);
    await attempt(...change);
    setPendingChanges((count) => count - 1);
  }

  function send(mode: SendMode): Promise<void> {
    keepKeyboardFocus();
    setRefusedFiles([]);
    if (mode !== "queue") onSend?.();
    const shownMode = pickers.permissionMode?.key;
    // The host knows which mode to send while the screen says that it is unknown.
    const meta = definedFields({
      permissionMode: shownMode === UNKNOWN_MODE.key ? undefined : shownMode,
    });
    return attempt(MESSAGE, mode === "queue" ? "queued" : "sent", () =>
      draft.submit((text, localId) =>
        mode === "queue"
          ? host.sessions.queueMessage(id, text, { localId, meta })
          : host.sessions.sendMessage(id, text, { localId, meta }),
      ),
    );
  }

  const sendAsPreferred = () => send(isWorking ? preferredMode : "steer");

  function handleKey({ key, shiftKey, repeat }: MultiTextInputKeyEvent): boolean {
    if (key !== "Enter" || shiftKey || hasTouchKeyboard()) return false;
    // An Enter that answered a request can still be down when the composer gets the focus.
    if (repeat) return true;
    const action = getAgentInputEnterAction({
      hasText,
      isBlocked: session.archived,
      isSendDisabled: isBusy,
    });
    if (action === "send") void sendAsPreferred();
    if (action !== "consume") return true;
    // What is typed next starts a line of its own; sending drops a line break at the end.
    setSendWaiting(true);
    return false;
  }

  function stop(): Promise<void> {
    keepKeyboardFocus();
    return attempt("The agent", "stopped", () => host.sessions.abortSession(id));
  }

  return (
    <View role="region" aria-label="Composer" style={styles.composer}>
      <View style={styles.above}>
        {notice}
        {refusedFiles.length > 0 && (
          <Notice
            live
            title={`${refusedFiles.every(isPicture) ? "Pictures" : "Files"} cannot be sent yet.`}
            action={
              <Button
                label="Dismiss"
                size="sm"
                onPress={() => {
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
        <QueuedMessages sessionId={id} attempt={attempt} onSend={onSend} />
        {/* The message that starts a turn is still here when the turn begins, and steers nothing. */}
        {isWorking && !session.archived && hasText && !draft.isSending && (
          <TurnActions
            preferred={preferredMode}
            disabled={pendingChanges > 0}
            onSend={send}
            onStop={stop}
          />
        )}
      </View>
      <AgentInput
        {...pickers}
        ref={input}
        value={draft.text}
        onChangeText={(text) => {
          if (text.trimEnd() !== draft.text.trimEnd()) setSendWaiting(false);
          draft.setText(text);
        }}
        focusRequest={isNewSession(session) && !hasTouchKeyboard()}
        placeholder={isWorking ? "Add to the conversation" : "Message the agent, @ for files"}
        onKeyPress={handleKey}
        onFilesAttached={setRefusedFiles}
        onSend={sendAsPreferred}
        // A send can hang. Once the user has cleared its text, the button must offer Stop again.
        isSending={draft.isSending && hasText}
        isSendDisabled={pendingChanges > 0}
        blockSend={session.archived}
        sendBlockedReason={session.archived ? "This session is archived." : undefined}
        configurationDisabled={session.archived}
        showAbortButton={isWorking}
        onAbort={stop}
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

function isPicture({ type }: File): boolean {
  return type.startsWith("image/");
}

function readSendMode(): SendMode {
  return loadZodaGlobalDefaults().messageSendMode;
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
  const queues = preferred === "queue";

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

const renderSendGlyph = (state: SendButtonState) => <SendGlyph {...state} />;

function SendGlyph({ isDisabled, isStopMode, isSending, isAborting }: SendButtonState) {
  const palette = useZodaTheme();
  // The button's fills are the theme's text accents, so the page's background contrasts with them.
  const color = isDisabled ? palette.muted : palette.background;
  if (isSending || isAborting) return <ControlSpinner size={16} color={color} />;
  if (isStopMode) return <View style={[styles.stop, { backgroundColor: color }]} />;
  return <StrokeGlyph name="arrow-up" size={18} color={color} accessible={false} />;
}

const styles = StyleSheet.create({
  composer: {
    width: "100%",
    maxWidth: TRANSCRIPT_MAX_WIDTH,
    alignSelf: "center",
    gap: SPACING.s,
    paddingBottom: SPACING.s,
  },
  above: { gap: SPACING.s, paddingHorizontal: 8 },
  turnActions: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.sm,
    paddingLeft: SPACING.m,
  },
  hint: { flex: 1 },
  stop: { width: 10, height: 10, borderRadius: 2 },
});
