/** Layout components for settings pages. */
import {
  Children,
  createContext,
  isValidElement,
  type ReactElement,
  type ReactNode,
  useContext,
} from "react";
import { type GestureResponderEvent, StyleSheet, Text, View } from "react-native";
import { interactiveDataSet } from "../../motion/motionPrimitives";
import { useActiveZodaTheme, useZodaTheme } from "../../theme/zodaThemeHooks";
import { CONTROL_RADIUS } from "../../tokens/kitMetrics";
import { byDensity, touchHeight } from "../../tokens/phoneDensity";
import { SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES, Typography } from "../../tokens/typeScale";
import { ControlPressable } from "../interaction";
import { Slot } from "../slot";
import { hasContent } from "../slotContent";
import { SettingRowControlScope, UnifiedLookScope, useUnifiedLook } from "../styles/controlScopes";
import { ControlIcon } from "../text/controlText";
import { SectionHeading } from "../text/sectionHeading";

/**
 * False by default, so components can ask for the scope without any provider above them.
 */
const SettingsVisual = createContext(false);
/**
 * Set by `SettingsGroup` and read by `SettingRow`, which then leaves the background and side
 * padding to the panel.
 */
const InSettingsGroup = createContext(false);

export const useSettingsVisualScope = (): boolean => useContext(SettingsVisual);

interface ChildrenProps {
  readonly children?: ReactNode;
}

/**
 * Remounts its subtree when the theme switches, so that components which read the palette without
 * subscribing update too. This discards their state, so keep unsaved input outside.
 */
export function SettingsVisualScope({ children }: ChildrenProps): ReactElement {
  // Used as the `key` of the provider below. A changed key makes React discard the old subtree and
  // build a new one, which also reaches components that would not rerender on their own.
  const theme = useActiveZodaTheme();
  return (
    <SettingsVisual key={theme} value={true}>
      {children}
    </SettingsVisual>
  );
}

export interface SettingsSectionProps extends ChildrenProps {
  /**
   * An empty string counts as no title, here and for the description.
   */
  readonly title?: string;
  readonly description?: string;
  /** Shown only outside the unified look. */
  readonly icon?: string;
  /** Shown after the title, only in the unified look. */
  readonly action?: ReactNode;
  /** The first section of a page has no room above its title. */
  readonly first?: boolean;
  readonly testID?: string;
}

/** A titled group of related settings. */
export function SettingsSection({
  title,
  description,
  icon,
  action,
  first,
  testID,
  children,
}: SettingsSectionProps): ReactElement {
  const palette = useZodaTheme();
  const unified = useUnifiedLook();
  // With neither title nor description there is nothing to head the section, so even the unified
  // look falls through to the plain layout below, where `icon` and `action` are both left out.
  if (unified && (title || description)) {
    return (
      <View testID={testID}>
        {title ? <SectionHeading title={title} action={action} first={first} /> : null}
        {description ? (
          <Text
            style={[
              styles.sectionDescription,
              { color: palette.muted, marginTop: title ? -SPACING.xs : 0 },
            ]}
          >
            {description}
          </Text>
        ) : null}
        <View style={styles.section}>{children}</View>
      </View>
    );
  }
  // Here the title is ordinary text without a heading role, and the icon is drawn only if there is
  // a title or description to stand next to.
  return (
    <View testID={testID} style={styles.section}>
      {title || description ? (
        <View style={styles.topLine}>
          {icon ? <ControlIcon name={icon} color={palette.textSubtle} /> : null}
          <View style={[styles.freeWidth, styles.texts]}>
            {title ? <Text style={[styles.title, { color: palette.text }]}>{title}</Text> : null}
            {description ? (
              <Text style={[styles.description, { color: palette.muted }]}>{description}</Text>
            ) : null}
          </View>
        </View>
      ) : null}
      {children}
    </View>
  );
}

export interface SettingsGroupProps extends ChildrenProps {
  readonly testID?: string;
}

