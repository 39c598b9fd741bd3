/** The row under the input: the pills that open the pickers, the token usage and the context ring. */
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { type ReactElement, type ReactNode, useRef } from "react";
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from "react-native";
import { formatTokens } from "../../messages/formatTokens";
import { useAgentUiTheme } from "../../runtime/agentUiTheme";
import { ComposerButton, useComposerText } from "../composerPrimitives";
import {
  type AgentModeOption,
  type ChromePickerTarget,
  type ChromePillControls,
  isUnguardedPermissionMode,
} from "../pickers/pickerTypes";
import { measureWindowRectangle } from "../windowRectangle";
import { CompactionRing } from "./compactionRing";
import { findReasoningEffort, ReasoningBars } from "./reasoningBars";
import { StatusDot } from "./statusDot";

/** For hosts that render their own chrome row. */
export const measureChromePillAnchor = measureWindowRectangle;

export interface ComposerChromeRowProps extends Partial<ChromePillControls> {
  /**
   * Its presence alone is enough to show the model pill, even without a model mode.
   */
  readonly connectionStatus?: {
    readonly dotColor: string;
    readonly isPulsing?: boolean;
    /** Stands in for a missing model name. */
    readonly text?: string;
  };
  readonly modelMode?: { readonly name: string } | null;
  readonly permissionMode?: AgentModeOption | null;
  /**
   * Turns the mode's name and key into the pill's text. The accessible label keeps the plain name.
   */
  readonly withSandboxSuffix?: (name: string, key: string) => string;
  /** Passed on to a host's own row; this one does not show it. */
  readonly isSandboxedYoloMode?: boolean;
  readonly reasoningEffort?: string | null;
  readonly showReasoning?: boolean;
  /**
   * This flag and the two below count as false when left out, which disables the pill but does not
   * hide it.
   */
  readonly canChangeModel?: boolean;
  readonly canChangeReasoning?: boolean;
  readonly canChangePermission?: boolean;
  /**
   * Does not keep the row alive on its own: with nothing else to show, the row is null and this is
   * not drawn.
   */
  readonly gitStatus?: ReactNode;
  readonly sessionTokens?: number;
  /**
   * A missing or negative value hides the ring; 0 still shows it.
   */
  readonly compactionPercent?: number;
  readonly onLightInteraction?: () => void;
}

/**
 * The rest props gather the pill callbacks, `openPill` and `onLightInteraction`, and go to each
 * pill as one object.
 */
export function ComposerChromeRow({
  connectionStatus,
  modelMode,
  permissionMode,
  withSandboxSuffix,
  reasoningEffort,
  showReasoning,
  canChangeModel,
  canChangeReasoning,
  canChangePermission,
  gitStatus,
  sessionTokens,
  compactionPercent = -1,
  ...controls
}: ComposerChromeRowProps): ReactElement | null {
  const { colors } = useAgentUiTheme();
  const text = useComposerText();
  // Windows under 480 wide get the tighter gap, both between the pills and between the parts of
  // the row.
  const gap = useWindowSize().width < 480 ? 3 : 10;

  const showsModel = Boolean(modelMode || connectionStatus);
  const showsPermission = permissionMode && permissionMode.key !== "default";
  const showsRing = compactionPercent >= 0;
  // A falsy result hides the usage box.
  const tokens = formatTokens(sessionTokens);
  // The hooks above have all run by now, so this early return keeps their order the same on each
  // render.
  if (!showsModel && !showReasoning && !showsPermission && !showsRing && !tokens) return null;

  // A missing effort is shown as medium, in the text and the bars alike.
  const effort = reasoningEffort ?? "medium";
  // "xhigh" shows as "Extra High" and has "extra high" in its accessible label. An effort outside
  // the table shows its own key, and its bars stay unfilled.
  const effortName = findReasoningEffort(effort)?.name ?? effort;
  return (
    <View style={[styles.row, { gap }]}>
      <View style={[styles.pills, { gap }]}>
        {showsModel && (
          <Pill
            controls={controls}
            target="model"
            label={`Model: ${modelMode?.name || "default"}`}
            text={modelMode?.name || connectionStatus?.text || "model"}
            canChange={canChangeModel}
            style={styles.shrinking}
          >
            {connectionStatus && (
              <StatusDot color={connectionStatus.dotColor} isPulsing={connectionStatus.isPulsing} />
            )}
          </Pill>
        )}
        {showReasoning && (
          <Pill
            controls={controls}
            target="reasoning"
            label={`Reasoning effort: ${effortName.toLowerCase()}`}
            text={effortName}
            canChange={canChangeReasoning}
            style={!(canChangeReasoning && controls.onPillPress) && styles.dimmed}
          >
            <ReasoningBars effort={effort} color={text.secondary.color} />
          </Pill>
        )}
        {showsPermission && (
          <Pill
            controls={controls}
            target="permission"
            label={`Permission mode: ${permissionMode.name || "ask"}`}
            text={
              withSandboxSuffix?.(permissionMode.name, permissionMode.key) ?? permissionMode.name
            }
            isWarning={isUnguardedPermissionMode(permissionMode.key)}
            canChange={canChangePermission}
          >
            {permissionMode.mark}
          </Pill>
        )}
      </View>
      {gitStatus}
      <View style={styles.spacer} />
      {tokens && (
        <View
          accessible
          role="img"
          aria-label={`Session usage: ${tokens} tokens`}
          style={[styles.usage, { backgroundColor: colors.surfacePressed }]}
        >
          <Text numberOfLines={1} style={[styles.usageText, text.secondary]}>
            {tokens} tok
          </Text>
        </View>
      )}
      {showsRing && <CompactionRing percent={compactionPercent} size={20} hideLabel />}
    </View>
  );
}

