import type { ReactElement, ReactNode } from "react";
import { StyleSheet, type TextStyle, View, type ViewStyle } from "react-native";
import type { ZodaPalette } from "../../theme/zodaTheme";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { byDensity, iconSize, touchHeight } from "../../tokens/phoneDensity";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES } from "../../tokens/typeScale";
import { PaintedSpinner } from "../feedback/statusMarks";
import { ControlPressable } from "../interaction";
import { Slot } from "../slot";
import { hasContent, isTextContent } from "../slotContent";
import { PAGE_ROW_PADDING, usePageContent } from "../styles/controlScopes";
import { pointerEventStyles } from "../styles/pointerEventStyles";
import {
  ControlIcon,
  type ControlInteractionState,
  ControlText,
  isActiveState,
  OnTitleLine,
  useControlAppearance,
} from "../text/controlText";

/** Exported for content that must line up with rows. */
export const LIST_ROW_METRICS = {
  height: touchHeight(36),
  paddingX: byDensity(SPACING.sm, SPACING.md),
  gap: byDensity(SPACING.m, SPACING.md),
  fontSize: FONT_SIZES.body,
} as const;

export interface ControlListRowProps {
  readonly title?: ReactNode;
  /** Defaults to 1; null lets the title wrap freely. */
  readonly titleNumberOfLines?: number | null;
  readonly titleSize?: number;
  readonly titleCanShrink?: boolean;
  readonly subtitle?: ReactNode;
  readonly subtitleNumberOfLines?: number;
  /**
   * Where marks and actions align if there is a subtitle: with the title's line (the default), at
   * the row's top ("stacked") or in its middle ("centred").
   */
  readonly subtitleLayout?: "title-line" | "stacked" | "centred";

  readonly leading?: ReactNode;
  /** A glyph to show if there is no `leading`. */
  readonly icon?: string;
  /** Shows a spinner instead of `leading` or `icon`. */
  readonly loading?: boolean;
  readonly trailing?: ReactNode;
  readonly trailingIcon?: string;

  /** Separate controls beside the row; pressing them does not press the row. */
  readonly leadingAction?: ReactNode;
  readonly action?: ReactNode;
  /** Lays `action` over the row, this far from its right edge. */
  readonly actionOverlay?: number;
  /** Puts `action` right after the title instead of at the row's end. */
  readonly actionFollowsTitle?: boolean;

  readonly selected?: boolean;
  /** Whether the row represents the current location. If given, it overrides `selected`. */
  readonly current?: boolean;
  /** The row is an ancestor of the current location. */
  readonly ancestor?: boolean;
  readonly currentFontWeight?: TextStyle["fontWeight"];
  readonly disabled?: boolean;
  readonly muted?: boolean;
  readonly quiet?: boolean;
  /** The title's colour while the row is neither hovered nor selected. */
  readonly restTitleColor?: string;
  readonly surface?: { readonly radius: number; readonly selected: string };

  readonly minHeight?: number;
  /** Applies only to a stacked row. */
  readonly paddingY?: number;
  readonly paddingEnd?: number;
  /** Omits the extra padding that rows get in page content. */
  readonly dense?: boolean;
  readonly contentAlign?: "start" | "center";

  readonly onPress?: () => void;
  /** Only on a row with `onPress`. */
  readonly onLongPress?: () => void;
  readonly expanded?: boolean;
  /** -1 keeps the row from the Tab key, for a list that the arrow keys lead through. */
  readonly tabIndex?: 0 | -1;
  readonly accessibilityLabel?: string;
  readonly accessibilityHint?: string;
  readonly testID?: string;
  readonly nativeID?: string;
}

/** Values derived from a row's props and shared by its parts. */
interface RowLook {
  readonly palette: ZodaPalette;
  readonly layout: "single" | "title-line" | "stacked" | "centred";
  readonly paddingY: number;
  readonly titleSize: number;
  readonly isSelected: boolean;
  readonly hasActions: boolean;
}

