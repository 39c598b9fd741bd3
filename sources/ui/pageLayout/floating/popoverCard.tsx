/*
 * Draws a card with a head, free content and an optional footer, either in place or floating
 * beside an anchor. The anchored card measures its content inside a scroll view and passes that
 * height to FloatingPanel, which picks the side to open on. A new measurement re-renders the panel
 * and can change that side. The in-place card skips both the scroll view and the measuring.
 */
import { clamp } from "@zanvo/zoda/lib/numbers";
import { type ReactElement, type ReactNode, useState } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import type { AnchorRectangle } from "../../controls/menus/windowPlace";
import { Slot } from "../../controls/slot";
import { PageContentScope, UnifiedLookScope } from "../../controls/styles/controlScopes";
import { ControlText } from "../../controls/text/controlText";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";
import { boxStyles, centredRow } from "../boxStyles";
import { FloatingPanel } from "./floatingPanel";

export const POPOVER_CARD_WIDTH = 340;
/**
 * Requested widths are held between these bounds: 200 becomes 330, 500 becomes 390, and a missing
 * width gives 340.
 */
const MIN_WIDTH = 330;
const MAX_WIDTH = 390;
/** Stands in for the card's height until it has been measured. */
const TYPICAL_HEIGHT = 200;

export interface PopoverCardProps {
  readonly title: string;
  readonly subtitle?: string;
  readonly leading?: ReactNode;
  readonly badge?: ReactNode;
  readonly children?: ReactNode;
  readonly actions?: ReactNode;
  readonly endActions?: ReactNode;
  readonly width?: number;
  /** Undefined renders the card in place, null hides it, and a rectangle floats it next to that. */
  readonly anchor?: AnchorRectangle | null;
  readonly align?: "start" | "end";
  readonly onClose?: () => void;
  readonly testID?: string;
}

export function PopoverCard(props: PopoverCardProps): ReactElement | null {
  const { title, anchor, testID = "popover-card" } = props;
  const { menu, black } = useZodaTheme();
  // Only the anchored branch updates this, so the first floating render chooses its side with 200.
  const [height, setHeight] = useState(TYPICAL_HEIGHT);
  // This return has to follow the hooks above, or an anchor that switches between null and a
  // rectangle would change the number of hooks between renders.
  if (anchor === null) return null;

  const width = clamp(props.width ?? POPOVER_CARD_WIDTH, MIN_WIDTH, MAX_WIDTH);
  const content = <CardContent {...props} testID={testID} />;
  // The scroll view reports the height of its content, not of the card, so a card squeezed by a
  // low panel still asks for its full height.
  const card = (
    <View
      testID={testID}
      aria-label={title}
      style={[styles.card, { ...SHADOW, shadowColor: black, width, backgroundColor: menu }]}
    >
      {anchor ? (
        <ScrollView
          keyboardShouldPersistTaps="handled"
          onContentSizeChange={(_width, measured) => setHeight(measured)}
        >
          {content}
        </ScrollView>
      ) : (
        content
      )}
    </View>
  );
  if (!anchor) return card;
  return (
    <FloatingPanel
      anchor={anchor}
      width={width}
      height={height}
      offset={6}
      align={props.align}
      accessibilityLabel={title}
      onRequestClose={props.onClose}
    >
      {card}
    </FloatingPanel>
  );
}

/**
 * The footer exists only when at least one action group is given, so a card without actions shows
 * no divider line.
 */
function CardContent({
  title,
  subtitle,
  leading,
  badge,
  children,
  actions,
  endActions,
  testID,
}: PopoverCardProps): ReactElement {
  const { text, muted, surface2 } = useZodaTheme();
  return (
    <UnifiedLookScope>
      <PageContentScope enabled={false}>
        <View style={styles.content}>
          <View style={styles.head}>
            <Slot>{leading}</Slot>
            <View style={boxStyles.fill}>
              <ControlText size={14} color={text} numberOfLines={1} style={boxStyles.semiBold}>
                {title}
              </ControlText>
              {subtitle ? (
                <ControlText size={12.5} color={muted} numberOfLines={1}>
                  {subtitle}
                </ControlText>
              ) : null}
            </View>
            <Slot>{badge}</Slot>
          </View>
          {children}
          {actions || endActions ? (
            <View
              testID={`${testID}-footer`}
              style={[styles.actions, styles.footer, { borderTopColor: surface2 }]}
            >
              {actions}
              {endActions ? <View style={[styles.actions, styles.atEnd]}>{endActions}</View> : null}
            </View>
          ) : null}
        </View>
      </PageContentScope>
    </UnifiedLookScope>
  );
}

/**
 * The shadow colour is added from the theme at render time.
 */
const SHADOW = {
  shadowOpacity: 0.4,
  shadowRadius: 20,
  shadowOffset: { width: 0, height: 12 },
  elevation: 10,
} as const;

/**
 * flexShrink lets the card become lower than its content, which then scrolls. The automatic left
 * margin pushes endActions to the right edge even when there are no other actions.
 */
const styles = StyleSheet.create({
  card: { maxWidth: "100%", flexShrink: 1, borderRadius: 12 },
  content: { gap: SPACING.md, padding: SPACING.xl },
  head: centredRow(SPACING.md),
  actions: centredRow(SPACING.s),
  footer: { paddingTop: SPACING.m, borderTopWidth: 1 },
  atEnd: { marginLeft: "auto" },
});
