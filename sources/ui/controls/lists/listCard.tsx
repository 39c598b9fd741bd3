/*
 * Draws one list entry as a card, with a title area, a side column of badges and controls, and a
 * body that may fold, and also draws a toolbar row. The card passes its props and a narrow-window
 * flag to its parts, which decide from them what to render. The open state belongs to the caller:
 * pressing the title or the chevron just calls `onPress`, and the card folds or unfolds when a new
 * `expanded` value arrives. Hovering the header tints it and is passed to the side column through
 * ListCardHover.
 */
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { createContext, type ReactElement, type ReactNode, useLayoutEffect, useRef } from "react";
import { StyleSheet, Text, View } from "react-native";
import { Collapse, CollapseChevronGlyph, CollapseChevronHost } from "../../motion/motionPrimitives";
import type { ZodaPalette } from "../../theme/zodaTheme";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { CARD_RADIUS, CONTROL_HEIGHT, CONTROL_RADIUS } from "../../tokens/kitMetrics";
import { touchHitSlop } from "../../tokens/phoneDensity";
import { SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES, Typography } from "../../tokens/typeScale";
import { useAreaAttention } from "../buttons/hoverReveal";
import { buttonColors, Interactive } from "../interactive";
import { hasContent } from "../slotContent";
import { RaisedSurfaceScope } from "../styles/controlScopes";
import { KitIcon } from "../text/kitIcon";

/**
 * `onPress` and `expanded` work together but are separate. With `expanded` alone the card still
 * folds, but it has neither a title button nor a chevron, so the caller must change the value by
 * other means.
 */
export interface ListCardProps {
  readonly title: string;
  readonly subtitle?: string;
  readonly icon?: string;
  /** Rendered instead of the icon. */
  readonly leading?: ReactNode;
  readonly badges?: ReactNode;
  /** Controls at the end of the header. */
  readonly trailing?: ReactNode;
  readonly children?: ReactNode;
  /** At the end of the body. */
  readonly actions?: ReactNode;
  /** Makes the title a button. On a collapsible card, the chevron calls it too. */
  readonly onPress?: () => void;
  /** If given, the card is collapsible and this says whether its body is open. */
  readonly expanded?: boolean;
  readonly selected?: boolean;
  readonly disabled?: boolean;
  /**
   * Wins over `selected` in the card's fill and the icon's colour. `disabled` in turn wins over it
   * for the title and the icon, but leaves the fill as it is.
   */
  readonly warning?: boolean;
  readonly headerHover?: boolean;
  /**
   * Also the prefix for the ids of the card's parts: "card" gives "card-metadata" and
   * "card-disclosure". Without it the parts get no id.
   */
  readonly testID?: string;
}

/** In a narrower window the header puts badges and controls under the title. */
const NARROW_WINDOW = 640;

/** Whether the enclosing card's header is hovered; null outside a card. */
export const ListCardHover = createContext<boolean | null>(null);

/** A list entry for content that does not fit in a row. */
export function ListCard(card: ListCardProps): ReactElement {
  const { expanded, selected, disabled = false, warning, headerHover = true, testID } = card;
  const palette = useZodaTheme();
  // The comparison is strict, so a window 640 wide still gets the wide layout and one of 639 the
  // narrow one.
  const isNarrow = useWindowSize().width < NARROW_WINDOW;
  const { hovered, bind } = useAreaAttention();
  const surface = warning ? palette.warnTint : selected ? palette.accentTint : palette.card;
  // Holds back just the tint. ListCardHover gets the plain `hovered` value, so controls in the
  // side column can respond to it even if `headerHover` is false.
  const isTinted = hovered && headerHover && !disabled;
  // The body depends on `expanded` being undefined, not falsy: false means a collapsible card that
  // is closed, while undefined means a body that is always shown.
  return (
    <View testID={testID} style={[styles.card, { backgroundColor: surface }]}>
      <View
        {...bind}
        style={[
          styles.header,
          !isNarrow && styles.wideHeader,
          { backgroundColor: isTinted ? palette.hoverSoft : "transparent" },
        ]}
      >
        <CardTitleArea {...card} isNarrow={isNarrow} />
        <ListCardHover value={hovered}>
          <CardSide {...card} isNarrow={isNarrow} />
        </ListCardHover>
      </View>
      {expanded === undefined ? (
        <CardBody {...card} isNarrow={isNarrow} />
      ) : (
        <FoldingBody open={expanded}>
          {hasBody(card) ? <CardBody {...card} isNarrow={isNarrow} /> : null}
        </FoldingBody>
      )}
    </View>
  );
}

type CardPartProps = ListCardProps & { readonly isNarrow: boolean };

/**
 * An icon name of zero length still counts, so the leading column stays reserved and the body
 * stays indented, though no glyph is drawn.
 */
