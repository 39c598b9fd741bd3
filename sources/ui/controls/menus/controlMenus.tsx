/** Building blocks for menus. The caller opens, positions and closes the menu. */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { type KeyboardEvent, type ReactElement, type ReactNode, type Ref, useState } from "react";
import {
  type AccessibilityState,
  type LayoutChangeEvent,
  type StyleProp,
  StyleSheet,
  View,
  type ViewStyle,
} from "react-native";
import {
  dialogFocusTargets,
  panelFocusStyle,
  useOverlayAboveDialogs,
} from "../../overlays/overlayFocus";
import { labelColor } from "../../theme/palettes";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { iconSize, touchHeight } from "../../tokens/phoneDensity";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES } from "../../tokens/typeScale";
import { roleOnThisPlatform } from "../accessibilityRoles";
import { ControlPressable } from "../interaction";
import { hasContent } from "../slotContent";
import {
  ControlIcon,
  type ControlInteractionState,
  ControlText,
  isActiveState,
  useControlAppearance,
} from "../text/controlText";

export interface ControlMenuProps {
  /** In a browser, focus the menu through this to enable its arrow keys. */
  readonly ref?: Ref<View>;
  readonly children?: ReactNode;
  /**
   * A value under 160 has no effect by itself, because the menu style sets that as its minimum
   * width.
   */
  readonly width?: number;
  /**
   * Comes last in the style list, so it can override the width, the background and the padding.
   */
  readonly style?: StyleProp<ViewStyle>;
  readonly accessibilityLabel?: string;
  /** Called on Escape, in a browser. */
  readonly onDismiss?: () => void;
  readonly testID?: string;
  /**
   * Give it the same value as the trigger's `controls`, so that a browser can link the two.
   */
  readonly nativeID?: string;
}

/**
 * Draws the panel and handles its keys, but holds no open state: it is on screen for as long as
 * the caller renders it. Items need no registration, since the key handler looks for them in the
 * DOM.
 */
export function ControlMenu({
  ref,
  children,
  width,
  style,
  accessibilityLabel,
  onDismiss,
  testID,
  nativeID,
}: ControlMenuProps): ReactElement {
  const palette = useZodaTheme();
  // Called on each render, as hooks must be, but switched on only if there is an `onDismiss`. A
  // menu without one therefore doesn't claim Escape.
  useOverlayAboveDialogs(onDismiss !== undefined, onDismiss);
  return (
    <View
      {...menuKeys}
      ref={ref}
      testID={testID}
      nativeID={nativeID}
      role="menu"
      aria-label={accessibilityLabel}
      style={[
        styles.menu,
        panelFocusStyle,
        // react-native-web needs all shadow properties in the same style object.
        { ...MENU_SHADOW, shadowColor: palette.black, width, backgroundColor: palette.menu },
        style,
      ]}
    >
      {children}
    </View>
  );
}

/**
 * The colour is missing here because it comes from the theme and is added on render. `elevation`
 * is what draws the shadow on Android; the other values serve iOS and browsers.
 */
const MENU_SHADOW = {
  shadowOpacity: 0.35,
  shadowRadius: 12,
  shadowOffset: { width: 0, height: 6 },
  elevation: 8,
} as const;

/**
 * Adds arrow-key navigation in browsers, in the capture phase because a search field would swallow
 * the keys.
 */
const menuKeys: object = isNativeBuild ? {} : { tabIndex: -1, onKeyDownCapture: moveThroughMenu };

/**
 * Works out the next index from the element that has the focus now, so there is no separate
 * "current item" to keep in step when items appear, vanish or become disabled.
 */
function moveThroughMenu(event: KeyboardEvent<HTMLElement>): void {
  // An input method uses the same keys to choose among its candidates.
  if (event.nativeEvent.isComposing) return;
  const items = dialogFocusTargets(event.currentTarget);
  // This is -1 while the menu itself has the focus, as it does just after opening without a search
  // field. Arrow down then gives 0, the first item.
  const focused = items.indexOf(document.activeElement as HTMLElement);
  const isTyping = event.target instanceof HTMLInputElement;
  // Arrow up needs its own case for -1: subtracting one would give -2, the last item but one. A
  // key that isn't listed gives undefined.
  const next = {
    ArrowDown: focused + 1,
    ArrowUp: focused < 0 ? -1 : focused - 1,
    // In a search field these two move the caret.
    Home: isTyping ? undefined : 0,
    End: isTyping ? undefined : -1,
  }[event.key];
  // Other keys, such as Enter and Tab, must leave here untouched to keep their usual effect. An
  // empty menu leaves too, since there is nothing to focus.
  if (next === undefined || items.length === 0) return;
  // Stops the browser from also scrolling the page or moving the caret.
  event.preventDefault();
  // The remainder wraps at the end and `at` wraps at the start. With three items, going down from
  // 2 gives 3 % 3 = 0, and going up from 0 gives -1 % 3 = -1, which `at` reads as the last.
  items.at(next % items.length)?.focus();
}

