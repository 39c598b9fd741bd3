/** Sizes of the kit's controls. Their heights and insets differ from the base controls' of the same name. */
import { byDensity, touchHeight } from "./phoneDensity";

export const CONTROL_RADIUS = 6;
export const CARD_RADIUS = 10;
export const BADGE_RADIUS = 4;

export const CONTROL_HEIGHT = { sm: touchHeight(28, 44), md: touchHeight(36, 48) } as const;
export const CONTROL_PADDING_X = { sm: byDensity(10, 14), md: byDensity(12, 16) } as const;
export const CONTROL_GAP = 6;

export const ROW_MIN_HEIGHT = touchHeight(50, 56);
export const MENU_ITEM_HEIGHT = touchHeight(32, 48);