const hasLeading = ({ leading, icon }: ListCardProps) => hasContent(leading) || icon !== undefined;
/**
 * ListCard checks this before creating CardBody, although CardBody checks it too. An element is
 * truthy even if it renders nothing, so FoldingBody needs a real null to know that the body is
 * gone.
 */
const hasBody = ({ children, actions }: ListCardProps) =>
  hasContent(children) || hasContent(actions);

function CardTitleArea(card: CardPartProps): ReactElement {
  const { title, subtitle, leading, icon, onPress, expanded, disabled = false, testID } = card;
  const palette = useZodaTheme();
  // In a wide header the outermost element must take the free width: this View if there is no
  // handler, otherwise the button around it. A narrow header is a column, where the same flex
  // would act on the height.
  const content = (
    <View style={[styles.titleArea, !card.isNarrow && !onPress && styles.freeWidth]}>
      {hasLeading(card) && (
        <View testID={testID && `${testID}-leading`} style={styles.leading}>
          {hasContent(leading) ? (
            leading
          ) : icon ? (
            <KitIcon name={icon} size={24} color={iconColor(card, palette)} />
          ) : null}
        </View>
      )}
      <View style={styles.titles}>
        <Text style={[styles.title, { color: titleColor(card, palette) }]}>{title}</Text>
        {subtitle ? (
          <Text style={[styles.subtitle, { color: disabled ? palette.textFaint : palette.muted }]}>
            {subtitle}
          </Text>
        ) : null}
      </View>
    </View>
  );
  if (!onPress) return content;
  // The label fixes the button's accessible name to the title, leaving out the subtitle. The arrow
  // function drops the press event, since `onPress` takes no arguments.
  return (
    <Interactive
      role="button"
      aria-label={title}
      aria-expanded={expanded}
      disabled={disabled}
      onPress={() => onPress()}
      style={[styles.titleButton, !card.isNarrow && styles.freeWidth]}
    >
      {content}
    </Interactive>
  );
}

function titleColor({ disabled, warning }: ListCardProps, palette: ZodaPalette): string {
  if (disabled) return palette.textFaint;
  return warning ? palette.warn : palette.text;
}

/**
 * Shares the title's colour when disabled or in warning, so the two match. Selection changes the
 * icon but not the title.
 */
function iconColor(card: ListCardProps, palette: ZodaPalette): string {
  if (card.disabled || card.warning) return titleColor(card, palette);
  return card.selected ? palette.accentText : palette.textSubtle;
}

/** Badges and controls beside the title. */
function CardSide({
  title,
  badges,
  trailing,
  expanded,
  onPress,
  disabled = false,
  isNarrow,
  testID,
}: CardPartProps): ReactElement | null {
  const hasBadges = hasContent(badges);
  // Set only if the card has both a handler and a defined `expanded`; it decides whether the
  // chevron exists.
  const toggle = expanded === undefined ? undefined : onPress;
  // Rendering an empty View instead would still cost the header a gap.
  if (!hasBadges && !hasContent(trailing) && !toggle) return null;
  // The column stretches to the height of a wide header, so badges go to its top and controls to
  // its bottom. Without badges, the controls are centred.
  return (
    <View
      testID={testID && `${testID}-metadata`}
      style={[
        styles.side,
        { justifyContent: hasBadges ? "space-between" : "center" },
        !isNarrow && [styles.wideSide, hasBadges && { minWidth: 96 }],
      ]}
    >
      {hasBadges && (
        <View
          testID={testID && `${testID}-badges`}
          style={[styles.badges, { justifyContent: isNarrow ? "flex-start" : "flex-end" }]}
        >
          {badges}
        </View>
      )}
      {(hasContent(trailing) || toggle) && (
        <View testID={testID && `${testID}-controls`} style={styles.controls}>
          {trailing}
          {toggle && (
            <ListCardDisclosureButton
              title={title}
              open={expanded === true}
              disabled={disabled}
              onPress={toggle}
              testID={testID && `${testID}-disclosure`}
            />
          )}
        </View>
      )}
    </View>
  );
}

interface ListCardDisclosureButtonProps {
  readonly title: string;
  readonly open: boolean;
  readonly disabled: boolean;
  readonly onPress: () => void;
  readonly testID?: string;
}

function ListCardDisclosureButton({
  title,
  open,
  disabled,
  onPress,
  testID,
}: ListCardDisclosureButtonProps): ReactElement {
  const { textFaint } = useZodaTheme();
  // The label includes the title, as in "Expand Build", to tell the chevrons of several cards
  // apart. Background and glyph take their colours from the same press state, and `disabled`
  // overrides both, so a disabled chevron does not light up under the pointer.
  return (
    <Interactive
      role="button"
      aria-label={`${open ? "Collapse" : "Expand"} ${title}`}
      aria-expanded={open}
      disabled={disabled}
      hitSlop={touchHitSlop(CONTROL_HEIGHT.sm, 4)}
      onPress={() => onPress()}
      testID={testID}
      style={(state) => [
        styles.disclosure,
        { backgroundColor: disabled ? "transparent" : buttonColors("ghost", state).bg },
      ]}
    >
      {(state) => (
        <CollapseChevronHost open={open}>
          <CollapseChevronGlyph color={disabled ? textFaint : buttonColors("ghost", state).fg} />
        </CollapseChevronHost>
      )}
    </Interactive>
  );
}

