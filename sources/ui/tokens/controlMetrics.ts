/** Sizes of the base controls. Font sizes are nominal: the text components scale them. */
import { byDensity, touchHeight } from "./phoneDensity";
import { FONT_SIZES } from "./typeScale";

/**
 * On phones `touchHeight` takes the larger number, so 24 becomes 44, while `byDensity` takes its
 * second argument outright.
 */
export const CONTROL_HEIGHT = { sm: touchHeight(24, 44), md: touchHeight(32, 48) } as const;
export const CONTROL_PADDING_X = { sm: byDensity(8, 14), md: byDensity(14, 18) } as const;

export const BUTTON_HEIGHT = {
  sm: touchHeight(30, 44),
  md: touchHeight(36, 48),
  lg: touchHeight(42, 52),
} as const;
export const BUTTON_PADDING_X = {
  sm: byDensity(12, 14),
  md: byDensity(16, 18),
  lg: byDensity(22, 24),
} as const;
export const BUTTON_RADIUS = { sm: 7, md: 8, lg: 9 } as const;
/**
 * These stay unscaled because `textSize` already turns 13.5 into 15.5 on phones; growing them here
 * as well would count the growth twice.
 */
export const BUTTON_FONT_SIZE = { sm: FONT_SIZES.body, md: 13.5, lg: 15 } as const;

export const TAB_FONT_SIZE = 13.5;
export const TAB_GAP = 22;

export const CONTROL_FONT_SIZE = { sm: FONT_SIZES.sm, md: FONT_SIZES.body } as const;
export const CONTROL_FONT_WEIGHT = "500";

/**
 * On phones this is 44 high with insets of 16, elsewhere 32 and 15.
 */
export const HEADER_ACTION_BUTTON = {
  height: touchHeight(32, 44),
  paddingX: byDensity(15, 16),
  radius: 8,
  fontSize: FONT_SIZES.body,
} as const;
