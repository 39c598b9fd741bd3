/** The round badge that marks an agent with its model provider, and the rules for its tint. */
import { memo, type ReactNode } from "react";
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from "react-native";
import { isSixDigitHexColor } from "./agentRoles";

export const PROVIDER_EMBLEM_FALLBACK_TINT = "#A1A1AA";
const WASH_OPACITY = 0.16;
/**
 * The monogram's font size as a share of the badge: at the default size of 24 it is 11.04, rounded
 * to 11.
 */
const MONOGRAM_SCALE = 0.46;

export interface AgentProviderEmblemProps {
  readonly size?: number;
  readonly family?: string | null;
  readonly label?: string | null;
  /** Used unchanged. */
  readonly tintColor?: string | null;
  /** Used only when it is "#" and six hex digits. */
  readonly accentColor?: string | null;
  /** Shown instead of the monogram. */
  readonly mark?: ReactNode;
  /** Leaves out the disc. */
  readonly bare?: boolean;
  readonly style?: StyleProp<ViewStyle>;
}

/**
 * A missing or blank family becomes null. A path such as "host/model" is returned whole; the
 * monogram cuts it later.
 */
export function resolveProviderEmblemFamily({ family }: AgentProviderEmblemProps): string | null {
  return family?.trim() || null;
}

export function providerEmblemTint({
  tintColor,
  accentColor,
}: Pick<AgentProviderEmblemProps, "tintColor" | "accentColor">): string {
  // The truth test lets an empty tint fall through to the accent. An accent of "#abc" has only
  // three digits, so it gives the fallback.
  if (tintColor) return tintColor;
  return isSixDigitHexColor(accentColor) ? accentColor : PROVIDER_EMBLEM_FALLBACK_TINT;
}

/** A translucent form of a hex or rgb() colour; any other colour is returned unchanged. */
export function providerEmblemTintFill(color: string, opacity = WASH_OPACITY): string {
  // "#A1A1AA" becomes "rgba(161, 161, 170, 0.16)". An alpha already present in an rgba() colour is
  // replaced by `opacity`, not multiplied with it.
  const channels = hexChannels(color) ?? rgbChannels(color);
  return channels ? `rgba(${channels.join(", ")}, ${opacity})` : color;
}

/**
 * Accepts three or six digits only. "#0af" is doubled to "00aaff" and gives 0, 170 and 255; a form
 * with eight digits gives null, so the fill returns it unchanged.
 */
function hexChannels(color: string): number[] | null {
  const digits = /^#([\da-f]{3}|[\da-f]{6})$/i.exec(color)?.[1];
  if (!digits) return null;
  const full = digits.length === 3 ? digits.replace(/./g, "$&$&") : digits;
  return [0, 2, 4].map((start) => Number.parseInt(full.slice(start, start + 2), 16));
}

/**
 * Channels stay strings, so percentages pass through as written. The parts must be separated by
 * commas: "rgb(1 2 3)" counts as one part and gives null.
 */
function rgbChannels(color: string): string[] | null {
  const parts = /^rgba?\(([^)]*)/i.exec(color)?.[1]?.split(",") ?? [];
  return parts.length < 3 ? null : parts.slice(0, 3).map((part) => part.trim());
}

export function providerEmblemMonogram(family?: string | null, label?: string | null): string {
  // `||` skips a blank label as well as a missing one. Destructuring takes a whole code point, so
  // an emoji outside the basic plane is not split. Without a label, "host/model" gives "M", and
  // "host/" gives the bullet because its last segment is empty.
  const [first] = label?.trim() || family?.split("/").at(-1)?.trim() || "•";
  return first?.toUpperCase() ?? "•";
}

export const AgentProviderEmblem = memo(function AgentProviderEmblem(
  props: AgentProviderEmblemProps,
) {
  const { size = 24, label, mark, bare, style } = props;
  const tint = providerEmblemTint(props);
  // Half the size as radius makes a circle, and the hidden overflow clips a square `mark` to it. A
  // bare emblem gets neither, so its mark keeps its corners.
  const disc: ViewStyle = {
    borderRadius: size / 2,
    backgroundColor: providerEmblemTintFill(tint),
    overflow: "hidden",
  };
  return (
    <View style={[styles.box, { width: size, height: size }, !bare && disc, style]}>
      {mark ?? (
        <Text
          numberOfLines={1}
          allowFontScaling={false}
          style={[styles.monogram, { color: tint, fontSize: Math.round(size * MONOGRAM_SCALE) }]}
        >
          {providerEmblemMonogram(resolveProviderEmblemFamily(props), label)}
        </Text>
      )}
    </View>
  );
});

const styles = StyleSheet.create({
  box: { alignItems: "center", justifyContent: "center" },
  monogram: { fontWeight: "700", textAlign: "center", letterSpacing: 0 },
});
