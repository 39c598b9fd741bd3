/** The panels' footers and the sidebar's account row stand at the same height. */
export const DESKTOP_FOOTER_CONTROL_ROW_HEIGHT = 56;