/** A panel of setting rows with lines between them. */
export function SettingsGroup({ children, testID }: SettingsGroupProps): ReactElement {
  const palette = useZodaTheme();
  // `Children.toArray` already drops `null`, `undefined` and booleans and gives elements stable
  // keys, but it keeps `0` and empty strings. They must go before the indexes are compared: for
  // One, `false`, `0`, Two, the result has two rows and only index 0 gets a line. A fragment
  // counts as a single row, and a component that renders nothing still takes up one.
  const rows = Children.toArray(children).filter((child) => child !== 0 && child !== "");
  return (
    <InSettingsGroup value={true}>
      <UnifiedLookScope>
        <View testID={testID} style={[styles.group, { backgroundColor: palette.panel }]}>
          {rows.map((row, index) => (
            <View
              key={isValidElement(row) ? row.key : index}
              style={
                index < rows.length - 1 && [styles.separated, { borderBottomColor: palette.border }]
              }
            >
              {row}
            </View>
          ))}
        </View>
      </UnifiedLookScope>
    </InSettingsGroup>
  );
}

export interface SettingRowProps extends ChildrenProps {
  readonly title: string;
  readonly description?: string;
  readonly icon?: string;
  /** The control that changes the setting. The row's `disabled` does not disable it. */
  readonly control?: ReactNode;
  /**
   * Only fades the icon, title and description. Pass `disabled` to the control as well to stop it
   * from reacting.
   */
  readonly disabled?: boolean;
  readonly compact?: boolean;
  readonly testID?: string;
}

/**
 * Lays out an optional icon, then a column with the title line and any children below it. Only
 * `control` is wrapped in `SettingRowControlScope`, so under the unified look a switch passed
 * there hides its label, while one passed as a child keeps it.
 */
export function SettingRow({
  title,
  description,
  icon,
  control,
  disabled = false,
  compact = false,
  testID,
  children,
}: SettingRowProps): ReactElement {
  const palette = useZodaTheme();
  const inGroup = useContext(InSettingsGroup);
  // Concerns the title line, where the control is centred against the texts. How the icon aligns
  // with the whole row is decided separately in `outer`.
  const isCentred = inGroup || compact;
  // Children make the row taller than its title line, and centring the icon would then move it
  // down, away from the title.
  const isOneLine = compact && !hasContent(children);
  // A grouped row has no fill or side padding, as the panel supplies both, and keeps a minimum
  // height: 44 or 52 when compact, otherwise 56 or 60, depending on density. A row on its own
  // draws its own card and is sized by its padding.
  const outer = inGroup
    ? [styles.groupedRow, { minHeight: compact ? byDensity(44, 52) : byDensity(56, 60) }]
    : [
        styles.ownRow,
        { backgroundColor: palette.card, paddingVertical: compact ? 5 : SPACING.md },
        // Otherwise a touch-sized control would leave the icon above the title.
        isOneLine && styles.centred,
      ];
  return (
    <View testID={testID} style={[styles.row, outer]}>
      {icon ? (
        <ControlIcon name={icon} color={disabled ? palette.textFaint : palette.textSubtle} />
      ) : null}
      <View style={[styles.freeWidth, { gap: hasContent(children) ? SPACING.md : SPACING.xxs }]}>
        <View style={[styles.topLine, { alignItems: isCentred ? "center" : "flex-start" }]}>
          <View style={[styles.freeWidth, styles.texts]}>
            <Text
              style={[
                inGroup ? styles.groupedTitle : styles.title,
                { color: disabled ? palette.textFaint : palette.text },
              ]}
            >
              {title}
            </Text>
            {description ? (
              <Text
                numberOfLines={inGroup ? 1 : undefined}
                style={[
                  inGroup ? styles.groupedDescription : styles.description,
                  { color: disabled ? palette.textFaint : palette.muted },
                ]}
              >
                {description}
              </Text>
            ) : null}
          </View>
          <SettingRowControlScope>
            <Slot>{control}</Slot>
          </SettingRowControlScope>
        </View>
        {children}
      </View>
    </View>
  );
}

