/** The messages that wait for the running turn to end. */
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { createLog } from "@zanvo/zoda/lib/log";
import { clamp } from "@zanvo/zoda/lib/numbers";
import { collapseWhitespace, cutText } from "@zanvo/zoda/lib/text";
import { useIsMounted } from "@zanvo/zoda/lib/useIsMounted";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import type { QueuedMessage } from "@zanvo/zoda/records/outgoingMessage";
import { FocusReturn } from "@zanvo/zoda/ui/controls/focusReturn";
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { ControlText, isActiveState } from "@zanvo/zoda/ui/controls/text/controlText";
import { Button, ControlGlyph, IconButton, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { StrokeGlyph } from "@zanvo/zoda/ui/icons/strokeIcons";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useCallback, useEffect, useState } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { useIsConnectionLost } from "../connectionNotice";
import { useComposerFocus } from "./composerInput";
import type { Attempt } from "./useFailureNotice";

const log = createLog("composer");

/** More than the widest row shows. */
const MAX_LINE_LENGTH = 500;
/**
 * Also the least height of the open text's frame, so a low window can shrink it no further than
 * this.
 */
const MIN_TEXT_HEIGHT = 44;
const MAX_TEXT_HEIGHT = 240;

interface QueueProps {
  readonly sessionId: string;
  readonly attempt: Attempt;
  /**
   * Runs on "Send now" just before the request is made, not after it has succeeded.
   */
  readonly onSend?: () => void;
}

/**
 * The rows come only from the subscription. The request made by `load` matters here for its
 * failure alone, which is shown while there are no rows to show instead.
 */
export function QueuedMessages(props: QueueProps): ReactElement | null {
  const { sessionId } = props;
  const { sessions } = useZanvoZodaHost();
  const [queue, setQueue] = useState<readonly QueuedMessage[]>([]);
  const [openId, setOpenId] = useState<string | null>(null);
  const [hasFailed, setFailed] = useState(false);
  const isMounted = useIsMounted();
  const isConnectionLost = useIsConnectionLost();
  // Clears the failure first, so that "Try again" takes the notice away while the new request
  // runs. The resolved value is not used.
  const load = useCallback(() => {
    setFailed(false);
    sessions.listQueuedMessages(sessionId).catch((failure) => {
      // Closing the account ends its requests.
      if (!isMounted.current) return;
      log.warn("Failed to load the queued messages.", failure);
      setFailed(true);
    });
  }, [sessions, sessionId, isMounted]);
  // `load` is stable for one session, so this runs again only when the session or the host's
  // sessions change. Any delivery of messages, even an empty one, also clears an earlier failure.
  useEffect(() => {
    load();
    return sessions.subscribeQueuedMessages(sessionId, (messages) => {
      setQueue(messages);
      setFailed(false);
    });
  }, [sessions, sessionId, load]);

  // Once rows have arrived, a failed load stays silent and the rows remain. With the connection
  // lost, nothing is shown at all, not even the button to try again.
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
  // `openId` may name a message that has since been sent or removed. Nothing is found then, so the
  // text closes without the id having to be reset.
  const open = queue.find(({ id }) => id === openId);
  return (
    <>
      {open && <WholeText key={open.id} text={textOf(open)} />}
      <ScrollView style={styles.queue} keyboardShouldPersistTaps="handled">
        <View role="list" aria-label="Queued messages" style={styles.rows}>
          {queue.map((message) => (
            <QueueRow
              key={message.id}
              {...props}
              message={message}
              isOpen={message === open}
              onToggle={() => setOpenId(message === open ? null : message.id)}
            />
          ))}
        </View>
      </ScrollView>
    </>
  );
}

/**
 * The default applies only where `displayText` is undefined; an empty string is kept as it is.
 */
function textOf({ text, displayText = text }: QueuedMessage): string {
  return displayText;
}

