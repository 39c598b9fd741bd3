/** A provider's mark. Until its artwork is verified, or if that fails, a fallback of the same size shows. */
import { providerEmblemTint } from "@zanvo/zoda/agentChat/messages/providerEmblem";
import { SolidFont } from "@zanvo/zoda/ui/icons/iconFonts";
import { StrokeGlyph } from "@zanvo/zoda/ui/icons/strokeIcons";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import { type ReactElement, useMemo } from "react";
import { Image, StyleSheet, Text, View } from "react-native";
import Svg, { Circle, Text as SvgText } from "react-native-svg";
import type { ProviderDefinition, ProviderFamily } from "../catalogTypes";
import { useLlmProviderBrandAsset } from "./brandAsset";
import { SvgPicture } from "./svgPicture";
import { type CutoutMarkOptions, colorizeMonochromeSvg, composeCutoutMarkSvg } from "./svgText";

export interface LlmProviderMarkProps {
  readonly providerId?: string | null;
  /** Supplies `providerId` and `family` where those are absent. */
  readonly provider?: Pick<ProviderDefinition, "id" | "family"> | null;
  readonly family?: ProviderFamily | null;
  readonly size?: number;
  /** Of the monochrome glyph and of the fallback icon. */
  readonly color?: string;
  readonly appearance?: "color" | "monochrome";
  /** A glyph of the solid icon font. */
  readonly fallbackIcon?: string;
}

/**
 * A missing asset ends in the fallback icon. Otherwise a monochrome request draws the tinted
 * glyph, and every other case draws the asset's own picture. A monochrome request for an asset
 * that has no `monochromeSvgXml` falls through to that picture, where `color` has no effect.
 */
export function LlmProviderMark({
  providerId,
  provider,
  family,
  size = 20,
  color,
  appearance = "color",
  fallbackIcon = "microchip",
}: LlmProviderMarkProps): ReactElement {
  const { textSubtle } = useZodaTheme();
  // An explicit `providerId` or `family` wins over the one in `provider`, and null counts as
  // absent just as undefined does. The hook has to stay above the early return so that it runs on
  // every render.
  const asset = useLlmProviderBrandAsset(providerId ?? provider?.id, family ?? provider?.family);
  const ink = color ?? textSubtle;
  if (!asset) {
    // The icon is two units smaller than its square but at least 12: a size of 20 gives 18, and a
    // size of 13 gives 12.
    return (
      <View aria-hidden testID="provider-mark-fallback" style={[styles.centered, square(size)]}>
        <SolidFont name={fallbackIcon} solid size={Math.max(12, size - 2)} color={ink} />
      </View>
    );
  }
  if (appearance === "monochrome" && asset.monochromeSvgXml) {
    // An ink that is neither a hex colour nor a plain `rgb()` or `rgba()` value is replaced by the
    // theme's black in here.
    const svg = colorizeMonochromeSvg(asset.monochromeSvgXml, ink);
    return <SvgPicture svg={svg} size={size} label={`${asset.family.label} mark`} />;
  }
  return (
    <Image
      source={asset.source}
      resizeMode="contain"
      accessibilityIgnoresInvertColors
      style={square(size)}
    />
  );
}

export interface LlmProviderCutoutMarkProps {
  readonly providerId?: string | null;
  /** A family id, looked up when `providerId` is absent. */
  readonly family?: string | null;
  readonly familyDescriptor?: ProviderFamily | null;
  /** The tint; by default the family's accent colour. */
  readonly color?: string;
  /** Of the glyph, unless `disc` is given. */
  readonly background?: string;
  /** With it, the disc takes this colour and the glyph the tint. */
  readonly disc?: string;
  readonly size?: number;
  /**
   * The longer side of the glyph as a fraction of `size`. The default turns a size of 16 into a
   * glyph of 13.
   */
  readonly glyphScale?: number;
  /** Text that shows when there is no artwork. */
  readonly fallback?: string;
  /** Text that shows instead of any artwork. */
  readonly letters?: string;
}

