/** An attached image at full screen, zoomed in steps. */
import { clamp } from "@zanvo/zoda/lib/numbers";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { pointerEventStyles } from "@zanvo/zoda/ui/controls/styles/pointerEventStyles";
import { type ReactElement, useState } from "react";
import { Image, ScrollView, StyleSheet, Text, View } from "react-native";
import { useAgentUiTheme } from "../runtime/agentUiTheme";
import { ComposerModal } from "./composerModal";
import { ComposerButton, type ComposerButtonProps } from "./composerPrimitives";

export interface ImagePreviewOverlayProps {
  /** Null while the preview is closed. */
  readonly uri: string | null;
  readonly onClose: () => void;
  /**
   * Each dimension falls back to the window's on its own, so a host may give just one.
   */
  readonly width?: number;
  readonly height?: number;
}

/**
 * Factors of the fitted size, which is 1. From there it takes eight presses to reach 3 and two to
 * reach 0.5. Quarters are exact in binary, so repeated steps do not drift.
 */
const ZOOM = { min: 0.5, max: 3, step: 0.25 };

/**
 * The zoom row sits 6% of the height above the bottom edge, held between 20 and 48: a height of
 * 300 gives 18 and so 20, 600 gives 36, and 1000 gives 60 and so 48.
 */
export function imagePreviewControlsPosition(height: number) {
  return { close: { top: 20, right: 20 }, zoom: { bottom: clamp(height * 0.06, 20, 48) } };
}

/**
 * The image is keyed by its uri and unmounted while uri is null, so another image or a reopened
 * preview starts again at zoom 1. The close button is rendered after the image to stay above it.
 */
export function ImagePreviewOverlay(props: ImagePreviewOverlayProps): ReactElement {
  const { uri, onClose } = props;
  const window = useWindowSize();
  const { width = window.width, height = window.height } = props;
  return (
    <ComposerModal
      visible={uri !== null}
      label="Image preview"
      backdropLabel="Close image preview"
      onClose={onClose}
      style={styles.backdrop}
    >
      {uri !== null && <ZoomedImage key={uri} uri={uri} width={width} height={height} />}
      <GlyphButton
        label="Close image preview"
        glyph="×"
        onPress={onClose}
        style={[styles.close, imagePreviewControlsPosition(height).close]}
      />
    </ComposerModal>
  );
}

/**
 * Pans with two nested scrollers: the outer one moves sideways, and the inner one, as wide as the
 * zoomed image, moves up and down. The minimum content sizes keep an image smaller than the area
 * centred.
 */
function ZoomedImage({ uri, width, height }: { uri: string; width: number; height: number }) {
  const { typography } = useAgentUiTheme();
  const [zoom, setZoom] = useState(1);
  // Builds a press handler from the zoom of this render. At either limit the clamp returns the
  // same value, so the press changes nothing.
  const zoomBy = (step: number) => () => setZoom(clamp(zoom + step, ZOOM.min, ZOOM.max));
  // For a 400 by 800 window the area is 352 by 680 and the image 336 by 680 at zoom 1. At zoom 2
  // the image is 672 by 1360 and overflows both ways, which is what gives the scrollers something
  // to move. The floor of 120 keeps the sizes positive in a very small window.
  const area = { width: Math.max(120, width - 48), height: Math.max(120, height - 120) };
  const image = { width: Math.max(120, width - 64) * zoom, height: area.height * zoom };
  return (
    <>
      <ScrollView
        horizontal
        directionalLockEnabled={false}
        style={[styles.scroller, area]}
        contentContainerStyle={[styles.centred, { minWidth: area.width, minHeight: area.height }]}
      >
        <ScrollView
          nestedScrollEnabled
          style={[styles.scroller, { width: image.width, height: area.height }]}
          contentContainerStyle={[styles.centred, { flexGrow: 1, minHeight: image.height }]}
        >
          <Image source={{ uri }} resizeMode="contain" style={image} />
        </ScrollView>
      </ScrollView>
      <View
        style={[
          styles.zoomRow,
          pointerEventStyles.boxNone,
          imagePreviewControlsPosition(height).zoom,
        ]}
      >
        <GlyphButton label="Zoom out" glyph="−" onPress={zoomBy(-ZOOM.step)} />
        <Text aria-live="polite" style={[typography.body, styles.zoom]}>
          {Math.round(zoom * 100)}%
        </Text>
        <GlyphButton label="Zoom in" glyph="+" onPress={zoomBy(ZOOM.step)} />
      </View>
    </>
  );
}

/**
 * The caller's style comes last, which lets the close button be 42 wide where the others are 38.
 */
function GlyphButton({ glyph, style, ...button }: ComposerButtonProps & { glyph: string }) {
  const { typography } = useAgentUiTheme();
  return (
    <ComposerButton {...button} style={[styles.button, style]}>
      <Text style={[typography.body, styles.glyph]}>{glyph}</Text>
    </ComposerButton>
  );
}

/**
 * The minimum width of the zoom text keeps the buttons beside it from shifting as the number gains
 * or loses a digit. The button radius of 21 is half of the larger size, so both sizes come out
 * round.
 */
const styles = StyleSheet.create({
  backdrop: { backgroundColor: "rgba(0,0,0,0.88)", alignItems: "center", justifyContent: "center" },
  scroller: { flexGrow: 0, flexShrink: 0 },
  centred: { alignItems: "center", justifyContent: "center" },
  zoomRow: { position: "absolute", flexDirection: "row", alignItems: "center", gap: 12 },
  zoom: { minWidth: 46, textAlign: "center", fontSize: 14, color: "#FFFFFF" },
  button: { width: 38, height: 38, borderRadius: 21, backgroundColor: "rgba(70,70,70,0.85)" },
  close: { position: "absolute", width: 42, height: 42 },
  glyph: { fontSize: 22, lineHeight: 26, color: "#FFFFFF" },
});
