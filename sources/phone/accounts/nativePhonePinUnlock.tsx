/*
 * Draws the PIN entry page as a controlled view: typed text leaves through `onChangePin` and
 * returns as `pin`, so the caller owns it and the page itself remembers only whether the field has
 * focus. Unlocking can start from the button or from the keyboard's submit key, and both end in
 * the same `onUnlock`. While `busy` is set, the button shows its loading state and the
 * forgotten-PIN link is disabled. A failure comes back as `error` and appears at the bottom.
 */
import type { AccountProfileHeader } from "@zanvo/zoda/authV3/vault/profileRecords";
import { describeAccountProfileIdentity } from "@zanvo/zoda/pairing/pairingIdentity";
import { ZanvoMark } from "@zanvo/zoda/startupVisuals/zanvoMark";
import { ControlGlyph, InlineInput, Interactive } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useRef, useState } from "react";
import { StyleSheet, Text, type TextInput, View } from "react-native";
import { SetupPage, setupText } from "./setupPage";
import { LinkButton, PrimaryButton } from "./setupPieces";

export interface NativePhonePinUnlockProps {
  readonly profile: AccountProfileHeader;
  /**
   * Must follow `onChangePin`: the input and its dots show this value, so typing has no visible
   * effect if the caller does not store the new text.
   */
  readonly pin: string;
  readonly busy: boolean;
  /**
   * With null the alert element stays mounted but empty, so a later message appears inside an
   * element that already exists.
   */
  readonly error: string | null;
  readonly onChangePin: (pin: string) => void;
  readonly onUnlock: () => void;
  readonly onForgotPin: () => void;
}

/** Asks for the PIN of the phone's only account. The vault, not this screen, validates it. */
export function NativePhonePinUnlock({
  profile,
  pin,
  busy,
  error,
  onChangePin,
  onUnlock,
  onForgotPin,
}: NativePhonePinUnlockProps): ReactElement {
  const { danger, muted } = useZodaTheme();
  // The header stores the server's identity as `serverId`, while this helper takes it as
  // `serverIdentity`, hence the extra property beside the spread.
  const { connectionLabel } = describeAccountProfileIdentity({
    ...profile,
    serverIdentity: profile.serverId,
  });
  return (
    <SetupPage>
      <ZanvoMark />
      <View style={styles.heading}>
        <Text role="heading" style={setupText.title}>
          Enter your PIN
        </Text>
        <Text style={setupText.copy}>{profile.accountName}</Text>
      </View>
      <PinField pin={pin} onChangePin={onChangePin} onUnlock={onUnlock} />
      <PrimaryButton label="Unlock" disabled={!pin.trim()} loading={busy} onPress={onUnlock} />
      <View style={styles.connection}>
        <ControlGlyph name="home" color={muted} />
        <Text numberOfLines={1} style={[setupText.copy, styles.connectionLabel]}>
          {connectionLabel}
        </Text>
      </View>
      <LinkButton label="Forgot your PIN?" disabled={busy} onPress={onForgotPin} />
      <Text role="alert" style={[setupText.copy, { color: danger }]}>
        {error}
      </Text>
    </SetupPage>
  );
}

/**
 * Each entry is both a React key and the position compared with the PIN's length. The row has six
 * dots whatever the PIN's length, so an eight-digit PIN also shows six filled ones.
 */
const DOTS = [0, 1, 2, 3, 4, 5];

/** Renders one dot per typed digit and never the digits themselves, not even the last one. */
function PinField({
  pin,
  onChangePin,
  onUnlock,
}: Pick<NativePhonePinUnlockProps, "pin" | "onChangePin" | "onUnlock">): ReactElement {
  const { accent, borderStrong, inputSurface, textBright, textFaint } = useZodaTheme();
  // Lets a press anywhere on the wrapper focus the input. It is null until the input has mounted,
  // which is why the press handler uses `?.`.
  const input = useRef<TextInput>(null);
  // Drives only the border colour, which has to signal focus because the caret is hidden.
  const [focused, setFocused] = useState(false);
  return (
    <Interactive
      // Assistive technology and the keyboard should reach the inner input, not this wrapper.
      accessible={false}
      tabIndex={-1}
      onPress={() => input.current?.focus()}
      style={[
        styles.field,
        { backgroundColor: inputSurface, borderColor: focused ? accent : borderStrong },
      ]}
    >
      <InlineInput
        ref={input}
        value={pin}
        onChangeText={onChangePin}
        onSubmitEditing={onUnlock}
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
        accessibilityLabel="PIN"
        keyboardType="number-pad"
        returnKeyType="done"
        secureTextEntry
        caretHidden
        autoComplete="off"
        containerStyle={styles.hiddenInput}
      />
      <View aria-hidden style={styles.dots}>
        {DOTS.map((dot) => {
          // For "1234" the length is 4, so dots 0 to 3 are filled and 4 and 5 stay hollow. Spaces
          // count here, although a PIN of nothing but spaces keeps the Unlock button disabled.
          const isFilled = dot < pin.length;
          return (
            <View
              key={dot}
              testID={isFilled ? "pin-dot-filled" : "pin-dot"}
              style={[
                styles.dot,
                isFilled
                  ? { backgroundColor: textBright, borderColor: textBright }
                  : { borderColor: textFaint },
              ]}
            />
          );
        })}
      </View>
    </Interactive>
  );
}

/**
 * The input is stretched over the whole field and adds nothing to its height, so `field` sets one
 * itself. The dots are drawn on top and ignore touches, which lets a tap reach the input below.
 */
const styles = StyleSheet.create({
  heading: { alignSelf: "stretch", alignItems: "center", gap: SPACING.xs },
  field: {
    alignSelf: "stretch",
    height: 58,
    justifyContent: "center",
    borderWidth: 2,
    borderRadius: RADIUS.card,
  },
  // On some devices a fully transparent input cannot take focus.
  hiddenInput: {
    position: "absolute",
    top: 0,
    right: 0,
    bottom: 0,
    left: 0,
    justifyContent: "center",
    overflow: "hidden",
    opacity: 0.01,
  },
  dots: {
    flexDirection: "row",
    justifyContent: "center",
    gap: SPACING.xl,
    pointerEvents: "none",
  },
  dot: { width: 12, height: 12, borderRadius: RADIUS.pill, borderWidth: 1.5 },
  connection: { maxWidth: "100%", flexDirection: "row", alignItems: "center", gap: SPACING.sm },
  connectionLabel: { flexShrink: 1 },
});
