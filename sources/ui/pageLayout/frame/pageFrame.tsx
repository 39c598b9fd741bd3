/*
 * Lays out a page by the measured width of its own frame, as a phone, narrow or wide layout.
 * PageFrame derives two flags from that width, and useAsidePlacement uses them to merge the asides
 * and choose one container for them. The result decides whether the aside goes into the column as
 * a card, into a separate column or into a sheet. Contents can register an aside through the
 * provided host, which renders the frame again with the new slot.
 */
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { type ReactElement, type ReactNode, useEffect } from "react";
import { StyleSheet, View } from "react-native";
import { RaisedSurfaceScope, UnifiedLookScope } from "../../controls/styles/controlScopes";
import { installZodaScrollbarOverrides } from "../../theme/scrollbarOverrides";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";
import { boxStyles } from "../boxStyles";
import { Sheet } from "../layouts/sheet";
import { useLayoutWidth } from "../measuredWidth";
import { useIsSharedShellHosted } from "../shellHost/sharedShellHost";
import { DockSplit } from "./dockSplit";
import { PageAsideProvider, type PageAsideSheet, usePageAsideHost } from "./pageAside";
import { AsideCard, AsideColumn, PAGE_FRAME_ASIDE_MARGIN } from "./pageFrameAside";
import { PageFrameBar, type PageFrameBarProps } from "./pageFrameBar";
import { PageFrameColumn, type PageFrameWidth } from "./pageFrameColumn";

/**
 * Both limits belong to the larger layout: a frame of 900 is wide, 899 is narrow, 600 is narrow
 * but not a phone, and 599 is a phone. A phone frame therefore counts as narrow too.
 */
export const PAGE_FRAME_ASIDE_BREAKPOINT = 900;
export const PAGE_FRAME_PHONE_BREAKPOINT = 600;
export const PAGE_FRAME_SIDE = 40;
const SIDE_NEXT_TO_ASIDE = 32;

export type PageFrameAsidePlacement = "beside" | "below" | "sheet";

export interface PageFrameDock {
  /** The accessibility label of the split handle. */
  readonly label: string;
  readonly ratio: number;
  readonly onRatioChange: (ratio: number) => void;
  readonly content: ReactNode;
}

/**
 * The frame sets phone from its own width and supplies a default test id, so the bar's versions of
 * these two props are left out.
 */
export interface PageFrameProps extends Omit<PageFrameBarProps, "phone" | "testID"> {
  readonly bar?: boolean;
  readonly width?: PageFrameWidth;
  readonly children?: ReactNode;
  readonly aside?: ReactNode;
  readonly asideWidth?: number;
  readonly asideLabel?: string;
  /** The aside column fills its height instead of scrolling. */
  readonly asideFill?: boolean;
  /** Lets a phone frame show the aside in a sheet. The page closes it by no longer passing an aside. */
  readonly asideSheet?: PageAsideSheet;
  /**
   * Called after mounting and whenever the placement changes, even if the page has no aside.
   */
  readonly onAsidePlacement?: (placement: PageFrameAsidePlacement) => void;
  /** Stands above the aside on a wide frame and above the content on a narrow one. */
  readonly attention?: ReactNode;
  readonly dock?: PageFrameDock;
  readonly testID?: string;
}