/** The left offset of item labels, for content that must line up with them. */
export const MENU_ITEM_ICON_LABEL_INSET = SPACING.sm + iconSize(16) + SPACING.m;

/**
 * State can come from the item's own props or from `accessibilityState`. Where both set the same
 * thing, `selected` and `current` come first, while `disabled` holds if either says so.
 */
export interface ControlMenuItemProps {
  /**
   * Also the accessible name, unless `accessibilityLabel` is given. That keeps an icon-only item
   * named.
   */
  readonly label: string;
  /** A second line. */
  readonly description?: string;
  /** Shown on the label's line, unless there is a description. It shrinks before the label does. */
  readonly inlineDetail?: string;
  /**
   * Ignored if `iconContent` is given.
   */
  readonly icon?: string;
  /** An element to render instead of the icon. */
  readonly iconContent?: ReactNode;
  /**
   * Leaves out the label and its details only. A check mark, a shortcut or trailing content would
   * still be drawn in the narrow item.
   */
  readonly iconOnly?: boolean;
  /**
   * Leaving it out differs from false: undefined falls back to `current` and then to
   * `accessibilityState`, whereas false overrules both.
   */
  readonly selected?: boolean;
  /** Whether the item represents the current location. */
  readonly current?: boolean;
  /** Hides the check mark of a selected item. */
  readonly selectionMark?: "none";
  /** Renders the item as if hovered. */
  readonly highlighted?: boolean;
  /**
   * Only displayed; the item doesn't listen for these keys.
   */
  readonly shortcut?: string;
  readonly trailing?: ReactNode;
  /**
   * Has no effect on a destructive item, whose colour comes first.
   */
  readonly tone?: "accent";
  readonly destructive?: boolean;
  readonly disabled?: boolean;
  /** See `ControlPressable`. */
  readonly aimedAt?: string;
  readonly onPress?: () => void;
  /**
   * The `string & {}` part accepts other roles while editors still suggest the three listed ones.
   */
  readonly accessibilityRole?: "menuitem" | "menuitemradio" | "menuitemcheckbox" | (string & {});
  readonly accessibilityLabel?: string;
  readonly accessibilityHint?: string;
  readonly accessibilityState?: AccessibilityState;
  /** Applied last, so that a caller can override the background. */
  readonly style?: StyleProp<ViewStyle>;
  readonly title?: string;
  readonly testID?: string;
}

/**
 * Settles disabled, checked and marked once, then uses them for the colours, the check mark and
 * the ARIA attributes alike, so that these agree.
 */
