/** The messages that wait for the running turn to end. */
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { createLog } from "@zanvo/zoda/lib/log";
import { cutText } from "@zanvo/zoda/lib/text";
import { useIsMounted } from "@zanvo/zoda/lib/useIsMounted";
import type { QueuedMessage } from "@zanvo/zoda/records/outgoingMessage";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Button, IconButton, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { StrokeGlyph } from "@zanvo/zoda/ui/icons/strokeIcons";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useCallback, useEffect, useState } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { useIsConnectionLost } from "../connectionNotice";
import { useComposerFocus } from "./composerInput";
import type { Attempt } from "./useFailureNotice";

const log = createLog("composer");

interface QueueProps {
  readonly sessionId: string;
  readonly attempt: Attempt;
  readonly onSend?: () => void;
}

export function QueuedMessages(props: QueueProps): ReactElement | null {
  const { sessionId } = props;
  const { sessions } = useZanvoZodaHost();
  const [queue, setQueue] = useState<readonly QueuedMessage[]>([]);
  const [hasFailed, setFailed] = useState(false);
  const isMounted = useIsMounted();
  const isConnectionLost = useIsConnectionLost();
  const load = useCallback(() => {
    setFailed(false);
    sessions.listQueuedMessages(sessionId).catch((failure) => {
      // Closing the account ends its requests.
      if (!isMounted.current) return;
      log.warn("Failed to load the queued messages.", failure);
      setFailed(true);
    });
  }, [sessions, sessionId, isMounted]);
  useEffect(() => {
    load();
    return sessions.subscribeQueuedMessages(sessionId, (messages) => {
      setQueue(messages);
      setFailed(false);
    });
  }, [sessions, sessionId, load]);

  if (hasFailed && queue.length === 0) {
    if (isConnectionLost) return null;
    return (
      <Notice
        tone="warning"
        title="Queued messages could not be loaded."
        action={<Button label="Try again" size="sm" onPress={load} />}
      />
    );
  }
  if (queue.length === 0) return null;
  return (
    <ScrollView style={styles.queue} keyboardShouldPersistTaps="handled">
      <View role="list" aria-label="Queued messages" style={styles.rows}>
        {queue.map((message) => (
          <QueueRow key={message.id} {...props} message={message} />
        ))}
      </View>
    </ScrollView>
  );
}

function QueueRow({
  sessionId,
  attempt,
  onSend,
  message,
}: QueueProps & { message: QueuedMessage }) {
  const { sessions } = useZanvoZodaHost();
  const palette = useZodaTheme();
  const keepKeyboardFocus = useComposerFocus();
  const [busy, setBusy] = useState(false);
  const { id, version, displayText: text = message.text } = message;
  const name = cutText(text, 60);

  const run = (done: string, action: () => Promise<void>) => async () => {
    keepKeyboardFocus();
    setBusy(true);
    await attempt("The queued message", done, action);
    setBusy(false);
  };

  return (
    <View role="listitem" style={[styles.row, { borderColor: palette.borderStrong }]}>
      <StrokeGlyph name="clock" size={14} color={palette.muted} accessible={false} />
      <ControlText numberOfLines={1} color={palette.text} style={styles.text}>
        {text}
      </ControlText>
      <Button
        label="Send now"
        accessibilityLabel={`Send now: ${name}`}
        variant="ghost"
        size="sm"
        disabled={busy}
        aimedAt={text}
        onPress={run("sent", () => {
          onSend?.();
          return sessions.sendQueuedMessageNow(sessionId, id);
        })}
      />
      <IconButton
        icon="x"
        accessibilityLabel={`Remove from queue: ${name}`}
        variant="ghost"
        size="sm"
        disabled={busy}
        aimedAt={text}
        onPress={run("removed", () => sessions.deleteQueuedMessage(sessionId, id, version))}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  queue: { flexGrow: 0, maxHeight: 140 },
  rows: { gap: SPACING.xs },
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.s,
    padding: SPACING.xs,
    paddingLeft: SPACING.m,
    borderWidth: 1,
    borderRadius: RADIUS.md,
  },
  text: { flex: 1 },
});