export interface SettingsNavItemProps {
  readonly icon: string;
  /**
   * Always passed on as the accessible name, which is all that identifies a compact entry to a
   * screen reader.
   */
  readonly label: string;
  readonly description?: string;
  readonly active?: boolean;
  /** Show only the icon. */
  readonly compact?: boolean;
  readonly indent?: boolean;
  /**
   * Left out in compact mode together with the label and description.
   */
  readonly trailing?: ReactNode;
  readonly onPress?: (event: GestureResponderEvent) => void;
  readonly testID?: string;
  readonly nativeID?: string;
}

/** An entry in the settings navigation list. */
export function SettingsNavItem({
  icon,
  label,
  description,
  active = false,
  compact = false,
  indent = false,
  trailing,
  onPress,
  testID,
  nativeID,
}: SettingsNavItemProps): ReactElement {
  const palette = useZodaTheme();
  const unified = useUnifiedLook();
  // Applies to the right side, and to the left one unless the entry is indented, where 20 is used.
  // Compact entries have no side padding, so that the icon is truly centred.
  const sidePadding = unified ? SPACING.sm : SPACING.md;
  // Both fills change together with the look. The active fill takes precedence, so hovering over
  // the active entry doesn't alter its background.
  const [activeFill, hoverFill] = unified
    ? [palette.surface, palette.surface3]
    : [palette.selected, palette.hover];
  // Shared by the icon and label; the description stays muted even when the entry is active.
  const color = active ? palette.text : palette.textSubtle;
  return (
    <ControlPressable
      role="tab"
      aria-label={label}
      aria-selected={active}
      onPress={onPress}
      testID={testID}
      nativeID={nativeID}
      {...{ dataSet: interactiveDataSet() }}
      style={({ hovered }) => [
        styles.navItem,
        {
          justifyContent: compact ? "center" : "flex-start",
          minHeight: touchHeight(unified || indent ? 36 : 40),
          paddingLeft: compact ? 0 : indent ? 20 : sidePadding,
          paddingRight: compact ? 0 : sidePadding,
          paddingVertical: unified ? SPACING.xs : SPACING.s,
          backgroundColor: active ? activeFill : hovered ? hoverFill : "transparent",
        },
      ]}
    >
      <ControlIcon name={icon} size={indent ? 14 : 16} color={color} />
      {!compact && (
        <>
          <View style={styles.freeWidth}>
            <Text
              numberOfLines={1}
              style={[Typography.text(indent ? FONT_SIZES.sm : FONT_SIZES.body), { color }]}
            >
              {label}
            </Text>
            {description ? (
              <Text numberOfLines={1} style={[styles.navDescription, { color: palette.muted }]}>
                {description}
              </Text>
            ) : null}
          </View>
          <Slot>{trailing}</Slot>
        </>
      )}
    </ControlPressable>
  );
}

/**
 * `minWidth: 0` in `freeWidth` lets a text column shrink below the width of its content. Without
 * it, on the web, a long title or a one-line description could push the control or trailing
 * content out of the row instead of wrapping or being cut off.
 */
const styles = StyleSheet.create({
  freeWidth: { flex: 1, minWidth: 0 },
  section: { gap: SPACING.md },
  sectionDescription: {
    ...Typography.text(FONT_SIZES.body),
    lineHeight: 19,
    marginBottom: SPACING.m,
  },
  group: { borderRadius: 10, paddingHorizontal: SPACING.xl },
  separated: { borderBottomWidth: 1 },
  row: { flexDirection: "row", gap: SPACING.md },
  groupedRow: { alignItems: "center", paddingVertical: SPACING.sm },
  ownRow: {
    alignItems: "flex-start",
    paddingHorizontal: SPACING.md,
    borderRadius: CONTROL_RADIUS,
  },
  centred: { alignItems: "center" },
  topLine: { flexDirection: "row", gap: SPACING.md },
  texts: { gap: SPACING.xxs },
  title: Typography.text(FONT_SIZES.base),
  groupedTitle: Typography.text(FONT_SIZES.body),
  description: { ...Typography.text(FONT_SIZES.sm), lineHeight: 18 },
  groupedDescription: { ...Typography.text(12.5), lineHeight: 18 },
  navItem: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.m,
    borderRadius: CONTROL_RADIUS,
  },
  navDescription: Typography.text(FONT_SIZES.xs),
});