/** The outer layout of a page: a bar above a content column, an aside and a dock. It adapts to its own width. */
export function PageFrame(page: PageFrameProps): ReactElement {
  const { bar = true, width = "list", attention, dock, testID = "page-frame" } = page;
  const { background } = useZodaTheme();
  const frame = useLayoutWidth();
  const isPhone = frame.width < PAGE_FRAME_PHONE_BREAKPOINT;
  const isNarrow = frame.width < PAGE_FRAME_ASIDE_BREAKPOINT;
  const { host, aside, label, sheet, placement } = useAsidePlacement(page, isPhone, isNarrow);
  // The hook comes first in this expression so that it runs whether or not there is a bar. Without
  // a bar the result is false, and the primary action appears neither in the bar nor in the
  // column.
  const primaryLeads = usePrimaryLeads(page, isPhone) && bar;
  useEffect(installZodaScrollbarOverrides, []);

  // Attention content alone is enough to open the side column on a wide frame, and so also to
  // select the smaller inset.
  const hasSideContent = Boolean(aside || attention);
  const wideInset = hasSideContent ? SIDE_NEXT_TO_ASIDE : PAGE_FRAME_SIDE;
  const sideInset = isPhone ? SPACING.md : wideInset;
  // The column is built once and handed to DockSplit as its upper pane. Attention content goes
  // here only on a narrow frame, because AsideColumn shows it on a wide one.
  const column = (
    <PageFrameColumn
      testID={testID}
      width={width}
      phone={isPhone}
      barred={bar}
      sideInset={sideInset}
      attention={isNarrow && attention}
      lead={primaryLeads ? page.primary : undefined}
      asideCard={
        aside && placement === "below" ? (
          <AsideCard testID={testID} label={label} inFullLayout={width === "full"}>
            {aside}
          </AsideCard>
        ) : null
      }
    >
      {page.children}
    </PageFrameColumn>
  );
  return (
    <UnifiedLookScope>
      <PageAsideProvider value={host}>
        <View
          {...frame.measured}
          testID={testID}
          style={[boxStyles.fill, styles.root, { backgroundColor: background }]}
        >
          {bar && (
            <PageFrameBar
              {...page}
              primary={primaryLeads ? undefined : page.primary}
              phone={isPhone}
              testID={testID}
            />
          )}
          <View style={[boxStyles.fill, styles.body]}>
            <DockSplit
              testID={`${testID}-main`}
              label={dock?.label}
              ratio={dock?.ratio ?? 1}
              onRatioChange={(ratio) => dock?.onRatioChange(ratio)}
              upper={column}
              dock={
                dock?.content ? (
                  <View style={[boxStyles.fill, styles.dock, { paddingHorizontal: sideInset }]}>
                    {dock.content}
                  </View>
                ) : null
              }
            />
            {!isNarrow && hasSideContent && (
              <AsideColumn
                testID={testID}
                label={label}
                width={page.asideWidth}
                fill={page.asideFill}
                attention={attention}
              >
                {aside}
              </AsideColumn>
            )}
          </View>
          {sheet && (
            <Sheet {...sheet} testID={`${testID}-sheet`}>
              <RaisedSurfaceScope>{aside}</RaisedSurfaceScope>
            </Sheet>
          )}
        </View>
      </PageAsideProvider>
    </UnifiedLookScope>
  );
}

/** Combines the page's own aside with the registered ones, decides where it goes and notifies the page. */
function useAsidePlacement(page: PageFrameProps, isPhone: boolean, isNarrow: boolean) {
  const registered = usePageAsideHost();
  // The page's own aside comes first and the slot for registered ones follows it. The slot travels
  // with the aside into whichever container is chosen, and its ref gives the host the newly
  // mounted view after a change.
  const aside = registered.slot ? (
    <>
      {page.aside}
      {registered.slot}
    </>
  ) : (
    page.aside
  );
  // The page's sheet wins over a registered one. A phone frame with neither keeps the aside below
  // the content.
  const sheet = aside && isPhone ? (page.asideSheet ?? registered.sheet) : null;
  const inFrame = isNarrow ? "below" : "beside";
  const placement: PageFrameAsidePlacement = sheet ? "sheet" : inFrame;

  // Reading the callback through a ref keeps it out of the effect's triggers. A page that passes a
  // new inline function on each render is thus not notified each time.
  const onPlacement = useLatest(page.onAsidePlacement);
  useEffect(() => {
    onPlacement.current?.(placement);
  }, [onPlacement, placement]);

  return {
    host: registered.host,
    aside,
    label: page.asideLabel ?? registered.label ?? "Details",
    sheet,
    placement,
  };
}

/** A breadcrumb takes a phone frame's whole bar, unless that bar is the title bar of a wider window. */
function usePrimaryLeads({ breadcrumbs = [] }: PageFrameProps, isPhone: boolean): boolean {
  const isWideWindow = useWindowSize().width >= PAGE_FRAME_PHONE_BREAKPOINT;
  const isHosted = useIsSharedShellHosted();
  // A phone-sized frame of 500 in a hosted window of 1200 keeps its primary button in the bar
  // beside the breadcrumb. The same frame without the shared shell moves the button to the column.
  return isPhone && breadcrumbs.length > 0 && !(isHosted && isWideWindow);
}

/**
 * The dock's bottom padding equals the margin of the aside column, so both end at the same height
 * on a wide frame.
 */
const styles = StyleSheet.create({
  root: { alignSelf: "stretch" },
  body: { flexDirection: "row" },
  dock: { paddingBottom: PAGE_FRAME_ASIDE_MARGIN },
});
