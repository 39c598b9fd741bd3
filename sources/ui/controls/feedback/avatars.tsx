import { fnv1a } from "@zanvo/zoda/lib/hash";
import { type ComponentType, createContext, type ReactElement, useContext } from "react";
import { StyleSheet, Text, View } from "react-native";
import Svg, { Circle, Path } from "react-native-svg";
import { StrokeGlyph } from "../../icons/strokeIcons";
import { DARK_THEME } from "../../theme/zodaTheme";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import {
  AGENT_AVATAR_BACKING,
  PERSON_AVATAR,
  PROJECT_FOLDER_COLORS,
} from "../../tokens/colorConstants";
import { mixHex } from "../../tokens/colorMix";
import { Typography } from "../../tokens/typeScale";
import { ControlIcon } from "../text/controlText";

/** Up to two initials, or "Z" for an empty name. */
export function accountInitials(name?: string | null): string {
  const parts = (name ?? "").split(/[\s._-]+/).filter(Boolean);
  // Spread by code point, so that no character is cut in half.
  const initials = parts.slice(0, 2).map((part) => [...part][0]);
  return (initials.join("") || "Z").toUpperCase();
}

const DEFAULT_SEED = "zanvo";

/** Four different colours, the same for a seed on every device. */
export function avatarRingColors(seed?: string | null): string[] {
  const key = seed?.trim() || DEFAULT_SEED;
  const pool: string[] = [...PROJECT_FOLDER_COLORS];
  return [0, 1, 2, 3].flatMap((pick) => pool.splice(hashText(`${key}:${pick}`) % pool.length, 1));
}

/** FNV-1a over UTF-16 code units with a final mix, in unsigned 32-bit arithmetic. */
function hashText(text: string): number {
  let hash = fnv1a(text);
  hash ^= hash >>> 16;
  hash = Math.imul(hash, 0x7feb352d);
  hash ^= hash >>> 15;
  return (Math.imul(hash, 0x846ca68b) ^ (hash >>> 16)) >>> 0;
}

export const AVATAR_RING_STEPS = 48;
/** Each arc overlaps the next by this fraction of a step, so that no gap shows between them. */
const ARC_OVERLAP = 0.15;

/** The colour at fraction `t` around a circle on which `colors` blend into each other. */
export function ringBlend(colors: readonly string[], t: number): string {
  const position = t * colors.length - 0.5;
  const before = Math.floor(position);
  const colorAt = (index: number) => colors.at(index % colors.length) ?? "";
  return mixHex(colorAt(before), colorAt(before + 1), position - before);
}

export interface UserAvatarProps {
  readonly name?: string;
  /** Determines the ring's colours; usually the account id. */
  readonly seed?: string;
  readonly size?: number;
  readonly testID?: string;
}

/** A user's initials in a coloured ring. Hidden from screen readers, as the name is next to it. */
export function UserAvatar({
  name,
  seed,
  size = 40,
  testID = "user-avatar",
}: UserAvatarProps): ReactElement {
  const initials = accountInitials(name);
  const fontSize = Math.max(8, Math.round(size * (initials.length > 1 ? 0.36 : 0.44)));
  return (
    <View testID={testID} aria-hidden style={[styles.disc, circle(size)]}>
      <AvatarRing colors={avatarRingColors(seed ?? name)} size={size} />
      <Text
        numberOfLines={1}
        style={[styles.initials, { fontSize, lineHeight: Math.round(fontSize * 1.3) }]}
      >
        {initials}
      </Text>
    </View>
  );
}