function CardBody(card: CardPartProps): ReactElement | null {
  if (!hasBody(card)) return null;
  // The extra indent puts the body's left edge under the title, past the header's padding, the
  // leading column and the gap. A narrow card keeps the plain padding and uses its full width.
  const isUnderTitle = !card.isNarrow && hasLeading(card);
  return (
    <View style={[styles.body, isUnderTitle && styles.underTitle]}>
      <RaisedSurfaceScope>{card.children}</RaisedSurfaceScope>
      {hasContent(card.actions) && <View style={styles.actions}>{card.actions}</View>}
    </View>
  );
}

/**
 * Keeps rendering the last body while collapsing, in case the caller removes it as it closes the
 * card.
 */
function FoldingBody({
  open,
  children,
}: {
  readonly open: boolean;
  readonly children: ReactElement | null;
}): ReactElement | null {
  const last = useRef<ReactElement>(null);
  // Has no dependency list, so it runs after every commit. A null body is skipped, which leaves
  // the previous one in the ref for the closing animation.
  useLayoutEffect(() => {
    if (children) last.current = children;
  });
  // Suppose the body was A and the caller passes null while closing: A is still drawn as it folds.
  // If the card is open, null means that it is empty now, so A must not come back. A card that
  // never had a body gets no Collapse at all.
  const content = children ?? (open ? null : last.current);
  return content && <Collapse open={open}>{content}</Collapse>;
}

export interface ListToolbarProps {
  readonly action?: ReactNode;
  /** At the end of the row, or on a line of its own. */
  readonly trailing?: ReactNode;
  readonly testID?: string;
}

/** A toolbar above a list. */
export function ListToolbar({ action, trailing, testID }: ListToolbarProps): ReactElement {
  // The flexible spacer takes the leftover width and so pushes `trailing` to the end of its line.
  return (
    <View testID={testID} style={styles.toolbar}>
      {action}
      {hasContent(trailing) && (
        <>
          <View style={styles.freeWidth} />
          {trailing}
        </>
      )}
    </View>
  );
}

/**
 * Used for both the leading column and the titles. Both centre their contents, so an icon and a
 * title without a subtitle share a middle line.
 */
const TITLE_MIN_HEIGHT = 44;
/**
 * Also part of the body's indent in `underTitle`, so the two move together.
 */
const LEADING_WIDTH = 24;

/**
 * The card's hidden overflow keeps the header's tint inside the rounded corners. `minWidth: 0`
 * lets a flexible box become narrower than its text, so a long title wraps instead of pushing the
 * side column out.
 */
const styles = StyleSheet.create({
  freeWidth: { flex: 1, minWidth: 0 },
  card: { borderRadius: CARD_RADIUS, overflow: "hidden" },
  header: { gap: SPACING.md, padding: SPACING.md },
  wideHeader: { flexDirection: "row", alignItems: "center" },
  titleButton: { alignSelf: "stretch", justifyContent: "center" },
  titleArea: { flexDirection: "row", gap: SPACING.md },
  leading: {
    width: LEADING_WIDTH,
    minHeight: TITLE_MIN_HEIGHT,
    alignItems: "center",
    justifyContent: "center",
  },
  titles: {
    flex: 1,
    minWidth: 0,
    minHeight: TITLE_MIN_HEIGHT,
    justifyContent: "center",
    gap: SPACING.xxs,
  },
  title: { ...Typography.text(FONT_SIZES.body), fontWeight: "500" },
  subtitle: { ...Typography.text(FONT_SIZES.sm), lineHeight: 18 },
  side: { alignSelf: "stretch", gap: SPACING.s },
  wideSide: { maxWidth: "48%", alignItems: "flex-end" },
  badges: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: SPACING.s },
  controls: {
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "flex-end",
    gap: SPACING.s,
  },
  disclosure: {
    width: CONTROL_HEIGHT.sm,
    height: CONTROL_HEIGHT.sm,
    alignItems: "center",
    justifyContent: "center",
    borderRadius: CONTROL_RADIUS,
  },
  body: { gap: SPACING.m, paddingHorizontal: SPACING.md, paddingBottom: SPACING.md },
  underTitle: { paddingLeft: SPACING.md + LEADING_WIDTH + SPACING.md },
  actions: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: SPACING.sm },
  toolbar: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: SPACING.md },
});