export function ControlMenuItem(item: ControlMenuItemProps): ReactElement {
  const palette = useZodaTheme();
  const { iconOnly = false, accessibilityState: given = {}, accessibilityRole = "menuitem" } = item;
  const disabled = item.disabled || given.disabled === true;
  const isChoice =
    accessibilityRole === "menuitemradio" || accessibilityRole === "menuitemcheckbox";
  // Can also be "mixed", which is passed on as aria-checked for a radio or checkbox item.
  const checked = item.selected ?? given.checked ?? given.selected ?? false;
  // Decides on the highlight and the check mark. The first value that isn't undefined wins, so
  // `current: true, selected: false` gives false. A "mixed" checkbox isn't marked, because only a
  // true `checked` counts.
  const marked =
    item.selected ?? item.current ?? (isChoice ? checked === true : (given.selected ?? false));
  // A disabled item is never highlighted, not even when selected. Focus counts like hovering, so
  // that someone using the arrow keys can see where they are.
  const isActive = (state: ControlInteractionState) =>
    !disabled &&
    (marked || item.highlighted === true || isActiveState(state) || state.focused === true);

  // An item that sets `current` reports that instead of aria-selected, which then comes only from
  // `accessibilityState`. A false `current` becomes undefined, so the attribute is left out.
  return (
    <ControlPressable
      accessibilityRole={roleOnThisPlatform(accessibilityRole)}
      aria-label={item.accessibilityLabel ?? item.label}
      accessibilityHint={item.accessibilityHint}
      aria-selected={item.current === undefined ? marked : given.selected}
      aria-current={item.current || undefined}
      aria-checked={isChoice ? checked : given.checked}
      aria-expanded={given.expanded}
      aria-busy={given.busy}
      disabled={disabled}
      aimedAt={item.aimedAt}
      onPress={() => item.onPress?.()}
      title={item.title}
      testID={item.testID}
      style={(state) => [
        styles.item,
        iconOnly && styles.iconOnlyItem,
        { backgroundColor: isActive(state) ? palette.menuHighlight : "transparent" },
        item.style,
      ]}
    >
      {(state) => {
        // Uses the same test as the background, so text and background change together.
        const detailColor = isActive(state) ? palette.textSubtle : palette.textTertiary;
        // Highlighted destructive text takes the ordinary text colour, while its icon keeps the
        // danger colour.
        const dangerColor = isActive(state) ? palette.text : labelColor(palette, palette.danger);
        // `disabled` is passed after the spread because the item's own prop misses the case where
        // only `accessibilityState` disables it.
        return (
          <>
            <MenuItemIcon {...item} disabled={disabled} />
            {!iconOnly && <MenuItemText {...item} {...{ disabled, detailColor, dangerColor }} />}
            {marked && item.selectionMark !== "none" && (
              <ControlIcon
                name="check"
                color={disabled ? palette.textTertiary : palette.selectionMark}
              />
            )}
            {item.shortcut ? (
              <ControlText size={FONT_SIZES.sm} color={detailColor}>
                {item.shortcut}
              </ControlText>
            ) : null}
            {hasContent(item.trailing) && <View style={styles.trailing}>{item.trailing}</View>}
          </>
        );
      }}
    </ControlPressable>
  );
}

function MenuItemIcon({
  icon,
  iconContent,
  disabled,
  destructive,
  tone,
}: ControlMenuItemProps): ReactNode {
  // Has to stay above the early returns, as hooks must run in the same order on each render.
  const palette = useZodaTheme();
  // Returned without the fixed-width box, so the caller's element decides where the label begins.
  if (iconContent) return iconContent;
  if (!icon) return null;
  const enabledColor = destructive
    ? palette.danger
    : tone === "accent"
      ? palette.accent
      : palette.textSecondary;
  // The box has a fixed width so that labels start at the same offset whatever the glyph's width.
  return (
    <View style={styles.itemIcon}>
      <ControlIcon name={icon} color={disabled ? palette.textTertiary : enabledColor} />
    </View>
  );
}

/**
 * Lays out the text in one of three ways: label above description, label alone, or label with a
 * detail beside it.
 */
function MenuItemText({
  label,
  description,
  inlineDetail,
  disabled,
  destructive,
  tone,
  detailColor,
  dangerColor,
}: ControlMenuItemProps & {
  /**
   * Passed in because it depends on hover and focus, which only the pressable's render function
   * knows.
   */
  readonly detailColor: string;
  readonly dangerColor: string;
}): ReactElement {
  const palette = useZodaTheme();
  const enabledColor = destructive
    ? dangerColor
    : tone === "accent"
      ? palette.accentText
      : palette.text;
  // A function because each layout needs another style on the label: none above a description, the
  // free width when alone, and plain shrinking beside a detail.
  const title = (style?: StyleProp<ViewStyle>) => (
    <ControlText
      size={FONT_SIZES.body}
      color={disabled ? palette.textTertiary : enabledColor}
      numberOfLines={1}
      style={style}
    >
      {label}
    </ControlText>
  );
  // Checked first, which is why a description hides an inline detail. The description has no line
  // limit and may wrap.
  if (description) {
    return (
      <View style={[styles.freeWidth, { paddingVertical: SPACING.xs }]}>
        {title()}
        <ControlText size={FONT_SIZES.sm} color={detailColor}>
          {description}
        </ControlText>
      </View>
    );
  }
  if (!inlineDetail) return title(styles.freeWidth);
  // The detail shrinks at 1000 against the label's 1. If both are 100 wide and 50 is missing, the
  // detail gives up about 49.95 and the label hardly anything.
  return (
    <View style={[styles.freeWidth, styles.row]}>
      {title({ flexShrink: 1 })}
      <ControlText
        size={FONT_SIZES.xs}
        color={detailColor}
        numberOfLines={1}
        style={styles.givesWay}
      >
        {inlineDetail}
      </ControlText>
    </View>
  );
}