function AvatarRing({
  colors,
  size,
}: {
  readonly colors: readonly string[];
  readonly size: number;
}): ReactElement {
  const stroke = Math.max(1, size / 32);
  const center = size / 2;
  const radius = center - stroke / 2;
  /** The point at fraction `t` of the circle, clockwise from the top. */
  const point = (t: number): string => {
    const angle = 2 * Math.PI * t;
    return `${center + radius * Math.sin(angle)} ${center - radius * Math.cos(angle)}`;
  };
  const steps = Array.from({ length: AVATAR_RING_STEPS }, (_, step) => step);
  return (
    <Svg width={size} height={size} viewBox={`0 0 ${size} ${size}`} style={[styles.ring]}>
      <Circle cx={center} cy={center} r={radius} fill={PERSON_AVATAR.disc} />
      {steps.map((step) => (
        <Path
          key={step}
          d={`M${point(step / AVATAR_RING_STEPS)}A${radius} ${radius} 0 0 1 ${point((step + 1 + ARC_OVERLAP) / AVATAR_RING_STEPS)}`}
          fill="none"
          stroke={ringBlend(colors, (step + 0.5) / AVATAR_RING_STEPS)}
          strokeWidth={stroke}
        />
      ))}
    </Svg>
  );
}

/** The fields of a provider catalog entry that an avatar needs. */
export interface AvatarProviderFamily {
  readonly id: string;
  readonly label: string;
}

export interface ProviderMarkProps {
  readonly providerId?: string;
  readonly family?: AvatarProviderFamily;
  readonly size: number;
  readonly color: string;
  readonly appearance: "monochrome";
}

/**
 * Supplies providers' verified artwork to avatars. The owner of the provider catalog provides it;
 * without it every provider gets the same plain mark. In a browser, a mark's SVG must be rendered
 * as an image, never inlined as markup.
 */
export interface ProviderBranding {
  readonly useBrandAsset: (
    providerId: string | undefined,
    family: AvatarProviderFamily | undefined,
  ) => { readonly family: AvatarProviderFamily; readonly accentColor: string } | null;
  readonly Mark: ComponentType<ProviderMarkProps>;
  /** An icon-sized mark on a disc in the provider's colour. */
  readonly LineMark: ComponentType<{ readonly providerId: string }>;
}

export const ProviderBrandingContext = createContext<ProviderBranding>({
  useBrandAsset: () => null,
  Mark: ({ size, color }) => (
    <ControlIcon name="microchip" size={Math.max(12, size - 2)} color={color} />
  ),
  LineMark: function PlainLineMark() {
    const { background, textSubtle } = useZodaTheme();
    return (
      <View aria-hidden style={[styles.disc, circle(16), { backgroundColor: textSubtle }]}>
        <StrokeGlyph name="cpu" color={background} style={styles.lineGlyph} />
      </View>
    );
  },
});

/** A provider's mark for a list or menu row. */
export function ProviderLineMark({ providerId }: { readonly providerId: string }): ReactElement {
  const { LineMark } = useContext(ProviderBrandingContext);
  return <LineMark providerId={providerId} />;
}

export interface AgentAvatarProps {
  readonly providerId?: string;
  readonly family?: AvatarProviderFamily;
  readonly accentColor?: string;
  readonly label?: string;
  readonly size?: number;
  readonly testID?: string;
}

/** A provider's mark in one colour on a disc that is dark in every theme. */
export function AgentAvatar({
  providerId,
  family,
  accentColor,
  label,
  size = 24,
  testID = "agent-avatar",
}: AgentAvatarProps): ReactElement {
  const { useBrandAsset, Mark } = useContext(ProviderBrandingContext);
  const brand = useBrandAsset(providerId, family);
  return (
    <View
      testID={testID}
      role={label ? "img" : undefined}
      aria-label={label ? `${label} avatar` : undefined}
      style={[styles.disc, styles.agent, circle(size)]}
    >
      <Mark
        providerId={providerId}
        family={family ?? brand?.family}
        size={Math.round(size * 0.58)}
        color={accentColor || brand?.accentColor || DARK_THEME.text}
        appearance="monochrome"
      />
    </View>
  );
}

function circle(size: number) {
  return { width: size, height: size, borderRadius: size / 2 };
}

const styles = StyleSheet.create({
  disc: { flexShrink: 0, alignItems: "center", justifyContent: "center" },
  ring: { position: "absolute", top: 0, left: 0 },
  lineGlyph: { width: 13, height: 13 },
  agent: { overflow: "hidden", backgroundColor: AGENT_AVATAR_BACKING },
  initials: { ...Typography.font("semiBold"), color: PERSON_AVATAR.ink, textAlign: "center" },
});
