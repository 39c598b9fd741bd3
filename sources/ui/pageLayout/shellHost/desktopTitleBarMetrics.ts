/*
 * Sizes for the desktop title bar, with the actions gutter tied to the page gutter.
 */
import { PAGE_GUTTER } from "../../tokens/spacingTokens";

export const DESKTOP_TITLE_BAR_HEIGHT = 52;
export const DESKTOP_TITLE_BAR_NAV_ICON_SIZE = 20;
export const TITLE_BAR_ACTIONS_GUTTER = PAGE_GUTTER;
