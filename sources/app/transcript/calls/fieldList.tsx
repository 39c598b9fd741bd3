/*
 * Lays out input fields in one column, in the order given. The shape of each field decides its
 * place: a short name with a single line of text forms a row, and the rest stack the name above an
 * indented block with a border. Only a command of several lines goes to CommandLines; a command of
 * one line is drawn like other text.
 */
import { useCodeStyle } from "@zanvo/zoda/agentChat";
import { OrderedText } from "@zanvo/zoda/agentTools/disclosures/commandText";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";
import { byPosition } from "../markdown/nodeParts";
import { CommandLines } from "./commandLines";
import type { InputField } from "./inputFields";

const LONGEST_NAME_BESIDE = 16;

/** A tool's input: a short value beside its name, and lines of text as a block below it. */
export function FieldList({
  fields,
  shownLines = fields.flatMap(({ text }) => text?.split("\n") ?? []).length,
}: {
  /**
   * The default for shownLines is counted from these: the texts "a\nb" and "c" give 3, and a null
   * text adds nothing.
   */
  readonly fields: readonly InputField[];
  /** See `CommandLines`. */
  readonly shownLines?: number;
}): ReactElement {
  const palette = useZodaTheme();
  const code = [useCodeStyle(), styles.text];
  const name = [code, { color: palette.muted }];
  const block = [styles.block, { borderLeftColor: palette.borderStrong }];
  return (
    <View style={styles.list}>
      {byPosition(fields, (field) => {
        // The sentence stands in for null only, so an empty text stays empty.
        const text = field.text ?? "This value is nested too deeply to be shown.";
        // A name of 16 characters still stands beside its value and one of 17 goes above it, while
        // a line break stacks them whatever the name's length.
        const isBlock = text.includes("\n") || field.name.length > LONGEST_NAME_BESIDE;
        return (
          <View style={isBlock ? styles.column : styles.row}>
            {field.name !== "" && (
              <Text selectable style={name}>
                {field.name}
              </Text>
            )}
            {field.isCommand && text.includes("\n") ? (
              <View style={block}>
                <CommandLines text={text} shownLines={shownLines} />
              </View>
            ) : (
              <Text
                selectable
                style={[code, { color: palette.text }, isBlock ? block : styles.besideName]}
              >
                <OrderedText text={text} />
              </Text>
            )}
          </View>
        );
      })}
    </View>
  );
}

const styles = StyleSheet.create({
  list: { gap: SPACING.sm },
  row: { flexDirection: "row", gap: SPACING.md },
  column: { gap: SPACING.xs },
  text: { fontSize: 12.5, lineHeight: 19 },
  besideName: { flex: 1, minWidth: 0 },
  block: { paddingLeft: SPACING.m, borderLeftWidth: 2 },
});
