/*
 * Lays out the phone's account list and draws its rows. The frame takes finished nodes for each
 * region and decides from the keyboard and window heights which of them to show, so it holds no
 * account state itself. A row turns its optional props into a menu of actions: with none it is a
 * plain list row, otherwise that same row becomes the trigger of a dropdown. Choosing the details
 * action sets local state that opens a modal, while removal is handed to the caller's callback.
 */
import { AboveKeyboard, useKeyboardHeight } from "@zanvo/zoda/platform/keyboard";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { Dropdown } from "@zanvo/zoda/ui/controls/menus/dropdownControls";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { CardDescription, ListRow, UserAvatar } from "@zanvo/zoda/ui/controls/uiKit";
import { StandardModal } from "@zanvo/zoda/ui/overlays/standardModal";
import { useWindowInsets } from "@zanvo/zoda/ui/overlays/windowInsets";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import { type ReactElement, type ReactNode, useState } from "react";
import { ScrollView, StyleSheet, Text, View } from "react-native";

/** A shorter window has no room for the footer. */
const COMPACT_BELOW = 740;

/**
 * The nodes are rendered as given. `brand`, `description` and `footer` are unmounted while hidden,
 * so state kept inside them is lost when the keyboard opens; anything that must survive belongs in
 * the caller.
 */
export interface NativeAccountChooserFrameProps {
  readonly brand: ReactNode;
  /** The page's title; `description` is the line below it. */
  readonly heading: ReactNode;
  readonly description: ReactNode;
  readonly accounts: ReactNode;
  /** Buttons align left unless they centre themselves. */
  readonly actions: ReactNode;
  /** Laid out as a row, with its children at both ends. */
  readonly footer: ReactNode;
}

/**
 * The layout of the phone's account list. Hides the non-essential parts while the keyboard is open.
 */
export function NativeAccountChooserFrame({
  brand,
  heading,
  description,
  accounts,
  actions,
  footer,
}: NativeAccountChooserFrameProps): ReactElement {
  const { background, textBright, muted } = useZodaTheme();
  const insets = useWindowInsets();
  // Shadows the global `window` inside this component.
  const window = useWindowSize();
  const isTyping = useKeyboardHeight() > 0;
  // Typing implies compact, so an open keyboard hides the footer as well as the brand and
  // description. A window 700 high without a keyboard keeps the brand, with the smaller margin,
  // and drops only the footer; at exactly 740 the footer stays.
  const isCompact = isTyping || window.height < COMPACT_BELOW;
  return (
    <View
      style={[
        styles.page,
        { backgroundColor: background, paddingTop: insets.top, paddingBottom: insets.bottom },
      ]}
    >
      <AboveKeyboard>
        <ScrollView
          testID="native-account-chooser-content"
          nestedScrollEnabled
          keyboardShouldPersistTaps="handled"
          keyboardDismissMode="on-drag"
          contentContainerStyle={styles.content}
        >
          <View style={styles.column}>
            {!isTyping && (
              <View
                style={{ alignItems: "center", marginBottom: SPACING[isCompact ? "md" : "6xl"] }}
              >
                {brand}
              </View>
            )}
            <Text role="heading" style={[styles.heading, { color: textBright }]}>
              {heading}
            </Text>
            {!isTyping && <Text style={[styles.description, { color: muted }]}>{description}</Text>}
            <View testID="native-account-chooser-list" style={styles.accounts}>
              {accounts}
            </View>
            <View testID="native-account-chooser-actions" style={styles.actions}>
              {actions}
            </View>
          </View>
        </ScrollView>
        {!isCompact && <View style={styles.footer}>{footer}</View>}
      </AboveKeyboard>
    </View>
  );
}

/**
 * Labels serve as React keys in the modal, so they must be unique within one row's details.
 */
export interface AccountDetail {
  readonly label: string;
  readonly value: string;
}

export interface NativeAccountProfileRowProps {
  readonly title: string;
  /**
   * Passed on only as the avatar's seed; the row does not show it as text.
   */
  readonly accountId: string;
  readonly subtitle: string;
  /**
   * An empty list counts as absent: neither adds the details action.
   */
  readonly details?: readonly AccountDetail[];
  readonly selected?: boolean;
  /**
   * Also decides whether the row shows a chevron.
   */
  readonly onPress?: () => void;
  /**
   * Adds the remove action when present. It runs as soon as that action is chosen, so a
   * confirmation is up to the caller.
   */
  readonly onRemove?: (() => void) | undefined;
  readonly removeLabel?: string;
  readonly testID?: string;
}