/** A list row: a leading mark, a title over a subtitle, a trailing detail, and actions. */
export function ControlListRow(row: ControlListRowProps): ReactElement {
  const { palette, fill } = useControlAppearance();
  const inPageContent = usePageContent();
  const layout = rowLayout(row);
  const { disabled = false, surface, onPress, onLongPress } = row;
  const look: RowLook = {
    palette,
    layout,
    paddingY: rowPadding(row, layout, inPageContent),
    titleSize: row.titleSize ?? LIST_ROW_METRICS.fontSize,
    isSelected: !row.ancestor && (row.current ?? row.selected ?? false),
    hasActions: hasContent(row.leadingAction) || hasContent(row.action),
  };
  const { isSelected, hasActions } = look;

  const background = (state: ControlInteractionState): string => {
    // With actions, the wrapper around the row and its actions shows the selection.
    if (hasActions) return isActiveState(state) ? fill(state, isSelected, disabled) : "transparent";
    return surface && isSelected ? surface.selected : fill(state, isSelected, disabled);
  };
  const boxStyle = (state: ControlInteractionState): ViewStyle[] => [
    rowBoxStyle(row, look),
    { backgroundColor: background(state) },
  ];
  const content = (state: ControlInteractionState) => (
    <>
      <RowLeading {...row} look={look} />
      <RowText {...row} look={look} hovered={state.hovered === true && !hasActions} />
      <RowTrailing {...row} look={look} />
    </>
  );
  const box = {
    nativeID: row.nativeID,
    testID: row.testID,
    "aria-label": row.accessibilityLabel,
    accessibilityHint: row.accessibilityHint,
    "aria-selected": isSelected,
    "aria-disabled": disabled,
    "aria-expanded": row.expanded,
    "aria-busy": row.loading ?? false,
    "aria-current": (row.current && !row.ancestor) || undefined,
  };
  const rowElement = onPress ? (
    <ControlPressable
      {...box}
      role="button"
      aria-label={row.accessibilityLabel ?? (typeof row.title === "string" ? row.title : undefined)}
      disabled={disabled}
      tabIndex={row.tabIndex}
      onPress={() => onPress()}
      onLongPress={onLongPress && (() => onLongPress())}
      style={boxStyle}
    >
      {content}
    </ControlPressable>
  ) : (
    // A browser allows aria-selected only on a few roles, and a plain box has none.
    <View {...box} aria-selected={isSelected || undefined} style={boxStyle({})}>
      {content({})}
    </View>
  );
  return hasActions ? (
    <ListRowActions {...row} look={look}>
      {rowElement}
    </ListRowActions>
  ) : (
    rowElement
  );
}

function rowLayout({ subtitle, subtitleLayout }: ControlListRowProps): RowLook["layout"] {
  if (!hasContent(subtitle)) return "single";
  return subtitleLayout === "stacked" || subtitleLayout === "centred"
    ? subtitleLayout
    : "title-line";
}

function rowPadding(
  { paddingY, dense }: ControlListRowProps,
  layout: RowLook["layout"],
  inPageContent: boolean,
): number {
  if (layout === "stacked") return paddingY ?? SPACING.sm;
  if (layout === "single") return 0;
  return layout === "title-line" && inPageContent && !dense
    ? PAGE_ROW_PADDING
    : byDensity(0, SPACING.s);
}

function rowBoxStyle(row: ControlListRowProps, { layout, paddingY, hasActions }: RowLook) {
  const { paddingX } = LIST_ROW_METRICS;
  const isTop = layout === "stacked" || layout === "title-line";
  return {
    flexDirection: "row",
    alignItems: isTop ? "flex-start" : "center",
    justifyContent: row.contentAlign === "center" ? "center" : "flex-start",
    gap: LIST_ROW_METRICS.gap,
    minHeight: touchHeight(row.minHeight ?? LIST_ROW_METRICS.height),
    paddingLeft: paddingX,
    paddingRight: row.paddingEnd ?? paddingX,
    paddingVertical: paddingY,
    borderRadius: row.surface?.radius ?? RADIUS.xs,
    ...(hasActions && (row.actionFollowsTitle ? styles.shrinking : styles.freeWidth)),
  } as const;
}

type RowPartProps = ControlListRowProps & { readonly look: RowLook };

function RowLeading({ loading, leading, icon, quiet, disabled, look }: RowPartProps): ReactNode {
  const { palette, isSelected } = look;
  if (loading) {
    return onTitleLine(
      look,
      <View style={styles.spinner}>
        <PaintedSpinner size={16} color={palette.textSecondary} />
      </View>,
    );
  }
  if (hasContent(leading)) return onTitleLine(look, leading);
  if (!icon) return null;
  const enabledColor = quiet && !isSelected ? palette.textSecondary : palette.text;
  return onTitleLine(
    look,
    <ControlIcon name={icon} color={disabled ? palette.textTertiary : enabledColor} />,
  );
}

function RowTrailing({ trailing, trailingIcon, look }: RowPartProps): ReactNode {
  const isText = isTextContent(trailing);
  const words = (
    <View style={styles.shrinking}>
      <RowDetail>{trailing}</RowDetail>
    </View>
  );
  const detail = hasContent(trailing) && (isText ? words : <Slot>{trailing}</Slot>);
  const slot = onTitleLine(
    look,
    trailingIcon ? (
      <View style={styles.trailing}>
        {detail}
        <ControlIcon name={trailingIcon} color={look.palette.textSecondary} />
      </View>
    ) : (
      detail
    ),
  );
  // Limit a long detail to half of the row, so that the title keeps its space.
  return isText && slot ? <View style={styles.half}>{slot}</View> : slot;
}