/** The colours of a trigger that represents something coloured, such as a project. */
export interface MenuTriggerTint {
  readonly rest: string;
  /**
   * Also used while the menu is open, hovered or not.
   */
  readonly hover: string;
  readonly text?: string;
  /**
   * Colours the chevron only; `leading` brings its own colours.
   */
  readonly icon?: string;
}

export interface MenuTriggerProps {
  /** Forwarded to the pressable, so that the caller can measure it to position the menu. */
  readonly ref?: Ref<View>;
  readonly label: string;
  readonly accessibilityLabel?: string;
  /**
   * The caller's open state. The trigger only shows and announces it.
   */
  readonly expanded?: boolean;
  readonly onPress?: () => void;
  readonly disabled?: boolean;
  readonly leading?: ReactNode;
  /** Hidden entirely when the trigger is too narrow for it. */
  readonly accessory?: ReactNode;
  readonly meter?: ReactNode;
  /** "row" is taller and its label fills the width. */
  readonly layout?: "inline" | "row";
  /**
   * Keeps the trigger at its content's width, up to the full width, and stops a "row" label from
   * growing.
   */
  readonly hug?: boolean;
  readonly iconOnly?: boolean;
  /** Points the chevron up while the menu is open. */
  readonly flipChevron?: boolean;
  /**
   * Changes the height and the corner radius as well as the colours, whatever the layout.
   */
  readonly tint?: MenuTriggerTint;
  readonly testID?: string;
  /** The id of the menu, for browsers. */
  readonly controls?: string;
  readonly dataSet?: Readonly<Record<string, string>>;
}

/**
 * Keeps no state: a press calls `onPress` without arguments, and nothing changes until the caller
 * passes a new `expanded`.
 */
export function MenuTrigger({
  ref,
  label,
  accessibilityLabel,
  expanded = false,
  onPress,
  disabled = false,
  leading,
  accessory,
  meter,
  layout = "inline",
  hug = false,
  iconOnly = false,
  flipChevron = false,
  tint,
  testID,
  controls,
  dataSet,
}: MenuTriggerProps): ReactElement {
  const { palette, fill } = useControlAppearance();
  const isRow = layout === "row";
  const background = (state: ControlInteractionState): string => {
    if (!tint) return fill(state, expanded);
    return expanded || isActiveState(state) ? tint.hover : tint.rest;
  };
  // With the label "Fast" and the accessible name "Model", the trigger is announced as Model with
  // the value Fast. Without an accessible name the label is the name, and no value is set.
  return (
    <ControlPressable
      ref={ref}
      role="button"
      aria-label={accessibilityLabel ?? label}
      // If the accessible name differs from the label, announce the label as the current value.
      aria-valuetext={accessibilityLabel === label ? undefined : accessibilityLabel && label}
      aria-expanded={expanded}
      aria-controls={controls}
      {...(dataSet && { dataSet })}
      disabled={disabled}
      onPress={() => onPress?.()}
      testID={testID}
      style={(state) => [
        styles.row,
        styles.trigger,
        {
          height: tint ? TRIGGER_HEIGHT.tinted : TRIGGER_HEIGHT[layout],
          borderRadius: tint ? 8 : RADIUS.xs,
          backgroundColor: background(state),
        },
        hug && styles.hugging,
      ]}
    >
      {leading}
      {!iconOnly && (
        <ControlText
          size={FONT_SIZES.sm}
          color={tint?.text ?? palette.text}
          numberOfLines={1}
          style={[styles.triggerLabel, isRow && !hug && { flexGrow: 1 }]}
        >
          {label}
        </ControlText>
      )}
      {accessory ? (
        <ShrinkAwayAccessory testID={testID && `${testID}-accessory`}>
          {accessory}
        </ShrinkAwayAccessory>
      ) : null}
      {meter}
      <ControlIcon
        name={expanded && flipChevron ? "chevron-up" : "chevron-down"}
        size={14}
        color={tint?.icon ?? palette.textSecondary}
      />
    </ControlPressable>
  );
}

/**
 * The keys "inline" and "row" must match the values of `layout`, which is used as the index.
 */
