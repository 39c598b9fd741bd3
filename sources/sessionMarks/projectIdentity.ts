/** A project's initials and colours. Colours are derived from the id and never stored. */
import type { ZodaThemeName } from "@zanvo/zoda/ui/theme/zodaTheme";
import { PROJECT_FOLDER_COLORS, withAlpha } from "@zanvo/zoda/ui/tokens/colorConstants";

export interface ProjectChipTint {
  readonly rest: string;
  readonly hover: string;
  readonly badge: string;
  readonly text: string;
  readonly icon: string;
}

export function projectInitials(title: string): string {
  const [first = [], second] = title
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean)
    .map((word) => [...word]);
  const initials = second ? [first[0], second[0]] : first.slice(0, 2);
  return initials.join("").toUpperCase() || "•";
}

export function projectColor(projectId: string): string {
  let hash = 0;
  for (const character of projectId) hash = (hash * 31 + (character.codePointAt(0) ?? 0)) >>> 0;
  return PROJECT_FOLDER_COLORS[hash % PROJECT_FOLDER_COLORS.length] ?? PROJECT_FOLDER_COLORS[0];
}

/** The project's colour, darkened in the light theme so that text in it stays legible. */
export function projectInk(projectId: string, theme: ZodaThemeName): string {
  const base = projectColor(projectId);
  return theme === "light" ? mapChannels(base, (channel) => channel * 0.45) : base;
}

export function projectChipTint(projectId: string, theme: ZodaThemeName): ProjectChipTint {
  const base = projectColor(projectId);
  const ink = projectInk(projectId, theme);
  return {
    rest: withAlpha(base, 0.14),
    hover: withAlpha(base, 0.22),
    badge: ink,
    text: mapChannels(base, (channel) =>
      theme === "light" ? channel - channel * 0.6 : channel + (255 - channel) * 0.35,
    ),
    icon: ink,
  };
}

/** `hex` is "#" and six digits, as every project colour is. */
function mapChannels(hex: string, change: (channel: number) => number): string {
  const channels = [1, 3, 5].map((start) => Number.parseInt(hex.slice(start, start + 2), 16));
  return `rgb(${channels.map((channel) => Math.round(change(channel))).join(", ")})`;
}
