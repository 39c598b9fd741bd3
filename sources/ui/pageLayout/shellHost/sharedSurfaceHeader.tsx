/*
 * Draws the header of a page or pane in one of two forms. `SharedSurfaceHeader` measures its
 * width, asks the shell whether it is hosted and which slot is free for it, registers itself with
 * the shell, and hands the results to the hosted or the stand-alone form. Both forms build on the
 * same title, follower, navigation and subtitle pieces, so a change to one of those shows in both.
 * The hosted form also sets a context, which subtitles below it read to decide whether to appear.
 */
import { createContext, type ReactElement, type ReactNode, useContext } from "react";
import {
  type StyleProp,
  StyleSheet,
  Text,
  type TextStyle,
  View,
  type ViewStyle,
} from "react-native";
import { Slot } from "../../controls/slot";
import { hasContent } from "../../controls/slotContent";
import { HeaderActionScope } from "../../controls/styles/controlScopes";
import { ControlText } from "../../controls/text/controlText";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { touchHeight } from "../../tokens/phoneDensity";
import { PAGE_GUTTER, PAGE_GUTTER_COMPACT, SPACING } from "../../tokens/spacingTokens";
import { Typography } from "../../tokens/typeScale";
import { boxStyles, centredRow } from "../boxStyles";
import { useBreadcrumbTitleStyle } from "../headings/breadcrumb";
import { type MeasuredWidth, useMeasuredWidth } from "../measuredWidth";
import { DESKTOP_TITLE_BAR_HEIGHT } from "./desktopTitleBarMetrics";
import {
  activeTabLabel,
  normalizeTitle,
  useIsSharedShellHosted,
  useRegisterPageHeaderTitle,
  useRegisterPortaledHeader,
  useSharedShellPresentation,
  useSidebarSectionsHosted,
  useSurfaceHeaderSlot,
} from "./sharedShellHost";
import { surfaceHeaderPortal } from "./surfaceHeaderPortal";

/**
 * The limit is exclusive: a measured width of 619 is narrow, 620 is not.
 */
const NARROW_BELOW = 620;
/**
 * Left padding of a stand-alone subtitle when there is an icon and room for it; a narrow header
 * uses 0 instead.
 */
const ICON_INDENT = 42;

export interface SharedSurfaceHeaderProps {
  readonly title: string;
  /** Replaces the title's text but not its accessibility label. */
  readonly titleContent?: ReactNode;
  /** Replaces the whole title, for example by a breadcrumb. */
  readonly identity?: ReactNode;
  /**
   * Wins over `identity`, because `Title` checks it first. With nothing else to show, the whole
   * header disappears.
   */
  readonly titleHidden?: boolean;
  /**
   * Drawn by the stand-alone form only.
   */
  readonly icon?: ReactNode;
  /** Follows the title directly. */
  readonly accessory?: ReactNode;
  /**
   * Stand after the accessory, in a row of their own.
   */
  readonly actions?: ReactNode;
  /** Stand at the end of the row. */
  readonly controls?: ReactNode;
  /**
   * Goes below the main row. In the stand-alone form its presence also replaces the bottom rule
   * with plain spacing.
   */
  readonly navigation?: ReactNode;
  /** The subtitle area. */
  readonly children?: ReactNode;
  /** Keeps the stand-alone form inside the shell too, with smaller insets. */
  readonly compact?: boolean;
  readonly testID?: string;
}

interface FormProps {
  readonly header: SharedSurfaceHeaderProps;
  /**
   * Each form spreads this onto its outermost view, so that the width measured is that of the
   * header and not of one of its rows.
   */
  readonly box: MeasuredWidth["measured"] & { readonly testID: string };
}

/**
 * False by default, so a subtitle outside a hosted header shows its text in full.
 */
const InHostedHeader = createContext(false);

