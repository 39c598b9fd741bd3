/** The composer's panel: the rows above the input, and the input with its buttons. */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { useAgentUiTheme } from "../runtime/agentUiTheme";
import { MultiTextInput, type MultiTextInputProps } from "../shared/multiTextInput";
import { StatusDot } from "./chrome/statusDot";
import { AttachButton, ExpandToggle, SendButton } from "./composerButtons";
import { useComposerText } from "./composerPrimitives";
import type { AgentInputLabels, AgentInputProps } from "./composerTypes";
import { AttachmentTray } from "./rows/attachmentTray";
import { rowStyles } from "./rows/rowStyles";
import { SelectedFlags } from "./rows/selectedFlags";
import { type Arrangement, INPUT_PADDING, MAX_INPUT_HEIGHT } from "./useArrangement";
import type { SendControl } from "./useSendControl";

/**
 * The panel keeps no state of its own. The layout decisions arrive ready-made in arrangement, and
 * presses that would change them go back through the callbacks.
 */
export interface ComposerPanelProps {
  readonly composer: AgentInputProps;
  readonly labels: AgentInputLabels;
  readonly arrangement: Arrangement;
  readonly send: SendControl;
  /**
   * Spread first into the inputs below, so the padding, text size and maxHeight set here win over
   * values of the same name.
   */
  readonly input: MultiTextInputProps;
  /** Stands inside the panel in the active compact layout. */
  readonly compactChromeRow: ReactNode;
  readonly onToggleExpanded: () => void;
  readonly onPreviewImage: (uri: string) => void;
}

/**
 * Creates the two buttons once and then places them by arrangement: inside the input row, in a row
 * of their own when stacked, or, for a field layout in the active compact form, the send button
 * alone beside the chrome row. While a loop editor is present the input row leaves out its text
 * input, since the same input props go to the one handed to SelectedFlags. If the panel is also
 * stacked, that row would have neither input nor buttons, so it is dropped altogether.
 */
export function ComposerPanel(props: ComposerPanelProps): ReactElement {
  const { composer, labels, arrangement, input } = props;
  const { fieldLayout, loopEditor } = composer;
  // compactActive picks between two compact forms: the inactive one shows the host's
  // collapsedAccessory in the input row, the active one shows the chrome row underneath.
  const { stacked, compact, compactActive } = arrangement;
  const { colors, dark } = useAgentUiTheme();
  const attachButton = <AttachButton composer={composer} labels={labels} />;
  const sendButton = <SendButton composer={composer} labels={labels} control={props.send} />;
  // A form field has no room in its look for buttons beside the text, so both flags must be false
  // for them to flank the input.
  const buttonsInInputRow = !stacked && !fieldLayout;
  const padding = { paddingTop: INPUT_PADDING, paddingBottom: INPUT_PADDING };
  // A field sets its own type size and goes without the vertical padding. The loop flag's input
  // does not use this value and keeps the padding in both looks.
  const look = fieldLayout ? { lineHeight: 17, fontSize: composer.fieldFontSize } : padding;

  return (
    <View
      id="agent-composer-panel"
      style={[
        styles.panel,
        { backgroundColor: colors.surfaceHigh, borderColor: colors.border },
        compact && !composer.borderless && styles.edged,
        !dark && !compact && !composer.borderless && !fieldLayout && styles.lifted,
        fieldLayout && styles.fieldPanel,
      ]}
    >
      <AttachmentTray {...composer} onPreviewImage={props.onPreviewImage} />
      <SelectedFlags
        flags={composer.selectedFlags}
        onRemove={composer.onRemoveSelectedFlag}
        loopEditor={loopEditor}
        loopInput={<MultiTextInput {...input} {...padding} maxHeight={MAX_INPUT_HEIGHT} />}
      />
      {composer.isMicActive &&
        (composer.renderListeningIndicator?.() ?? <ListeningRow label={labels.listening} />)}
      {!(stacked && loopEditor) && (
        <View id="agent-composer-input-row" style={inputRowStyle(composer, arrangement)}>
          {buttonsInInputRow && attachButton}
          {!loopEditor && (
            <View
              style={[
                styles.input,
                !fieldLayout && styles.insetInput,
                arrangement.expandable && styles.besideToggle,
              ]}
            >
              <MultiTextInput {...input} {...look} maxHeight={arrangement.maxInputHeight} />
              {arrangement.expandable && (
                <ExpandToggle expanded={arrangement.expanded} onPress={props.onToggleExpanded} />
              )}
            </View>
          )}
          {compact && !compactActive && composer.collapsedAccessory}
          {buttonsInInputRow && sendButton}
        </View>
      )}
      {stacked && (
        <View style={[styles.row, styles.actions]}>
          {attachButton}
          {sendButton}
        </View>
      )}
      {compactActive && (
        <View testID="compact-composer-controls" style={styles.row}>
          <View style={styles.input}>{props.compactChromeRow}</View>
          {fieldLayout && sendButton}
        </View>
      )}
    </View>
  );
}

/**
 * Later entries override earlier ones, so the order matters. With minHeight 50 the row is at least
 * 50 high, or 68 in the active compact layout; a field layout comes last and brings either back to
 * 0. The default of 34 applies only when the host leaves minHeight undefined.
 */
function inputRowStyle({ minHeight = 34, fieldLayout }: AgentInputProps, arrangement: Arrangement) {
  return [
    styles.row,
    { minHeight: arrangement.compactActive ? 68 : minHeight },
    arrangement.welcome && styles.welcomeRow,
    fieldLayout && styles.fieldRow,
  ];
}

/**
 * Shown while the mic is active if the host has no indicator renderer or its renderer returns null
 * or undefined. A renderer that returns false suppresses this row too, because the fallback is
 * chosen with ??.
 */
function ListeningRow({ label }: { readonly label: string }): ReactElement {
  const text = useComposerText();
  return (
    <View role="status" style={[rowStyles.inset, rowStyles.line]}>
      <StatusDot color={text.accent.color} isPulsing size={8} />
      <Text style={[text.secondary, rowStyles.regular]}>{label}</Text>
    </View>
  );
}

/**
 * The panel applies these in the order panel, edged, lifted, fieldPanel, so a field's zero border,
 * radius and padding win over the base. The zero minWidth on input lets long text shrink with the
 * row and not push the buttons out, and besideToggle reserves 24 at the right for the expand
 * toggle.
 */
const styles = StyleSheet.create({
  panel: { borderRadius: 8, paddingVertical: 4 },
  edged: { borderWidth: 1, borderRadius: 10 },
  // A light theme's fill is nearly the colour of the page.
  lifted: { boxShadow: "0 1px 4px rgba(0, 0, 0, 0.2)" },
  fieldPanel: { borderWidth: 0, borderRadius: 0, paddingVertical: 0 },
  row: { flexDirection: "row", alignItems: "center", paddingLeft: 4, paddingRight: 8, gap: 4 },
  welcomeRow: { justifyContent: "center", paddingLeft: 0, paddingRight: 0 },
  fieldRow: { minHeight: 0, paddingLeft: 0, paddingRight: 0 },
  actions: { minHeight: 38 },
  input: { flex: 1, minWidth: 0 },
  insetInput: { marginHorizontal: 8 },
  besideToggle: { paddingRight: 24 },
});

export { styles as composerPanelStyles };