/** A row's secondary content: text is rendered muted, and elements unchanged. */
export function RowDetail({
  numberOfLines = 1,
  children,
}: {
  readonly numberOfLines?: number;
  readonly children: ReactNode;
}): ReactNode {
  const { muted } = useZodaTheme();
  if (!isTextContent(children)) return children;
  return (
    <ControlText size={FONT_SIZES.sm} color={muted} numberOfLines={numberOfLines}>
      {children}
    </ControlText>
  );
}

/** In the "title-line" layout, centres a slot on the title's first line. */
function onTitleLine({ layout, titleSize }: RowLook, slot: ReactNode): ReactNode {
  if (!hasContent(slot)) return null;
  if (layout !== "title-line") return slot;
  return <OnTitleLine size={titleSize}>{slot}</OnTitleLine>;
}

function RowText({
  look,
  hovered,
  ...row
}: RowPartProps & { readonly hovered: boolean }): ReactElement {
  const { subtitle, titleNumberOfLines = 1 } = row;
  const hugs = row.contentAlign === "center" || row.actionFollowsTitle;
  const width = row.titleCanShrink === false ? styles.naturalWidth : styles.freeWidth;
  return (
    <View style={[styles.text, hugs ? styles.shrinking : width]}>
      <ControlText
        size={look.titleSize}
        color={titleColor(row, look, hovered)}
        numberOfLines={titleNumberOfLines ?? undefined}
        style={{ fontWeight: titleWeight(row) }}
      >
        {row.title}
      </ControlText>
      {hasContent(subtitle) && (
        <RowDetail numberOfLines={row.subtitleNumberOfLines}>{subtitle}</RowDetail>
      )}
    </View>
  );
}

function titleColor(
  { restTitleColor, disabled, muted, quiet, ancestor }: ControlListRowProps,
  { palette, isSelected }: RowLook,
  hovered: boolean,
): string {
  if (restTitleColor && !hovered && !isSelected && !disabled && !muted) return restTitleColor;
  if (ancestor && !disabled) return palette.text;
  if (muted || disabled) return palette.textTertiary;
  return quiet && !isSelected ? palette.textSecondary : palette.text;
}

function titleWeight(row: ControlListRowProps): TextStyle["fontWeight"] {
  if (row.ancestor) return "600";
  return row.current ? (row.currentFontWeight ?? "500") : undefined;
}

/** Wraps a row and its actions in one shared background. */
function ListRowActions({
  leadingAction,
  action,
  actionOverlay,
  actionFollowsTitle = false,
  surface,
  look,
  children,
}: RowPartProps & { readonly children: ReactNode }): ReactElement {
  const { palette, isSelected, layout } = look;
  const selectedFill = surface?.selected ?? palette.surface2;
  const isTop = layout === "title-line";
  const placedAction = onRowLine(look, action);
  const isOver = actionOverlay !== undefined && !actionFollowsTitle && hasContent(action);
  return (
    <View
      style={[
        styles.withActions,
        {
          borderRadius: surface?.radius ?? RADIUS.xs,
          backgroundColor: isSelected ? selectedFill : "transparent",
        },
      ]}
    >
      {onRowLine(look, leadingAction)}
      {children}
      {isOver ? (
        <View
          style={[
            styles.overlay,
            pointerEventStyles.boxNone,
            { right: actionOverlay },
            isTop && styles.atTop,
          ]}
        >
          {placedAction}
        </View>
      ) : (
        placedAction
      )}
    </View>
  );
}

/** Aligns an action, which is outside the row's box, with the title's line. */
function onRowLine(look: RowLook, action: ReactNode): ReactNode {
  if (!hasContent(action)) return null;
  if (look.layout !== "title-line") return <Slot>{action}</Slot>;
  return (
    <View
      testID="list-row-action-line"
      style={[styles.actionLine, { paddingVertical: look.paddingY }]}
    >
      <OnTitleLine size={look.titleSize} control>
        {action}
      </OnTitleLine>
    </View>
  );
}

const styles = StyleSheet.create({
  freeWidth: { flex: 1, minWidth: 0 },
  shrinking: { flexGrow: 0, flexShrink: 1, minWidth: 0 },
  half: { maxWidth: "50%" },
  naturalWidth: { flexGrow: 0, flexShrink: 0 },
  text: { minWidth: 0, gap: SPACING.xxs },
  // As wide as the icon that it replaces, so that the title does not shift.
  spinner: { width: iconSize(16), alignItems: "center" },
  trailing: { flexDirection: "row", alignItems: "center", gap: SPACING.sm },
  withActions: { flexDirection: "row", alignItems: "center" },
  overlay: {
    position: "absolute",
    top: 0,
    bottom: 0,
    flexDirection: "row",
    alignItems: "center",
  },
  atTop: { alignItems: "flex-start" },
  actionLine: { alignSelf: "flex-start", flexDirection: "row" },
});