/** The header of a page or pane. Inside the shared shell its row belongs to the shell's page slot. */
export function SharedSurfaceHeader(header: SharedSurfaceHeaderProps): ReactElement | null {
  const { width, measured } = useMeasuredWidth();
  // The width is undefined until the first measurement, and the header counts as wide until then.
  const isNarrow = width !== undefined && width < NARROW_BELOW;
  // `compact` opts out of hosting even inside the shell.
  const isHosted = useIsSharedShellHosted() && !header.compact;
  const slot = useSurfaceHeaderSlot();
  // Only a wide hosted header uses the slot. A narrow one, or one that finds no slot, keeps its
  // row in the page.
  const portalTarget = isHosted && !isNarrow ? slot : null;
  // Both registrations stand before the early return below: hooks must run in the same order on
  // every render, including those where the header draws nothing.
  useRegisterPortaledHeader(portalTarget !== null);
  useRegisterPageHeaderTitle(portalTarget ? null : header.title);

  const { identity, accessory, actions, controls, navigation, children } = header;
  // Avoids an empty bar with padding and a border. An icon alone does not keep the header, since
  // it is not shown without the title.
  if (
    header.titleHidden &&
    ![identity, accessory, actions, controls, navigation, children].some(hasContent)
  )
    return null;
  const box = { ...measured, testID: header.testID ?? "shared-surface-header" };
  return isHosted ? (
    <HostedForm header={header} box={box} portalTarget={portalTarget} />
  ) : (
    <StandaloneForm header={header} box={box} isNarrow={isNarrow} />
  );
}

/**
 * Places the row in the slot or in the page, while navigation and subtitle stay in the page either
 * way.
 */
function HostedForm({
  header,
  box,
  portalTarget,
}: FormProps & { readonly portalTarget: View | null }): ReactElement {
  const titleStyle = useBreadcrumbTitleStyle();
  const presentation = useSharedShellPresentation();
  // With sections in the sidebar the active tab's label is left out of the comparison, so it
  // cannot suppress the title.
  const tabLabel = useSidebarSectionsHosted() ? undefined : activeTabLabel(presentation);
  const isNamedByTab =
    tabLabel !== undefined && normalizeTitle(tabLabel) === normalizeTitle(header.title);
  // The breadcrumb makes the title redundant only when the row goes to the slot. A header that
  // keeps its row in the page still shows its title.
  const isNamedByBreadcrumb =
    portalTarget && presentation?.breadcrumb && presentation.breadcrumbIncludesTitle;
  // Built once and used in exactly one of two places below. An `identity` is drawn even if a tab
  // or breadcrumb already names the page; plain title text is not.
  const row = (
    <>
      {(header.identity || !(isNamedByTab || isNamedByBreadcrumb)) && (
        <Title header={header} style={titleStyle} />
      )}
      <TitleFollowers {...header} />
      {header.controls ? (
        <View style={[styles.controls, styles.atEnd]}>{header.controls}</View>
      ) : null}
    </>
  );
  // The outer box has the gutter while the row is inside it. Once the row is portaled the box has
  // none, so the two blocks carry it themselves and it is never applied twice.
  const blockInset = portalTarget ? styles.gutter : undefined;
  return (
    <InHostedHeader value={true}>
      {portalTarget &&
        surfaceHeaderPortal(<HeaderActionScope>{row}</HeaderActionScope>, portalTarget)}
      <View {...box} style={[styles.box, !portalTarget && styles.gutter]}>
        {!portalTarget && (
          <View testID="shared-surface-header-row" style={styles.hostedRow}>
            {row}
          </View>
        )}
        <NavigationBlock style={blockInset}>{header.navigation}</NavigationBlock>
        <SubtitleBlock style={[styles.hostedSubtitle, blockInset]}>{header.children}</SubtitleBlock>
      </View>
    </InHostedHeader>
  );
}

function StandaloneForm({
  header,
  box,
  isNarrow,
}: FormProps & { readonly isNarrow: boolean }): ReactElement {
  const { icon, compact, navigation } = header;
  const { text, border } = useZodaTheme();
  const presentation = useSharedShellPresentation();
  // The shell's breadcrumb stands in for the title only if the shell presents exactly this title
  // and the breadcrumb contains it. Without a presentation the comparison fails and the header's
  // own title is drawn.
  const breadcrumb =
    compact && presentation?.title === header.title && presentation.breadcrumbIncludesTitle
      ? presentation.breadcrumb
      : null;
  return (
    <View
      {...box}
      style={[
        styles.box,
        styles.standalone,
        compact ? styles.compactGutter : styles.gutter,
        navigation ? styles.aboveNavigation : styles.ruled,
        { borderColor: border },
      ]}
    >
      <View
        testID="shared-surface-header-row"
        style={[styles.mainRow, { gap: isNarrow ? SPACING.s : SPACING.xl }]}
      >
        <View style={[boxStyles.fill, styles.titleCluster]}>
          {icon && !header.titleHidden && !breadcrumb ? (
            <View style={styles.icon}>{icon}</View>
          ) : null}
          {breadcrumb || <Title header={header} style={[styles.largeTitle, { color: text }]} />}
          <TitleFollowers {...header} />
        </View>
        {header.controls ? <View style={styles.controls}>{header.controls}</View> : null}
      </View>
      <NavigationBlock>{navigation}</NavigationBlock>
      <SubtitleBlock style={{ paddingLeft: icon && !isNarrow ? ICON_INDENT : 0 }}>
        {header.children}
      </SubtitleBlock>
    </View>
  );
}