interface PillProps {
  readonly controls: Partial<ChromePillControls> & { readonly onLightInteraction?: () => void };
  readonly target: ChromePickerTarget;
  readonly label: string;
  readonly text: string;
  readonly isWarning?: boolean;
  /**
   * Needed for a press but not sufficient: without `onPillPress` the pill is disabled too.
   */
  readonly canChange?: boolean;
  readonly style?: StyleProp<ViewStyle>;
  /** An icon or the like, drawn before the text. */
  readonly children: ReactNode;
}

/**
 * Draws one pill and reports its layout and presses under its `target`, so one set of callbacks
 * can serve all the pills.
 */
function Pill({
  controls: { openPill, onPillPress, onPillLayout, onLightInteraction },
  target,
  label,
  text,
  isWarning = false,
  canChange,
  style,
  children,
}: PillProps): ReactElement {
  const view = useRef<View>(null);
  const { secondary, warning } = useComposerText();
  // `openPill` is compared with one target per pill, so at most one pill of the row is drawn as
  // open.
  const isOpen = openPill === target;

  function press(): void {
    // Read once, so the measured view and the one handed to the host are the same even if the ref
    // changes before the measurement answers.
    const trigger = view.current;
    // Runs before the measurement, so this callback does not wait for it.
    onLightInteraction?.();
    // A falsy result must not swallow the press: the host is then still called, with undefined in
    // place of the anchor.
    if (!measureChromePillAnchor(trigger, (anchor) => onPillPress?.(target, anchor, trigger))) {
      onPillPress?.(target, undefined, trigger);
    }
  }

  return (
    <ComposerButton
      ref={view}
      label={`${label}. Tap to change.`}
      aria-expanded={isOpen}
      disabled={!(canChange && onPillPress)}
      hitSlop={{ top: 6, bottom: 6, left: 4, right: 4 }}
      onPress={press}
      onLayout={(event) => onPillLayout?.(target, event.nativeEvent.layout)}
      style={[styles.pill, isOpen && styles.open, style]}
    >
      {children}
      <Text numberOfLines={1} style={[styles.pillText, isWarning ? warning : secondary]}>
        {text}
      </Text>
    </ComposerButton>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: "row", alignItems: "center", minHeight: 28 },
  pills: { flexDirection: "row", alignItems: "center", flexShrink: 1 },
  pill: { minHeight: 26, gap: 6, paddingHorizontal: 6, borderRadius: 6 },
  pillText: { fontSize: 12, lineHeight: 14, flexShrink: 1 },
  shrinking: { flexShrink: 1 },
  open: { backgroundColor: "rgba(255,255,255,0.045)" },
  dimmed: { opacity: 0.48 },
  spacer: { flexGrow: 1 },
  usage: { borderRadius: 6, paddingHorizontal: 6, paddingVertical: 3 },
  usageText: { fontSize: 11 },
});

export { styles as composerChromeRowStyles };
