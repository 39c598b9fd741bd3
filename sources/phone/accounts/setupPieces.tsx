/** Small components and helpers shared by the phone's setup screens. */
import { accountLastUsedLabel } from "@zanvo/zoda/accountScreens/accountNames";
import { DEFAULT_STANDALONE_SERVER_URL } from "@zanvo/zoda/authV3/account/serverConnectionDefaults";
import type { AccountProfileHeader } from "@zanvo/zoda/authV3/vault/profileRecords";
import {
  StartupCenter,
  ZanvoStartupLoadingIndicator,
} from "@zanvo/zoda/startupVisuals/startupVisuals";
import { Button, Chip, Field as KitField, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import type { ComponentProps, ReactElement } from "react";
import { StyleSheet, type TextInputProps, View } from "react-native";

export { encodeBase64Url as base64Url } from "@zanvo/zoda/lib/bytes";
export { messageOf } from "@zanvo/zoda/lib/messageOf";
export { ZanvoMark } from "@zanvo/zoda/startupVisuals/zanvoMark";
export { ConnectionIllustration } from "../pairing/connectionIllustration";

/**
 * Translates the setup screens' tone into the kit's: "error" becomes "danger". The test ID changes
 * with it, so tests can tell an error from a plain notice.
 */
export function SetupNotice({
  message,
  tone = "info",
}: {
  readonly message: string;
  readonly tone?: "info" | "error";
}): ReactElement {
  const isError = tone === "error";
  return (
    <View style={styles.wide}>
      <Notice
        title={message}
        tone={isError ? "danger" : "info"}
        testID={isError ? "mobile-pairing-error" : "mobile-pairing-notice"}
      />
    </View>
  );
}

/**
 * Leaves out `variant`, `size` and `style`, because each wrapper below fixes its own look. Those
 * are set after the spread, so they win over anything that arrives with the props.
 */
export interface SetupButtonProps
  extends Pick<
    ComponentProps<typeof Button>,
    "label" | "disabled" | "loading" | "trailingIcon" | "accessibilityLabel" | "aimedAt" | "testID"
  > {
  readonly onPress: () => void;
}

/**
 * The default label applies only when none is given; an empty string is kept.
 */
export function BackArrow({
  label = "Back",
  ...button
}: Omit<SetupButtonProps, "label"> & { readonly label?: string }): ReactElement {
  return (
    <Button
      {...button}
      label={label}
      variant="ghost"
      size="sm"
      icon="arrow-left"
      style={styles.centred}
    />
  );
}

export function PrimaryButton(button: SetupButtonProps): ReactElement {
  return <Button {...button} variant="solid" style={styles.wide} />;
}

/** A button for secondary actions and for going back. */
export function LinkButton(button: SetupButtonProps): ReactElement {
  return <Button {...button} variant="link" size="sm" style={styles.centred} />;
}

export function SecondaryButton(button: SetupButtonProps): ReactElement {
  return <Button {...button} variant="secondary" style={styles.wide} />;
}

export function Choice(choice: {
  readonly label: string;
  readonly active: boolean;
  readonly onPress: () => void;
}): ReactElement {
  return <Chip {...choice} />;
}

/**
 * `secure` is taken out of the spread and reaches the kit's field as `secureTextEntry`. Automatic
 * capitals are off because they would alter typed keys and addresses.
 */
export function Field({
  secure = false,
  ...field
}: {
  readonly label: string;
  readonly value: string;
  readonly onChangeText: (text: string) => void;
  readonly secure?: boolean;
  readonly keyboardType?: TextInputProps["keyboardType"];
}): ReactElement {
  return <KitField {...field} secureTextEntry={secure} autoCapitalize="none" />;
}

/** A full-screen loading indicator. */
export function Loading({ label }: { readonly label: string }): ReactElement {
  const { background } = useZodaTheme();
  return (
    <View style={[styles.screen, { backgroundColor: background }]}>
      <StartupCenter>
        <ZanvoStartupLoadingIndicator label={label} />
      </StartupCenter>
    </View>
  );
}

/** When a profile was last used, and where its account lives. */
export function profileLastUsedLabel(
  profile: Pick<
    AccountProfileHeader,
    "updatedAt" | "serverUrl" | "transportPreference" | "pairedMachine"
  >,
): string {
  // Empty parts are dropped before joining, so no separator is left hanging when one of them has
  // no text.
  return [accountLastUsedLabel(profile.updatedAt), accountPlace(profile)]
    .filter(Boolean)
    .join(" · ");
}

/**
 * The order of the checks matters: a WebRTC profile is described by its computer, and its server
 * address is never looked at.
 */
function accountPlace({
  serverUrl,
  transportPreference,
  pairedMachine,
}: Parameters<typeof profileLastUsedLabel>[0]): string {
  // `||` also catches a name that is empty after trimming, so "  " gives "Your computer", which
  // `??` would not do.
  if (transportPreference === "webrtc")
    return pairedMachine?.displayName?.trim() || "Your computer";
  // Compares the exact text, so another spelling of the same address falls through to the host
  // below.
  if (serverUrl === DEFAULT_STANDALONE_SERVER_URL) return "This phone";
  // `canParse` guards the constructor, which throws on malformed input. Text that cannot be
  // parsed, or whose host is empty, is shown unchanged. `host` includes a non-default port.
  return (URL.canParse(serverUrl) && new URL(serverUrl).host) || serverUrl;
}

const styles = StyleSheet.create({
  screen: { flex: 1 },
  wide: { alignSelf: "stretch" },
  centred: { alignSelf: "center" },
});