/** Stands above all rows: the composer is at the window's lower end, so there it moves no button. */
function WholeText({ text }: { readonly text: string }): ReactElement {
  const palette = useZodaTheme();
  // A quarter of the window's height within the two bounds: 800 gives 200, 1200 would give 300 and
  // is held to 240, and 120 would give 30 and is raised to 44.
  const maxHeight = clamp(useWindowSize().height / 4, MIN_TEXT_HEIGHT, MAX_TEXT_HEIGHT);
  return (
    <FocusReturn style={styles.whole}>
      <ScrollView
        role="region"
        aria-label="Queued message"
        tabIndex={0}
        keyboardShouldPersistTaps="handled"
        style={[
          styles.frame,
          { maxHeight, borderColor: palette.borderStrong, backgroundColor: palette.editorSurface },
        ]}
      >
        <ControlText selectable color={palette.text} style={styles.wholeText}>
          {text}
        </ControlText>
      </ScrollView>
    </FocusReturn>
  );
}

interface RowProps extends QueueProps {
  readonly message: QueuedMessage;
  readonly isOpen: boolean;
  readonly onToggle: () => void;
}

/**
 * Both actions of a row share one `busy` flag, so a message cannot be removed while it is being
 * sent, nor sent while it is being removed.
 */
function QueueRow({ sessionId, attempt, onSend, message, isOpen, onToggle }: RowProps) {
  const { sessions } = useZanvoZodaHost();
  const palette = useZodaTheme();
  const keepKeyboardFocus = useComposerFocus();
  const [busy, setBusy] = useState(false);
  // Only the removal passes the version along; "Send now" names the message by its id alone.
  const { id, version } = message;
  const text = textOf(message);
  // Cutting comes first, so a huge pasted log is not searched for whitespace to its end. Line
  // breaks and indentation collapse, which lets the message stand in a single line.
  const line = collapseWhitespace(cutText(text, MAX_LINE_LENGTH));
  const name = cutText(line, 60);

  // The focus has to move before `busy` disables the pressed button, which would otherwise lose
  // it. `attempt` receives the subject and the outcome as words along with the action, and the
  // buttons come back once it has resolved.
  const run = (done: string, action: () => Promise<void>) => async () => {
    keepKeyboardFocus();
    setBusy(true);
    await attempt("The queued message", done, action);
    setBusy(false);
  };

  return (
    <View role="listitem" style={[styles.row, { borderColor: palette.borderStrong }]}>
      <ControlPressable
        role="button"
        aria-expanded={isOpen}
        accessibilityLabel={name}
        onPress={onToggle}
        style={(state) => [
          styles.toggle,
          isActiveState(state) && { backgroundColor: palette.buttonQuietHover },
        ]}
      >
        <StrokeGlyph name="clock" size={14} color={palette.muted} accessible={false} />
        <ControlText numberOfLines={1} color={palette.text} style={styles.text}>
          {line}
        </ControlText>
        <ControlGlyph name={isOpen ? "chevron-down" : "chevron-up"} size={13} />
      </ControlPressable>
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

/**
 * The list grows with its rows up to 140 and scrolls beyond that, so a long queue cannot push the
 * composer out of the window.
 */
const styles = StyleSheet.create({
  queue: { flexGrow: 0, maxHeight: 140 },
  rows: { gap: SPACING.xs },
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.s,
    padding: SPACING.xs,
    borderWidth: 1,
    borderRadius: RADIUS.md,
  },
  toggle: {
    flex: 1,
    flexDirection: "row",
    alignItems: "center",
    alignSelf: "stretch",
    gap: SPACING.s,
    paddingHorizontal: SPACING.s,
    borderRadius: RADIUS.sm,
  },
  text: { flex: 1 },
  // In a low window, it gives way before the rows do.
  whole: { flexShrink: 100, minHeight: MIN_TEXT_HEIGHT },
  frame: { flexGrow: 0, minHeight: MIN_TEXT_HEIGHT, borderWidth: 1, borderRadius: RADIUS.md },
  wholeText: { padding: SPACING.m },
});
