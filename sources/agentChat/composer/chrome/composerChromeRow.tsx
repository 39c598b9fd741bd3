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
  readonly connectionStatus?: {
    readonly dotColor: string;
    readonly isPulsing?: boolean;
    /** Stands in for a missing model name. */
    readonly text?: string;
  };
  readonly modelMode?: { readonly name: string } | null;
  readonly permissionMode?: AgentModeOption | null;
  readonly withSandboxSuffix?: (name: string, key: string) => string;
  /** Passed on to a host's own row; this one does not show it. */
  readonly isSandboxedYoloMode?: boolean;
  readonly reasoningEffort?: string | null;
  readonly showReasoning?: boolean;
  readonly canChangeModel?: boolean;
  readonly canChangeReasoning?: boolean;
  readonly canChangePermission?: boolean;
  readonly gitStatus?: ReactNode;
  readonly sessionTokens?: number;
  readonly compactionPercent?: number;
  readonly onLightInteraction?: () => void;
}

export function ComposerChromeRow(props: ComposerChromeRowProps): ReactElement | null {
  const { permissionMode, compactionPercent = -1 } = props;
  const { colors } = useAgentUiTheme();
  const text = useComposerText();
  const gap = useWindowSize().width < 480 ? 3 : 10;

  const showsModel = Boolean(props.modelMode || props.connectionStatus);
  const showsPermission = permissionMode && permissionMode.key !== "default";
  const showsRing = compactionPercent >= 0;
  const tokens = formatTokens(props.sessionTokens);
  if (!showsModel && !props.showReasoning && !showsPermission && !showsRing && !tokens) return null;

  return (
    <View style={[styles.row, { gap }]}>
      <View style={[styles.pills, { gap }]}>
        {showsModel && <ModelPill {...props} />}
        {props.showReasoning && <ReasoningPill {...props} />}
        {showsPermission && <PermissionPill row={props} mode={permissionMode} />}
      </View>
      {props.gitStatus}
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

function ModelPill(row: ComposerChromeRowProps): ReactElement {
  const { modelMode, connectionStatus: status } = row;
  const text = useComposerText();
  return (
    <Pill
      row={row}
      target="model"
      label={`Model: ${modelMode?.name || "default"}`}
      canChange={row.canChangeModel}
      style={styles.shrinking}
    >
      {status && <StatusDot color={status.dotColor} isPulsing={status.isPulsing} />}
      <Text numberOfLines={1} style={[styles.pillText, text.secondary]}>
        {modelMode?.name || status?.text || "model"}
      </Text>
    </Pill>
  );
}

function ReasoningPill(row: ComposerChromeRowProps): ReactElement {
  const text = useComposerText();
  const effort = row.reasoningEffort ?? "medium";
  const name = findReasoningEffort(effort)?.name ?? effort;
  return (
    <Pill
      row={row}
      target="reasoning"
      label={`Reasoning effort: ${name.toLowerCase()}`}
      canChange={row.canChangeReasoning}
      style={!(row.canChangeReasoning && row.onPillPress) && styles.dimmed}
    >
      <ReasoningBars effort={effort} color={text.secondary.color} />
      <Text numberOfLines={1} style={[styles.pillText, text.secondary]}>
        {name}
      </Text>
    </Pill>
  );
}

function PermissionPill({ row, mode }: { row: ComposerChromeRowProps; mode: AgentModeOption }) {
  const text = useComposerText();
  const tone = isUnguardedPermissionMode(mode.key) ? text.warning : text.secondary;
  return (
    <Pill
      row={row}
      target="permission"
      label={`Permission mode: ${mode.name || "ask"}`}
      canChange={row.canChangePermission}
    >
      {mode.mark}
      <Text numberOfLines={1} style={[styles.pillText, tone]}>
        {row.withSandboxSuffix?.(mode.name, mode.key) ?? mode.name}
      </Text>
    </Pill>
  );
}

interface PillProps {
  readonly row: ComposerChromeRowProps;
  readonly target: ChromePickerTarget;
  readonly label: string;
  readonly canChange?: boolean;
  readonly style?: StyleProp<ViewStyle>;
  readonly children: ReactNode;
}

function Pill({ row, target, label, canChange, style, children }: PillProps): ReactElement {
  const view = useRef<View>(null);
  const isOpen = row.openPill === target;

  function press(): void {
    const trigger = view.current;
    row.onLightInteraction?.();
    if (!measureChromePillAnchor(trigger, (anchor) => row.onPillPress?.(target, anchor, trigger))) {
      row.onPillPress?.(target, undefined, trigger);
    }
  }

  return (
    <ComposerButton
      ref={view}
      label={`${label}. Tap to change.`}
      aria-expanded={isOpen}
      disabled={!(canChange && row.onPillPress)}
      hitSlop={{ top: 6, bottom: 6, left: 4, right: 4 }}
      onPress={press}
      onLayout={(event) => row.onPillLayout?.(target, event.nativeEvent.layout)}
      style={[styles.pill, isOpen && styles.open, style]}
    >
      {children}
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
