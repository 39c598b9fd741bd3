export { STARTUP_MARK_IMAGE } from "./startupArtworkImage";

/** Side of the start-up mark's box. The loading indicator takes its place without a jump. */
export const STARTUP_MARK_BOX = 60;
/** How far above the middle of the screen the mark stands. */
export const STARTUP_MARK_LIFT = 64;
/** The size at which the device's reload screen draws the picture, its margin included. */
export const STARTUP_ARTWORK = 176;
