/**
 * Colours that are the same in every theme. Marks, avatars and project folders pick from these
 * lists by index, so never sort a list or insert into it: users would see their colours change.
 */

export const GITLAB_BRAND = "#e24329";

export const ANALYTICS_SERIES_COLORS = [
  "#3bb89c",
  "#e18d45",
  "#c76bc9",
  "#887be8",
  "#3e98d9",
  "#d6b17d",
  "#7bb08e",
] as const;

/** The gradient ends of the app mark. */
export const ZANVO_MARK_COLORS = {
  purpleStart: "#6936ef",
  purpleEnd: "#d548cc",
  blueStart: "#0497fa",
  blueEnd: "#05cbe4",
} as const;

export const AREA_IDENTITY_COLORS = [
  "#65c7af",
  "#b4a1d6",
  "#d6b46a",
  "#ee7892",
  "#69b6d1",
  "#b7ca79",
  "#d99d76",
  "#89a8e1",
] as const;

export const OVERVIEW_DATA_COLORS = {
  mint: "#65c7af",
  violet: "#b4a1d6",
  amber: "#d6b46a",
  rose: "#ee7892",
  cyan: "#69b6d1",
  progressFill: "rgba(96, 165, 250, 0.18)",
} as const;

export const LIGHT_BADGE_BACKING = "#f2f2f2";
export const LIGHT_BADGE_MARK = "#343434";

export const ACCOUNT_AVATAR_HUES = [
  { bg: "#0C7BEC", fg: "#FFFFFF" },
  { bg: "#7C3AED", fg: "#FFFFFF" },
  { bg: "#059669", fg: "#FFFFFF" },
  { bg: "#DC2626", fg: "#FFFFFF" },
  { bg: "#EA580C", fg: "#FFFFFF" },
  { bg: "#0891B2", fg: "#FFFFFF" },
  { bg: "#DB2777", fg: "#FFFFFF" },
  { bg: "#65A30D", fg: "#FFFFFF" },
] as const;

export const COMET_SPINNER_COLORS = {
  head: "#00C8FF",
  mid: "#1688FF",
  tail: "#7B3AED",
} as const;

/** Project colours, and the strokes of avatar rings. */
export const PROJECT_FOLDER_COLORS = [
  "#66A4F0",
  "#40BA8A",
  "#C7992E",
  "#DD7EAD",
  "#A78BFA",
  "#03B5CD",
  "#DE8A4A",
  "#88B154",
] as const;
export const PROJECT_FOLDER_INK = "#0E1014";

/** The rings of the runtime seal, the marks on them, and the badge beside it. */
export const RUNTIME_SEAL_COLORS = {
  outer: "#CBD5E1",
  inner: "#E2E8F0",
  muted: "#64748B",
  onOuter: "#FFFFFF",
  onInner: "#FFFFFF",
  onMuted: "rgba(24, 24, 24, 0.88)",
  badgeSurface: "#0B0B0B",
  badgeBorder: "#27272A",
} as const;

export const SESSION_IDENTITY_COLORS = {
  accents: [
    "#22D3EE",
    "#22C55E",
    "#C084FC",
    "#F472B6",
    "#94A3B8",
    "#FB923C",
    "#A3E635",
    "#3B82F6",
    "#D6A06B",
  ],
  inactiveCore: "#2B2B2F",
} as const;

export const SHADOW_COLORS = {
  soft: "rgba(0, 0, 0, 0.32)",
  avatar: "rgba(0, 0, 0, 0.38)",
  medium: "rgba(0, 0, 0, 0.45)",
  strong: "rgba(0, 0, 0, 0.52)",
} as const;

/** The glass of a picture-in-picture panel. */
export const PIP_GLASS = {
  dark: "rgba(30,31,33,0.72)",
  light: "rgba(250,250,249,0.8)",
} as const;

export const MEDIA_CANVAS_COLORS = {
  zoda: "#070707",
  previewPage: "#ffffff",
} as const;

/** The pens of image annotation. */
export const IMAGE_ANNOTATION_PALETTE = [
  "#E5484D",
  "#F76B15",
  "#FFC53D",
  "#30A46C",
  "#12A594",
  "#0090FF",
  "#8E4EC6",
  "#FFFFFF",
  "#111111",
] as const;

export const IMAGE_CANVAS_COLORS = {
  transparentScene: "#00000000",
  redactionOpaque: "#111111",
  markerInk: "#ffffff",
  selectionStroke: "#0090ff",
  selectionFill: "#0090ff22",
  cropDim: "#0008",
  transparentPreview: "#fff",
  captureSelectionStroke: "#58a6ff",
  captureBackground: "#101114",
  captureDim: "rgba(0,0,0,.30)",
  captureCrosshair: "rgba(255,255,255,.6)",
} as const;

export const RECORDING_MEDIA_COLORS = {
  paper: "#FFFFFF",
  ink: "#202124",
  footerInk: "#555555",
  videoBackground: "#000000",
  demonstratedBefore: "#E5E9EB",
  demonstratedAfter: "#D5E7DB",
  targetCrop: "#E8DCAF",
  actualFirst: "#DFD9EB",
  actualSecond: "#EAD9D6",
} as const;

export const MOBILE_HEADER_GLASS = {
  light: "rgba(248, 250, 252, 0.92)",
  dark: "rgba(16, 17, 19, 0.92)",
} as const;

export const SCROLLBAR_THUMB = "#181a1d";
export const WORDMARK_ZODA_COLOR = "#94A3B8";

/** The categories of a model's context usage. */
export const CONTEXT_CATEGORY_COLORS = {
  system: "#8A9099",
  tools: "#2DD4BF",
  history: "#6AA8FF",
  user: "#3DD68C",
  toolResults: "#E0A458",
  reasoning: "#A78BFA",
} as const;

export const VIOLET_TINT = "rgba(167,139,250,0.13)";
export const STRIP_BADGE_INK_ON_LIVE = "#201a0e";
export const STRIP_BADGE_INK_ON_UNREAD = "#ffffff";
export const FIXTURE_ENVIRONMENT_COLOR = "#8CA6D2";
export const SANDBOX_ENVIRONMENT_COLOR = "#0c7bec";
export const WINDOW_CLOSE_HOVER = "#c42b1c";
export const TODO_DONE_TINT = "rgba(74, 222, 128, 0.15)";
export const AGENT_AVATAR_BACKING = "#141414";
export const PERSON_AVATAR = { disc: "#141414", ink: "#FFFFFF" } as const;

/** Takes a "#RRGGBB" colour; any other notation is returned unchanged. */
export function withAlpha(color: string, alpha: number): string {
  const digits = color.replace("#", "");
  if (digits.length !== 6) return color;
  const channels = [0, 2, 4].map((start) => Number.parseInt(digits.slice(start, start + 2), 16));
  return `rgba(${channels.join(", ")}, ${alpha})`;
}