/** The glyph cut out of a coloured disc. It is decoration: the text beside it names the provider. */
export function LlmProviderCutoutMark({
  providerId,
  family,
  familyDescriptor,
  color,
  background,
  disc,
  size = 16,
  glyphScale = 0.8125,
  fallback,
  letters,
}: LlmProviderCutoutMarkProps): ReactElement {
  const palette = useZodaTheme();
  const asset = useLlmProviderBrandAsset(providerId ?? family, familyDescriptor);
  // An explicit `color` wins. The accent colour needs a loaded asset, so until there is one the
  // tint is the theme's subtle text colour.
  const tint =
    color ?? (asset ? providerEmblemTint({ accentColor: asset.accentColor }) : palette.textSubtle);
  // All three kinds of disc take this one set of options. Without `disc` the tint fills the circle
  // and the glyph takes `background`. With `disc` the roles swap, and `background` is ignored.
  const look: CutoutMarkOptions = {
    size,
    glyph: size * glyphScale,
    disc: disc ?? tint,
    cutout: disc ? tint : (background ?? palette.background),
  };

  // Later assignments override earlier ones, so letters beat artwork and artwork beats the
  // fallback. An empty `letters` string counts as absent. Creating the fallback element costs
  // little, because React renders only the element that ends up in `mark`.
  let mark = <FallbackDisc {...look} text={fallback} />;
  if (letters) mark = <LettersDisc {...look} letters={letters} />;
  else if (asset?.monochromeSvgXml) mark = <ArtworkDisc {...look} svg={asset.monochromeSvgXml} />;
  return (
    <View aria-hidden style={[styles.centered, square(size)]}>
      {mark}
    </View>
  );
}

function LettersDisc({
  size,
  disc,
  cutout,
  letters,
}: CutoutMarkOptions & { readonly letters: string }): ReactElement {
  // `y` places the baseline of the text, not its middle, so the letters are pushed down by 0.15 of
  // the size to look centred. A size of 16 gives a baseline at 10.4 and a font size of 6.88.
  // `glyph` plays no part, so `glyphScale` does not change letters.
  const half = size / 2;
  return (
    <Svg width={size} height={size} viewBox={`0 0 ${size} ${size}`}>
      <Circle testID="provider-letters-disc" cx={half} cy={half} r={half} fill={disc} />
      <SvgText
        x={half}
        y={half + 0.15 * size}
        textAnchor="middle"
        fontFamily={Typography.text(11, "semiBold").fontFamily}
        fontSize={0.43 * size}
        fontWeight="700"
        fill={cutout}
      >
        {letters}
      </SvgText>
    </Svg>
  );
}

function ArtworkDisc({
  svg,
  size,
  glyph,
  disc,
  cutout,
}: CutoutMarkOptions & { readonly svg: string }): ReactElement {
  // The dependencies are the single values, because the caller builds a new options object on each
  // render and depending on that would recompose the SVG every time.
  const composed = useMemo(
    () => composeCutoutMarkSvg(svg, { size, glyph, disc, cutout }),
    [svg, size, glyph, disc, cutout],
  );
  if (composed) return <SvgPicture svg={composed} size={size} />;
  // Composition gives null for a refused colour or a root without a usable view box. The circle is
  // then a plain view with the glyph laid over it, and a refused `cutout` colour turns the glyph's
  // paint black.
  return (
    <View style={discStyle(size, disc)}>
      <SvgPicture svg={colorizeMonochromeSvg(svg, cutout)} size={glyph} />
    </View>
  );
}

function FallbackDisc({
  size,
  glyph,
  disc,
  cutout,
  text,
}: CutoutMarkOptions & { readonly text?: string }): ReactElement {
  // Text is sized from the whole disc, the icon from `glyph`: at 16 the text is 12 high on a line
  // of 14. Empty text selects the icon.
  return (
    <View testID="provider-mark-fallback" style={discStyle(size, disc)}>
      {text ? (
        <Text
          style={[
            styles.fallbackText,
            { color: cutout, fontSize: 0.75 * size, lineHeight: 0.875 * size },
          ]}
        >
          {text}
        </Text>
      ) : (
        <StrokeGlyph
          name="cpu"
          size={glyph}
          color={cutout}
          accessible={false}
          style={square(glyph)}
        />
      )}
    </View>
  );
}

function square(size: number) {
  return { width: size, height: size };
}

/**
 * A radius of half the size makes the square a circle, and the clipping cuts off text or artwork
 * that reaches past its edge.
 */
function discStyle(size: number, backgroundColor: string) {
  return [
    styles.centered,
    styles.clipped,
    square(size),
    { borderRadius: size / 2, backgroundColor },
  ];
}

const styles = StyleSheet.create({
  centered: { flexShrink: 0, alignItems: "center", justifyContent: "center" },
  clipped: { overflow: "hidden" },
  fallbackText: { fontWeight: "900" },
});
