/** The rows above the panel: the context chips and the flags whose run is under way. */
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import type { ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";
import { useAgentUiTheme } from "../../runtime/agentUiTheme";
import { ComposerButton, useComposerText } from "../composerPrimitives";
import type { AgentInputActiveFlag, AgentInputProps } from "../composerTypes";
import { identifierSafeKey, rowStyles } from "./rowStyles";

/** Returns a press handler that gives the host's feedback first. */
type WithFeedback = (action?: () => void) => () => void;

/**
 * Context chips share one wrapping row, while each active flag gets a row of its own. With both
 * lists missing or empty the fragment has no content and takes no space.
 */
export function ComposerChips(
  props: Pick<AgentInputProps, "contextChips" | "activeFlags" | "onLightInteraction">,
): ReactElement {
  const { contextChips = [], activeFlags = [] } = props;
  const { colors } = useAgentUiTheme();
  const text = useComposerText();
  // Calling this during render only builds the handler; nothing runs until the press. Both calls
  // are optional, so a press without a feedback callback still performs its action.
  const withFeedback: WithFeedback = (action) => () => {
    props.onLightInteraction?.();
    action?.();
  };
  return (
    <>
      {contextChips.length > 0 && (
        <View
          style={[rowStyles.wrapping, styles.context, { backgroundColor: colors.surfacePressed }]}
        >
          {contextChips.map(({ key, label, icon, onPress }) => (
            <ComposerButton
              key={key}
              label={label}
              disabled={!onPress}
              onPress={withFeedback(onPress)}
              style={styles.contextChip}
            >
              {icon}
              <Text
                numberOfLines={1}
                style={[text.primary, rowStyles.regular, rowStyles.bold, rowStyles.shrinking]}
              >
                {label}
              </Text>
            </ComposerButton>
          ))}
        </View>
      )}
      {activeFlags.map((flag) => (
        <ActiveRunChip key={flag.key} flag={flag} withFeedback={withFeedback} />
      ))}
    </>
  );
}

/**
 * The row reads from left to right as label, detail, update count, latest update and action. The
 * parts that depend on optional fields drop out on their own, and each press goes through
 * withFeedback.
 */
function ActiveRunChip(props: { flag: AgentInputActiveFlag; withFeedback: WithFeedback }) {
  const { flag, withFeedback } = props;
  // Only an undefined count hides the updates button. A count of 0 still shows it, labelled "Show
  // 0 run updates", and 1 gives "Show 1 run update". Without a press handler the count stays
  // visible but disabled.
  const { updatesCount: count, actionLabel } = flag;
  const { colors } = useAgentUiTheme();
  const text = useComposerText();
  // A nested style array, which React Native flattens, so it can be placed inside other arrays
  // below.
  const small = [text.secondary, rowStyles.small];
  const button = [styles.button, { backgroundColor: colors.surfaceSelected }];
  // One element used in two places, which React allows because elements are plain descriptions. It
  // is decoration, so screen readers skip it.
  const separator = (
    <Text aria-hidden style={small}>
      ·
    </Text>
  );
  // Built once for both branches below, so the text looks the same whether or not it can be
  // pressed. An empty string counts as no update yet and shows "Starting run…", which is why this
  // uses || and not ??.
  const latestUpdate = (
    <Text numberOfLines={1} aria-label={flag.latestUpdateAccessibilityLabel} style={small}>
      {flag.latestUpdate || "Starting run…"}
    </Text>
  );
  // The flag's key is made fit for an element id: "run:1/a" gives "agent-active-flag-run-1-a". The
  // action button at the end needs both a handler and a label that is not empty. An icon replaces
  // the visible text, but the label still names the button.
  return (
    <View
      id={`agent-active-flag-${identifierSafeKey(flag.key)}`}
      style={[rowStyles.line, styles.run, { backgroundColor: colors.surface }]}
    >
      <Text numberOfLines={1} style={[text.primary, styles.runLabel]}>
        {flag.label}
      </Text>
      {flag.detail ? (
        <Text numberOfLines={1} style={[small, rowStyles.shrinking]}>
          {flag.detail}
        </Text>
      ) : null}
      {separator}
      {count !== undefined && (
        <ComposerButton
          label={`Show ${count} run ${count === 1 ? "update" : "updates"}`}
          disabled={!flag.onUpdatesPress}
          hitSlop={6}
          onPress={withFeedback(flag.onUpdatesPress)}
          style={[button, styles.updates]}
        >
          {flag.updatesIcon}
          <Text style={[small, rowStyles.digits]}>{count}</Text>
        </ComposerButton>
      )}
      {separator}
      {flag.onLatestUpdatePress ? (
        <ControlPressable
          role="button"
          aria-label={flag.latestUpdateAccessibilityLabel}
          onPress={withFeedback(flag.onLatestUpdatePress)}
          style={styles.latest}
        >
          {latestUpdate}
        </ControlPressable>
      ) : (
        <View style={styles.latest}>{latestUpdate}</View>
      )}
      {flag.onAction && actionLabel ? (
        <ComposerButton
          label={actionLabel}
          hitSlop={6}
          onPress={withFeedback(flag.onAction)}
          style={[button, styles.action]}
        >
          {flag.actionIcon ?? (
            <Text numberOfLines={1} style={[text.accent, rowStyles.small, rowStyles.bold]}>
              {actionLabel}
            </Text>
          )}
        </ComposerButton>
      ) : null}
    </View>
  );
}

/**
 * The latest update takes all the width that is left, which keeps the action button at the row's
 * far end, and the run label shrinks when space is short.
 */
const styles = StyleSheet.create({
  context: { gap: 4, padding: 4, marginBottom: 6, borderRadius: 12 },
  contextChip: { height: 32, maxWidth: "100%", gap: 6, paddingHorizontal: 10, borderRadius: 16 },
  run: { minHeight: 32, marginBottom: 4, paddingHorizontal: 8, borderRadius: 6 },
  runLabel: { fontSize: 12, fontWeight: "700", flexShrink: 1 },
  button: { minHeight: 24, borderRadius: 4 },
  updates: { minWidth: 38, gap: 4, paddingHorizontal: 6 },
  latest: { flex: 1, minHeight: 24, justifyContent: "center" },
  action: { width: 30 },
});
