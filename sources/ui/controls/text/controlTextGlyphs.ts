/*
 * Turns an icon name from any of several naming schemes into the icon set that draws it and the
 * name used there. Exact matches come first, then translated names, and whatever remains goes to
 * the product icons under its original name. The order of the steps decides the result, since one
 * name can exist in more than one set.
 */
import { lookUp } from "@zanvo/zoda/lib/records";
import { LineIcon } from "../../icons/lineIconWrapper";
import { resolveZanvoIcon } from "../../icons/semanticIcons";
import { hasStrokeGlyph, strokeForLine } from "../../icons/strokeIcons";

/** Maps older icon names to glyphs of the line font. */
const LINE_GLYPHS: Readonly<Record<string, string>> = {
  desktop: "monitor",
  create: "edit-2",
  "arrow-back": "arrow-left",
  "ellipsis-horizontal": "more-horizontal",
  times: "x",
  close: "x",
  remove: "x",
  cog: "settings",
  gear: "settings",
  "sign-out-alt": "log-out",
  "sign-in-alt": "log-in",
  "external-link-alt": "external-link",
  "sync-alt": "refresh-cw",
  sync: "refresh-cw",
  "exclamation-triangle": "alert-triangle",
  warning: "alert-triangle",
  "info-circle": "info",
  "information-circle": "info",
  "question-circle": "help-circle",
  "trash-alt": "trash-2",
  trash: "trash-2",
  edit: "edit-2",
  "pencil-alt": "edit-2",
  "ellipsis-h": "more-horizontal",
  "ellipsis-v": "more-vertical",
  "file-alt": "file-text",
  "folder-open": "folder",
  "user-circle": "user",
  "exchange-alt": "repeat",
  "clock-o": "clock",
  spinner: "loader",
  "format-list-checks": "list-checks",
  "sliders-h": "sliders",
  "project-diagram": "git-branch",
  cube: "box",
  "layer-group": "layers",
  font: "type",
  "shield-alt": "shield",
  "mobile-alt": "smartphone",
  comments: "message-circle",
  "th-large": "grid",
};

/** Names that map directly to a stroke glyph, bypassing the line font. */
const STROKE_GLYPHS: Readonly<Record<string, string>> = {
  flask: "flask-conical",
  "bulb-outline": "lightbulb",
};

/**
 * `name` belongs to the naming of `source`, so the two must be used together.
 */
export interface ControlGlyph {
  readonly source: "stroke" | "line" | "product";
  readonly name: string;
}

/** Resolves an icon name, preferring a stroke glyph, then the line font, then the product icons. */
export function controlGlyph(name: string): ControlGlyph {
  if (hasStrokeGlyph(name)) return { source: "stroke", name };
  // Filled names skip the tables below, because a translation there would lose the suffix by which
  // `ControlIcon` draws them solid.
  if (name.endsWith("-filled")) return { source: "product", name };
  const stroke = lookUp(STROKE_GLYPHS, name);
  if (stroke) return { source: "stroke", name: stroke };

  // The name as given is tried before its semantic form. "star-outline" has no line glyph of its
  // own, but resolves to "bookmark", which has one.
  const plainName = resolveZanvoIcon(name).name.replace(/-outline$/, "");
  const line = lineGlyph(name) ?? lineGlyph(plainName);
  // Also reached by names found nowhere.
  if (!line) return { source: "product", name };
  // For example, "exclamation-triangle" becomes "alert-triangle" in the line font and then the
  // stroke glyph "triangle-alert".
  const strokeOfLine = strokeForLine(line);
  return strokeOfLine ? { source: "stroke", name: strokeOfLine } : { source: "line", name: line };
}

function lineGlyph(name: string): string | undefined {
  // The table wins over the font's own names. `Object.hasOwn` keeps inherited properties such as
  // "constructor" from passing as glyphs.
  return lookUp(LINE_GLYPHS, name) ?? (Object.hasOwn(LineIcon.glyphMap, name) ? name : undefined);
}
