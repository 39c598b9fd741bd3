/*
 * Arranges a page's content in one of two ways. The "full" width returns a plain filling column,
 * while the other widths put a centred column of limited width into a scroll view. Both use the
 * same inner helper, so attention content, the lead button, the content and the aside card keep
 * one order. The scrolling variant also measures its viewport and tells empty states how much
 * height they have.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { ScrollView, type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { EmptyStateViewport } from "../../controls/feedback/notices";
import { PageContentScope, PhonePageScope } from "../../controls/styles/controlScopes";
import { SPACING } from "../../tokens/spacingTokens";
import { boxStyles } from "../boxStyles";
import { PageHeaderSlotContext } from "../headings/stickyPageHeader";
import { type PageFramePrimaryAction, PagePrimaryButton } from "./pageFrameBar";

/** The largest width of the content column, by kind of page. */
export const PAGE_FRAME_WIDTHS = {
  list: 920,
  analytics: 1060,
  timesheet: 1060,
  overview: 1080,
  detail: 1100,
  cards: 1100,
} as const;

/** "full" fills the frame and leaves scrolling to the content. */
export type PageFrameWidth = keyof typeof PAGE_FRAME_WIDTHS | "full";

const TOP_INSET = 32;
const BOTTOM_INSET = 48;

export interface PageFrameColumnProps {
  readonly width: PageFrameWidth;
  readonly phone: boolean;
  /**
   * Whether the frame shows a bar, passed on to the phone scope around the content.
   */
  readonly barred: boolean;
  readonly sideInset: number;
  readonly attention: ReactNode;
  /** The primary action, when the bar has no room for it. */
  readonly lead: PageFramePrimaryAction | undefined;
  readonly asideCard: ReactNode;
  readonly children: ReactNode;
  /** The frame's own test id. */
  readonly testID: string;
}

/** The area of a page frame that holds the content. */
export function PageFrameColumn({
  width,
  phone,
  barred,
  sideInset,
  attention,
  lead,
  asideCard,
  children,
  testID,
}: PageFrameColumnProps): ReactElement {
  // Stays 0 until the first layout, and the subtraction further down is held at 0 so that no
  // negative height reaches the content. A viewport of 800 gives 800 - 32 - 48 = 720.
  const [viewportHeight, setViewportHeight] = useState(0);
  // The full layout has no padded scroll content around it, so attention content and the lead
  // button bring their own inset. For other widths this is false, which style arrays ignore.
  const ownInset = width === "full" && { paddingHorizontal: sideInset, paddingTop: SPACING.md };
  // The aside card comes after the phone scope and outside it, so the scope affects only the
  // page's content.
  const column = (style: StyleProp<ViewStyle>, content: ReactNode): ReactElement => (
    <View testID={`${testID}-column`} style={style}>
      {attention ? (
        <View testID={`${testID}-attention`} style={[styles.attention, ownInset]}>
          {attention}
        </View>
      ) : null}
      {lead && (
        <View testID={`${testID}-lead`} style={[styles.lead, ownInset]}>
          <PagePrimaryButton {...lead} />
        </View>
      )}
      <PhonePageScope enabled={phone} barred={barred}>
        {content}
      </PhonePageScope>
      {asideCard}
    </View>
  );
  // Leaves before the scroll view, so the page's children have to scroll themselves. This also
  // narrows width to a key of PAGE_FRAME_WIDTHS for the lookup below.
  if (width === "full") return column(boxStyles.fill, children);
  return (
    <PageHeaderSlotContext value={null}>
      <View testID={`${testID}-head`} />
      <ScrollView
        testID={`${testID}-scroll`}
        keyboardShouldPersistTaps="handled"
        onLayout={({ nativeEvent }) => setViewportHeight(nativeEvent.layout.height)}
        style={boxStyles.fill}
        contentContainerStyle={[
          styles.scrollContent,
          { paddingHorizontal: sideInset, paddingTop: phone ? SPACING.md : TOP_INSET },
        ]}
      >
        {column(
          [styles.column, { maxWidth: PAGE_FRAME_WIDTHS[width] }],
          <PageContentScope>
            <EmptyStateViewport value={Math.max(0, viewportHeight - TOP_INSET - BOTTOM_INSET)}>
              {children}
            </EmptyStateViewport>
          </PageContentScope>,
        )}
      </ScrollView>
    </PageHeaderSlotContext>
  );
}

/**
 * Both flexGrow values stretch short content to the bottom of the viewport. Full width with a
 * maximum and centring means that a list page in a much wider frame stays 920 wide in the middle.
 */
const styles = StyleSheet.create({
  scrollContent: { flexGrow: 1, paddingBottom: BOTTOM_INSET },
  column: { flexGrow: 1, width: "100%", alignSelf: "center" },
  attention: { marginBottom: SPACING.lg },
  lead: { flexDirection: "row", justifyContent: "flex-end", marginBottom: SPACING.md },
});
