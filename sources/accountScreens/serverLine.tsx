/*
 * Shows which server an account belongs to and lets the user edit its URL in place. The parent
 * owns the URL and hears of every keystroke, while the component itself only remembers whether the
 * input is open. Closing the input therefore saves nothing and restores nothing: the text shown
 * next is simply the parent's current value, shortened for reading.
 */
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Button, ControlGlyph, InlineInput } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { BUTTON_PADDING_X } from "@zanvo/zoda/ui/tokens/controlMetrics";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES } from "@zanvo/zoda/ui/tokens/typeScale";
import { type ReactElement, useState } from "react";
import { StyleSheet, View } from "react-native";

export interface ServerLineProps {
  readonly value?: string;
  readonly onChange: (serverUrl: string) => void;
  /** Names the kind of server. */
  readonly label?: string;
  /**
   * If false, only the icon and the label are shown, without the URL or a button.
   */
  readonly editable?: boolean;
}

/** Shows the account server on one line. If editable, "Change" turns it into an input. */
export function ServerLine({
  value = "",
  onChange,
  label = "Zanvo server",
  editable = true,
}: ServerLineProps): ReactElement {
  const { muted, accent } = useZodaTheme();
  const [isEditing, setIsEditing] = useState(false);
  // Runs on blur and on Enter, so leaving the input in either way returns to the text.
  const stopEditing = (): void => setIsEditing(false);
  return (
    <View style={styles.line}>
      <ControlGlyph name="server" size={15} color={muted} />
      <ControlText size={FONT_SIZES.sm} color={muted} style={styles.label}>
        {label}
      </ControlText>
      {editable && isEditing && (
        <View style={[styles.input, { borderBottomColor: accent }]}>
          <InlineInput
            autoFocus
            value={value}
            onChangeText={onChange}
            onBlur={stopEditing}
            onSubmitEditing={stopEditing}
            autoCapitalize="none"
            autoCorrect={false}
            keyboardType="url"
            placeholder="https://your-server"
            accessibilityLabel="Server URL"
          />
        </View>
      )}
      {editable && !isEditing && (
        <View style={styles.server}>
          <ControlText size={FONT_SIZES.sm} numberOfLines={1} style={styles.serverText}>
            {serverText(value)}
          </ControlText>
          <Button
            label="Change"
            variant="link"
            size="sm"
            accessibilityLabel="Edit server URL"
            onPress={() => setIsEditing(true)}
            style={styles.change}
          />
        </View>
      )}
    </View>
  );
}

/**
 * Shortens a URL for display only; the input keeps showing the full value.
 */
function serverText(serverUrl: string): string {
  return serverUrl.replace(/^https?:\/\//, "").replace(/\/$/, "") || "this server";
}

const styles = StyleSheet.create({
  // Content that does not fit beside the label wraps below it, still right-aligned.
  line: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    gap: SPACING.sm,
    minHeight: 44,
    marginTop: SPACING.sm,
  },
  label: { flexShrink: 1 },
  input: { minWidth: 160, flexGrow: 1, flexShrink: 1, borderBottomWidth: 1 },
  server: {
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "flex-end",
    flexGrow: 1,
    flexShrink: 1,
    minWidth: 0,
  },
  serverText: { flexShrink: 1 },
  // Cancels the button's padding, so that its label aligns with the line's right edge.
  change: { marginRight: -BUTTON_PADDING_X.sm },
});
