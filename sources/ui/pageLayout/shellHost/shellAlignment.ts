/** The fixed heights that keep the sidebar's rows level with the cells of the strip beside it. */

import { DESKTOP_FOOTER_CONTROL_ROW_HEIGHT } from "../../controls/lists/desktopFooterRow";
import type { ZodaPalette } from "../../theme/palettes";
import { ZODA_THEME } from "../../theme/zodaTheme";
import { SPACING } from "../../tokens/spacingTokens";

/**
 * Also the default of the strip width context.
 */
export const SHELL_STRIP_WIDTH = 48;
export const SHELL_HEADER_GLYPH_SIZE = 18;
export const SHELL_ROW_HEIGHT = 51;
export const SHELL_ROW_HEIGHT_SHORT = 40;
/**
 * The rows of height 40 are separate constants, so changing one does not move the others.
 */
export const SHELL_COMPACT_ROW_HEIGHT = 40;
export const SHELL_PROJECT_ROW_HEIGHT = 40;
export const SHELL_LIST_HEADER_HEIGHT = 40;
export const SHELL_STRIP_CELL_HEIGHT = 40;
export const SIDEBAR_SECTION_ROW_HEIGHT = 36;
export const SIDEBAR_MENU = { rowHeight: 34, iconSize: 16, padding: 10, gap: 10, top: 8 } as const;
export const SIDEBAR_LIST_HEADING = { height: 36, top: 10, inset: 18 } as const;
export const SIDEBAR_SECTION_ROW_INSET = 8;
export const SIDEBAR_SECTION_BLOCK_PADDING = SPACING.xs;
/**
 * Counted once in the height of the section block, and used as the thickness of the line that
 * `MeasuredBlock` draws.
 */
export const SHELL_DIVIDER = 1;
export const SHELL_FIXED_MIN_HEIGHT = 81;
export const SHELL_ACCOUNT_ROW_HEIGHT = DESKTOP_FOOTER_CONTROL_ROW_HEIGHT;

/**
 * Inclusive: a window 460 high gets the header of 40, one of 461 gets 51.
 */
const SHORT_WINDOW_HEIGHT = 460;

/** From top to bottom. */
export const ALIGNMENT_ROW_IDS = [
  "app",
  "project",
  "sections",
  "list",
  "notices",
  "fixed",
  "account",
] as const;

/**
 * `satisfies` makes a missing or extra row a type error, yet keeps the literal ids. The names
 * inside each entry are not checked.
 */
export const ALIGNMENT_TEST_IDS = {
  app: { sidebar: "permanent-sidebar-context-header", strip: "left-strip-logo-row" },
  project: { sidebar: "shared-sidebar-project-row", strip: "left-strip-project-row" },
  sections: { sidebar: "shared-sidebar-section-rows", strip: "left-strip-sections-spacer" },
  list: { sidebar: "shared-sidebar-list-header", strip: "left-strip-list-area" },
  notices: { sidebar: "shared-sidebar-v2-notices", strip: "left-strip-notices-segment" },
  fixed: { sidebar: "shared-sidebar-v2-fixed", strip: "left-strip-fixed-segment" },
  account: { sidebar: "shared-sidebar-v2-account", strip: "left-strip-account-segment" },
} as const satisfies Record<(typeof ALIGNMENT_ROW_IDS)[number], object>;

/**
 * An explicit height wins whatever the window's size, even when it is 0.
 */
export function sidebarHeaderHeight(windowHeight: number, explicitHeight?: number): number {
  return (
    explicitHeight ??
    (windowHeight <= SHORT_WINDOW_HEIGHT ? SHELL_ROW_HEIGHT_SHORT : SHELL_ROW_HEIGHT)
  );
}

export function sectionRowsBlockHeight(rowCount: number): number {
  // Without rows the padding and divider go too, so the list moves up directly below the project
  // row.
  if (rowCount <= 0) return 0;
  // Three rows take 3 * 36 + 1 = 109, plus the padding above and below.
  return rowCount * SIDEBAR_SECTION_ROW_HEIGHT + 2 * SIDEBAR_SECTION_BLOCK_PADDING + SHELL_DIVIDER;
}

export function shellTopOffsets({
  headerHeight,
  sectionRowCount,
}: {
  readonly headerHeight: number;
  readonly sectionRowCount: number;
}) {
  // Each offset is the sum of the heights above it. With a header of 51 and no section rows, the
  // project row starts at 51, and sections and list both start at 51 + 40 = 91.
  const sections = headerHeight + SHELL_PROJECT_ROW_HEIGHT;
  return {
    app: 0,
    project: headerHeight,
    sections,
    list: sections + sectionRowsBlockHeight(sectionRowCount),
  };
}

/**
 * The default is evaluated at each call, so it gives the palette that `ZODA_THEME` holds at that
 * moment.
 */
export const sidebarTone = (palette: ZodaPalette = ZODA_THEME): string => palette.chromeSurface;
export const stripTone = (palette: ZodaPalette = ZODA_THEME): string => palette.strip;
