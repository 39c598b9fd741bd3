/*
 * Renders a centred status page: an icon, a heading, and below them whichever optional texts,
 * children and actions the caller passes. The caller supplies the content and the press handlers;
 * the one thing kept here is whether the technical details are unfolded. The order on the page is
 * fixed, with the caller's children between the explanation and the buttons, and the quiet line
 * last.
 */
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Button, FormButtonScope } from "@zanvo/zoda/ui/controls/uiKit";
import { ZanvoIcon } from "@zanvo/zoda/ui/icons/productIcon";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import { type ReactElement, type ReactNode, useState } from "react";
import { StyleSheet, Text, View } from "react-native";

/**
 * These properties are spread onto the button as they are, so their names must match the button's
 * own. The variant and style are set after the spread and therefore win.
 */
export interface StatusScreenAction {
  readonly label: string;
  readonly onPress: () => void;
  readonly disabled?: boolean;
  readonly accessibilityLabel?: string;
  readonly testID?: string;
}

export interface StatusScreenProps {
  readonly icon: string;
  readonly title: string;
  /**
   * The explanation under the title, always visible when given. It is not the same as details,
   * which starts folded.
   */
  readonly detail?: string;
  readonly primary?: StatusScreenAction & { readonly loading?: boolean };
  readonly secondary?: StatusScreenAction;
  /** A small line under everything else. */
  readonly quiet?: string;
  /** Technical text, hidden until it is asked for. */
  readonly details?: string;
  /**
   * Placed above the buttons, so that the actions stay below any extra content.
   */
  readonly children?: ReactNode;
  readonly testID?: string;
}

export function StatusScreen({
  icon,
  title,
  detail,
  primary,
  secondary,
  quiet,
  details,
  children,
  testID,
}: StatusScreenProps): ReactElement {
  const { accent, textBright, muted, textFaint } = useZodaTheme();
  // Starts folded on each mount. New details text on a mounted screen does not fold it again.
  const [expanded, setExpanded] = useState(false);
  // Optional texts are tested with a ternary that yields null. With && an empty string would
  // itself become a child of the View, and React Native does not allow bare text there.
  return (
    <FormButtonScope>
      <View testID={testID} style={styles.column}>
        <View aria-hidden>
          <ZanvoIcon name={icon} size={30} color={accent} />
        </View>
        <Text role="heading" style={[styles.title, { color: textBright }]}>
          {title}
        </Text>
        {detail ? (
          <ControlText size={FONT_SIZES.base} color={muted} style={styles.detail}>
            {detail}
          </ControlText>
        ) : null}
        {children}
        {primary && <Button {...primary} variant="primary" style={styles.primary} />}
        {secondary && <Button {...secondary} variant="ghost" style={styles.centred} />}
        {details ? (
          <Button
            label={expanded ? "Hide details" : "Show details"}
            variant="ghost"
            size="sm"
            accessibilityState={{ expanded }}
            onPress={() => setExpanded(!expanded)}
            style={styles.centred}
          />
        ) : null}
        {details && expanded ? (
          <ControlText selectable size={FONT_SIZES.sm} color={muted} style={styles.details}>
            {details}
          </ControlText>
        ) : null}
        {quiet ? (
          <ControlText size={FONT_SIZES.sm} color={textFaint} style={styles.quiet}>
            {quiet}
          </ControlText>
        ) : null}
      </View>
    </FormButtonScope>
  );
}

/**
 * The column centres its children, so the primary button and the details need alignSelf: "stretch"
 * to fill the width, which is capped at 380.
 */
const styles = StyleSheet.create({
  column: {
    width: "100%",
    maxWidth: 380,
    alignSelf: "center",
    alignItems: "center",
    gap: SPACING.md,
  },
  title: { ...Typography.text(24, "semiBold"), textAlign: "center" },
  detail: { lineHeight: 22, textAlign: "center" },
  primary: { alignSelf: "stretch", marginTop: SPACING.sm },
  centred: { alignSelf: "center" },
  details: { alignSelf: "stretch" },
  quiet: { textAlign: "center" },
});