function Title({
  header,
  style,
}: {
  readonly header: SharedSurfaceHeaderProps;
  readonly style: StyleProp<TextStyle>;
}): ReactElement | null {
  // The order matters: hidden beats `identity`, and `identity` beats text.
  if (header.titleHidden) return null;
  if (header.identity) return <View style={boxStyles.shrink}>{header.identity}</View>;
  // Only a null or undefined `titleContent` falls back to the title; an empty string would leave
  // the heading blank. The label stays the plain title, whatever node is shown.
  return (
    <Text
      role="heading"
      aria-label={header.title}
      numberOfLines={1}
      style={[style, boxStyles.shrink]}
    >
      {header.titleContent ?? header.title}
    </Text>
  );
}

function TitleFollowers({ accessory, actions }: SharedSurfaceHeaderProps): ReactElement {
  return (
    <>
      <Slot>{accessory}</Slot>
      {actions ? <View style={styles.actions}>{actions}</View> : null}
    </>
  );
}

interface BlockProps {
  readonly style?: StyleProp<ViewStyle>;
  readonly children?: ReactNode;
}

/**
 * Returns null for missing content, because an empty view would still take up its top padding.
 */
function NavigationBlock({ style, children }: BlockProps): ReactElement | null {
  return children ? (
    <View testID="shared-surface-header-navigation" style={[styles.navigation, style]}>
      {children}
    </View>
  ) : null;
}

function SubtitleBlock({ style, children }: BlockProps): ReactElement | null {
  return children ? (
    <View testID="shared-surface-header-subtitle" style={style}>
      {children}
    </View>
  ) : null;
}

export interface SharedSurfaceSubtitleProps {
  /** The text only says what the page is for, which a hosted header leaves out. */
  readonly purpose?: boolean;
  readonly children?: ReactNode;
  readonly testID?: string;
}

export function SharedSurfaceSubtitle({
  purpose = false,
  ...text
}: SharedSurfaceSubtitleProps): ReactElement | null {
  const { muted } = useZodaTheme();
  // The context is read first so that the hook runs on every render. With the operands swapped,
  // `purpose` would decide whether it is called.
  if (useContext(InHostedHeader) && purpose) return null;
  return (
    <ControlText {...text} size={12} color={muted} numberOfLines={2} style={styles.subtitle} />
  );
}

/**
 * `hostedRow` has a fixed height to match the title bar, while `mainRow` has only a minimum, so
 * controls that wrap onto a second line can make it taller. The gap of `mainRow` is 0 here because
 * the form sets it inline from the measured width.
 */
const styles = StyleSheet.create({
  box: { alignSelf: "stretch" },
  gutter: { paddingHorizontal: PAGE_GUTTER },
  compactGutter: { paddingHorizontal: PAGE_GUTTER_COMPACT },
  hostedRow: { ...centredRow(SPACING.md), height: DESKTOP_TITLE_BAR_HEIGHT },
  hostedSubtitle: { paddingVertical: SPACING.md },
  standalone: { gap: SPACING.xxs, paddingTop: SPACING.m },
  ruled: { paddingBottom: SPACING.md, borderBottomWidth: 1 },
  aboveNavigation: { paddingBottom: SPACING.xl },
  mainRow: { ...centredRow(0), minHeight: touchHeight(36) },
  titleCluster: centredRow(SPACING.md),
  icon: { height: 28, alignItems: "center", justifyContent: "center" },
  largeTitle: { ...Typography.text(20), fontWeight: "400", letterSpacing: -0.5 },
  actions: centredRow(SPACING.m),
  controls: {
    ...centredRow(SPACING.xs),
    flexWrap: "wrap",
    justifyContent: "flex-end",
    flexShrink: 1,
    maxWidth: "100%",
  },
  atEnd: { marginLeft: "auto" },
  navigation: { paddingTop: SPACING.sm },
  subtitle: { lineHeight: 19 },
});
