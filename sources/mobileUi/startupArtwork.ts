export { STARTUP_MARK_IMAGE } from "./startupArtworkImage";

/**
 * Width and height of the start-up mark's box. The loading indicator replaces it without a jump.
 */
export const STARTUP_MARK_BOX = 60;
/** The mark's distance above the middle of the screen. */
export const STARTUP_MARK_LIFT = 64;
/** The size of the image on the native reload screen, including its margin. */
export const STARTUP_ARTWORK = 176;
