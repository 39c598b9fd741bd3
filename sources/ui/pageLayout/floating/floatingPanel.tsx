import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import type { ReactElement } from "react";
import type { AnchorRectangle } from "../../controls/menus/windowPlace";
import { nativePopoverGeometry, Overlay, type OverlayProps } from "../../overlays/overlay";
import { useWindowInsets } from "../../overlays/windowInsets";

export interface FloatingPanelProps
  extends Pick<
    OverlayProps,
    "align" | "animationType" | "accessibilityLabel" | "onRequestClose" | "children"
  > {
  readonly anchor: AnchorRectangle;
  readonly width: number;
  /** The height that the content needs. */
  readonly height: number;
  readonly offset: number;
}

/** An undimmed popover that opens above its anchor when it does not fit below and there is more room above. */
export function FloatingPanel({ height, ...overlay }: FloatingPanelProps): ReactElement {
  const viewportHeight = useWindowSize().height;
  const remainingInsets = useWindowInsets();
  const room = (placement: "below" | "above"): number =>
    nativePopoverGeometry({
      viewportHeight,
      remainingInsets,
      anchorLocal: overlay.anchor,
      gap: overlay.offset,
      placement,
    }).maxHeight;
  const flips = room("below") < height && room("above") > room("below");
  return <Overlay {...overlay} placement={flips ? "above" : "below"} backdropLabel={null} />;
}
