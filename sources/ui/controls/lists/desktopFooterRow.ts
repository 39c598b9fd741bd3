/** Shared by the panel footers and the sidebar's account row, so that they line up. */
export const DESKTOP_FOOTER_CONTROL_ROW_HEIGHT = 56;
