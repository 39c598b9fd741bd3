/*
 * Draws the icon for a kind of machine, in a fainter theme colour when it is offline.
 */
import type { RowMachine } from "@zanvo/zoda/ui/controls/lists/rowIndicators";
import { LineIcon } from "@zanvo/zoda/ui/icons/lineIconWrapper";
import { OutlineIcon } from "@zanvo/zoda/ui/icons/outlineIconWrapper";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import type { ReactElement } from "react";

/**
 * A laptop is missing here because it comes from the outline icon set. Any further kind needs an
 * entry, or the lookup in `MachineGlyph` fails the type check.
 */
const LINE_ICONS = { desktop: "monitor", server: "server", phone: "smartphone" } as const;

export interface MachineGlyphProps {
  readonly kind?: RowMachine["kind"];
  readonly size?: number;
  readonly offline?: boolean;
}

export function MachineGlyph({
  kind = "desktop",
  size = 16,
  offline = false,
}: MachineGlyphProps): ReactElement {
  const { textFaint, muted } = useZodaTheme();
  const color = offline ? textFaint : muted;
  return kind === "laptop" ? (
    <OutlineIcon name="laptop-outline" size={size} color={color} />
  ) : (
    <LineIcon name={LINE_ICONS[kind]} size={size} color={color} />
  );
}
