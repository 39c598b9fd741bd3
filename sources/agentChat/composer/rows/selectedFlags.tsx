/** The chips of the flags that the next message is sent with. */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, Text, TextInput, View } from "react-native";
import { ComposerButton, useComposerText } from "../composerPrimitives";
import type { AgentInputLoopEditor, AgentInputSelectedFlag } from "../composerTypes";
import { identifierSafeKey, rowStyles } from "./rowStyles";

/**
 * Compared with the whole `flag.key`, so only the flag with exactly this key can turn its chip
 * into a loop editor.
 */
const LOOP_FLAG_KEY = "zanvo:/loop";

export interface SelectedFlagsProps {
  readonly flags?: readonly AgentInputSelectedFlag[];
  /**
   * Receives the key of the flag whose button was pressed. Without it the chips carry no remove
   * button at all.
   */
  readonly onRemove?: (key: string) => void;
  /**
   * Has an effect only while `flags` contains the loop flag; on its own it renders nothing.
   */
  readonly loopEditor?: AgentInputLoopEditor;
  /** The composer's text input, which the loop flag takes into its chip. */
  readonly loopInput: ReactNode;
}

export function SelectedFlags({ flags, ...props }: SelectedFlagsProps): ReactElement | null {
  // A missing list and an empty one both give null, so no empty inset row takes up space in the
  // composer.
  if (!flags?.length) return null;
  return (
    <View style={[rowStyles.inset, rowStyles.wrapping]}>
      {flags.map((flag) => (
        <FlagChip key={flag.key} flag={flag} {...props} />
      ))}
    </View>
  );
}

/**
 * Gets the loop props whichever flag it shows and decides by the key whether they concern it.
 */
function FlagChip(props: SelectedFlagsProps & { readonly flag: AgentInputSelectedFlag }) {
  const { flag, onRemove } = props;
  const text = useComposerText();
  // Undefined for other flags, and also for the loop flag while there is no editor. This one value
  // switches the whole chip: with it the chip takes the full width and shows the count field, the
  // text input and a possible error; without it the chip stays narrow and shows `flag.detail`.
  const loop = flag.key === LOOP_FLAG_KEY ? props.loopEditor : undefined;
  return (
    <View
      id={`agent-selected-flag-${identifierSafeKey(flag.key)}`}
      style={[
        styles.chip,
        flag.owner === "provider" ? styles.providerTint : styles.ownTint,
        loop && styles.loopChip,
      ]}
    >
      <View style={rowStyles.line}>
        <Text numberOfLines={1} style={[text.primary, styles.label]}>
          {flag.label}
        </Text>
        {loop && <LoopCountField {...loop} />}
        {!loop && flag.detail ? (
          <Text numberOfLines={1} style={[text.secondary, rowStyles.small, rowStyles.shrinking]}>
            {flag.detail}
          </Text>
        ) : null}
        {onRemove && (
          <ComposerButton
            label={`Remove ${flag.label}`}
            hitSlop={8}
            onPress={() => onRemove(flag.key)}
            style={styles.remove}
          >
            <Text style={[text.secondary, rowStyles.regular]}>x</Text>
          </ComposerButton>
        )}
      </View>
      {loop && props.loopInput}
      {loop?.error ? (
        <Text role="alert" style={[text.danger, rowStyles.small]}>
          {loop.error}
        </Text>
      ) : null}
    </View>
  );
}

/**
 * Holds no state of its own: it shows `count` as given and reports each edit as raw text.
 * `maxLength` bounds the number of characters, not the value, so "999" still reaches
 * `onCountChange`. Any `error` turns the digits to the danger colour.
 */
function LoopCountField({ count, onCountChange, error }: AgentInputLoopEditor): ReactElement {
  const text = useComposerText();
  return (
    <TextInput
      aria-label="Loop count"
      accessibilityHint="Enter a whole number from 1 to 200"
      value={count}
      onChangeText={onCountChange}
      inputMode="numeric"
      maxLength={3}
      selectTextOnFocus
      style={[error ? text.danger : text.primary, rowStyles.digits, styles.count]}
    />
  );
}

/**
 * Later entries of a style array win, so `loopChip` has to follow `chip` for its full width to
 * replace the cap of 260. The automatic left margin of `remove` takes up the free space before the
 * button.
 */
const styles = StyleSheet.create({
  chip: {
    minHeight: 26,
    maxWidth: 260,
    flexShrink: 1,
    justifyContent: "center",
    paddingHorizontal: 8,
    borderWidth: 1,
    borderRadius: 6,
  },
  providerTint: {
    backgroundColor: "rgba(251, 191, 36, 0.10)",
    borderColor: "rgba(251, 191, 36, 0.34)",
  },
  ownTint: { backgroundColor: "rgba(12, 123, 236, 0.12)", borderColor: "rgba(12, 123, 236, 0.38)" },
  loopChip: { width: "100%", maxWidth: "100%", paddingVertical: 5 },
  label: { fontSize: 13, fontWeight: "700", flexShrink: 1 },
  count: {
    width: 34,
    height: 22,
    padding: 0,
    borderRadius: 4,
    fontSize: 12,
    textAlign: "center",
    backgroundColor: "rgba(12, 123, 236, 0.16)",
  },
  remove: { width: 18, height: 18, borderRadius: 9, marginLeft: "auto" },
});