/** A row for one account. A long press opens a menu of further actions. */
export function NativeAccountProfileRow({
  title,
  accountId,
  subtitle,
  details = [],
  selected = false,
  onPress,
  onRemove,
  removeLabel = "Remove from this phone",
  testID,
}: NativeAccountProfileRowProps): ReactElement {
  // Kept outside the dropdown, because the modal is its sibling and has to stay open after the
  // menu has closed.
  const [showsDetails, setShowsDetails] = useState(false);
  // Rebuilt from the props on each render, with details first. Two details and no `onRemove` give
  // just the details action; neither gives an empty list, which leads to the early return below.
  const actions = [
    ...(details.length > 0 ? [{ id: "details", label: "Show detailed info" }] : []),
    ...(onRemove ? [{ id: "remove", label: removeLabel }] : []),
  ];

  // Called without an argument it gives a row with no long press and no hint; called with the
  // dropdown's `toggle` it gives both.
  const row = (openActions?: () => void): ReactElement => (
    <ListRow
      testID={testID}
      selected={selected}
      onPress={onPress}
      onLongPress={openActions}
      accessibilityLabel={title}
      accessibilityHint={openActions && "Press and hold for account actions"}
      leading={
        <UserAvatar name={title} seed={accountId} size={40} testID="native-account-profile-icon" />
      }
      title={title}
      titleNumberOfLines={2}
      subtitle={subtitle}
      subtitleNumberOfLines={2}
      subtitleLayout="stacked"
      trailingIcon={onPress && "chevron-right"}
    />
  );
  // With no actions, neither the dropdown nor the modal is mounted.
  if (actions.length === 0) return row();
  return (
    <>
      <Dropdown
        label="Account actions"
        // Keep the value empty, so that the same action can be chosen again.
        value=""
        options={actions}
        onChange={(action) => (action === "remove" ? onRemove?.() : setShowsDetails(true))}
        popoverTestID={testID && `${testID}-actions`}
        trigger={({ toggle, ref }) => (
          <View ref={ref} collapsable={false}>
            {row(toggle)}
          </View>
        )}
      />
      <StandardModal
        visible={showsDetails}
        onClose={() => setShowsDetails(false)}
        size="sm"
        title="Account details"
        subtitle={title}
        nativeTextSelection
        testID="native-account-details"
      >
        {details.map(({ label, value }) => (
          <AccountDetailLines key={label} label={label} value={value} />
        ))}
      </StandardModal>
    </>
  );
}

/**
 * The value is selectable so that the user can copy it.
 */
function AccountDetailLines({ label, value }: AccountDetail): ReactElement {
  const { text } = useZodaTheme();
  return (
    <View style={styles.detail}>
      <CardDescription>{label}</CardDescription>
      <ControlText selectable color={text}>
        {value}
      </ControlText>
    </View>
  );
}

/**
 * `content` grows to fill the scroll view, which centres a short list vertically while a long one
 * still scrolls. `column` stops at a width of 354, so on wide windows it stays a centred strip.
 */
const styles = StyleSheet.create({
  page: { flex: 1, paddingHorizontal: SPACING["4xl"] },
  content: { flexGrow: 1, justifyContent: "center", alignItems: "center" },
  column: { width: "100%", maxWidth: 354, paddingTop: SPACING.md },
  heading: { ...Typography.text(FONT_SIZES.display, "semiBold"), textAlign: "center" },
  description: {
    ...Typography.text(FONT_SIZES.base),
    lineHeight: 22,
    textAlign: "center",
    marginTop: SPACING.sm,
  },
  accounts: {
    minHeight: 96,
    marginTop: SPACING.xl,
    marginBottom: SPACING["3xl"],
    gap: SPACING.sm,
  },
  actions: { alignItems: "center" },
  footer: {
    flexDirection: "row",
    justifyContent: "space-between",
    paddingVertical: SPACING.xl,
  },
  detail: { gap: SPACING.xxs },
});