const TRIGGER_HEIGHT = {
  tinted: touchHeight(28, 44),
  inline: touchHeight(30, 44),
  row: touchHeight(36),
} as const;

export interface MenuPartProps {
  readonly children?: ReactNode;
  readonly testID?: string;
}

/** Shrinks before its neighbours do, and becomes invisible as soon as it would be clipped. */
export function ShrinkAwayAccessory({ children, testID }: MenuPartProps): ReactElement {
  // The width the outer box was given, which falls as the trigger gets narrower.
  const [room, setRoom] = useState(0);
  // The natural width of the content. The inner box doesn't shrink, so this stays the same while
  // `room` falls.
  const [needed, setNeeded] = useState(0);
  // Nothing is hidden before the content has been measured. Half a unit is allowed for rounding:
  // content of 40 stays visible in 39.6 and disappears in 39.4.
  const isCut = needed > 0 && room < needed - 0.5;
  const width = ({ nativeEvent }: LayoutChangeEvent) => nativeEvent.layout.width;
  // Hidden by opacity and not removed, because both boxes must stay in the layout to report when
  // there is room again.
  return (
    <View
      testID={testID}
      onLayout={(event) => setRoom(width(event))}
      style={[styles.givesWay, styles.accessory, { opacity: isCut ? 0 : 1 }]}
    >
      <View onLayout={(event) => setNeeded(width(event))} style={styles.accessoryContent}>
        {children}
      </View>
    </View>
  );
}

export function MenuDivider({ testID }: Pick<MenuPartProps, "testID">): ReactElement {
  const palette = useZodaTheme();
  return (
    <View
      testID={testID}
      accessibilityRole={roleOnThisPlatform("separator")}
      style={[styles.divider, { backgroundColor: palette.borderStrong }]}
    />
  );
}

export interface MenuLabelProps extends MenuPartProps {
  /** For the heading of items with icons. */
  readonly alignWithItemIcon?: boolean;
}

/**
 * A heading aligned with item labels is kept to one line; otherwise it may wrap.
 */
export function MenuLabel({
  children,
  alignWithItemIcon = false,
  testID,
}: MenuLabelProps): ReactElement {
  const palette = useZodaTheme();
  return (
    <View
      testID={testID}
      style={[styles.label, alignWithItemIcon && { paddingLeft: MENU_ITEM_ICON_LABEL_INSET }]}
    >
      <ControlText
        controlLabel
        size={FONT_SIZES.xs}
        color={palette.menuHint}
        numberOfLines={alignWithItemIcon ? 1 : undefined}
      >
        {children}
      </ControlText>
    </View>
  );
}

/**
 * MENU_ITEM_ICON_LABEL_INSET repeats three values from here: the item's horizontal padding, the
 * icon box's width and the item's gap. Change them together, or aligned headings will no longer
 * line up with the labels. The `minWidth: 0` entries let text become narrower than its content, so
 * that it can be cut with an ellipsis.
 */
const styles = StyleSheet.create({
  row: { flexDirection: "row", alignItems: "center", gap: SPACING.sm },
  freeWidth: { flex: 1, minWidth: 0 },
  givesWay: { flexShrink: 1000, minWidth: 0 },
  menu: {
    minWidth: 160,
    padding: SPACING.sm,
    borderRadius: RADIUS.card,
  },
  item: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.m,
    minHeight: touchHeight(36),
    paddingHorizontal: SPACING.sm,
    borderRadius: RADIUS.control,
  },
  iconOnlyItem: { width: touchHeight(30, 44), paddingHorizontal: 0, justifyContent: "center" },
  trailing: { flexDirection: "row", alignItems: "center", gap: SPACING.m },
  itemIcon: { width: iconSize(16), alignItems: "center" },
  trigger: { minWidth: 0, paddingHorizontal: SPACING.sm },
  hugging: { alignSelf: "flex-start", maxWidth: "100%" },
  triggerLabel: { minWidth: 0, flexShrink: 1 },
  // A phone measures content at its natural width only with `overflow: "scroll"`, which clips just
  // the same.
  accessory: { flexDirection: "row", overflow: isNativeBuild ? "scroll" : "hidden" },
  accessoryContent: { flexDirection: "row", alignItems: "center", flexShrink: 0 },
  divider: { height: 1, marginVertical: SPACING.xs },
  label: { paddingHorizontal: SPACING.sm, paddingTop: SPACING.s, paddingBottom: SPACING.xs },
});
