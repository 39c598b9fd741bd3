import type { ReactElement } from "react";
import { ZanvoIcon } from "../../icons/productIcon";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { iconSize } from "../../tokens/phoneDensity";

export interface KitIconProps {
  readonly name: string;
  readonly size?: number;
  readonly color?: string;
  /** Use the accent colour, unless `color` is given. */
  readonly accent?: boolean;
}

/** An icon of the product's own vocabulary, for cards and lists. */
export function KitIcon({ name, size = 22, color, accent = false }: KitIconProps): ReactElement {
  const palette = useZodaTheme();
  const ownColor = accent ? palette.accentText : palette.textSubtle;
  return <ZanvoIcon name={name} size={iconSize(size)} color={color ?? ownColor} />;
}
