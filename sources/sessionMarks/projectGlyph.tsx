/*
 * Draws a project as its initials in a colour derived from its id, with an optional bookmark badge
 * for a favourite. The initials and the ink come from the project identity helpers, while font,
 * line height and badge are all scaled from one `size`. A favourite gets an extra wrapper that the
 * badge is positioned against; other projects return the bare initials.
 */
import { SolidFont } from "@zanvo/zoda/ui/icons/iconFonts";
import { ZODA_CHROME } from "@zanvo/zoda/ui/theme/zodaTheme";
import { useActiveZodaTheme, useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";
import { projectInitials, projectInk } from "./projectIdentity";

export const PROJECT_BADGE_SIZE = 24;

/** The theme name to pass to `projectChipTint`. */
export const useProjectInkTheme = useActiveZodaTheme;

export interface ProjectFolderGlyphProps {
  readonly projectId: string;
  readonly title: string;
  readonly size?: number;
  readonly favorite?: boolean;
  /** Only as wide as the initials. */
  readonly tight?: boolean;
}

/** A project's initials in its colour. The title stands beside it, so it is not read out. */
export function ProjectFolderGlyph({
  projectId,
  title,
  size = PROJECT_BADGE_SIZE,
  favorite = false,
  tight = false,
}: ProjectFolderGlyphProps): ReactElement {
  // The theme hook has to run on every render, so it stands before the early return for projects
  // that are not favourites.
  const color = projectInk(projectId, useProjectInkTheme());
  // At the default size of 24 the font is 12 and the line height 15. When `tight`, no width is set
  // and the text decides it.
  const glyph = (
    <View
      testID="project-folder-glyph"
      aria-hidden
      style={[styles.centered, { height: size }, tight ? styles.tightBox : { width: size }]}
    >
      <Text
        numberOfLines={1}
        style={[
          Typography.text(Math.round(size * 0.5), "semiBold"),
          tight ? styles.tightInitials : styles.initials,
          { color, lineHeight: Math.round(size * 0.62) },
        ]}
      >
        {projectInitials(title)}
      </Text>
    </View>
  );
  if (!favorite) return glyph;
  // The wrapper is a full square, so a favourite keeps the width `size` even when `tight`.
  return (
    <View testID="project-folder-favorite" style={{ width: size, height: size }}>
      {glyph}
      <FavoriteBadge iconSize={Math.max(8, Math.round(size * 0.45))} />
    </View>
  );
}

function FavoriteBadge({ iconSize }: { readonly iconSize: number }): ReactElement {
  const { accent } = useZodaTheme();
  // The extra 4 leaves a rim of 2 in the background colour around the icon, which sets it off from
  // the initials. For a size of 24 the icon is 11 and the disc 15.
  const diameter = iconSize + 4;
  const disc = { width: diameter, height: diameter, borderRadius: diameter / 2 };
  return (
    <View
      aria-hidden
      style={[styles.centered, styles.badge, disc, { backgroundColor: ZODA_CHROME.background }]}
    >
      <SolidFont name="bookmark" solid size={iconSize} color={accent} />
    </View>
  );
}

/**
 * The badge hangs 3 past the right edge and 2 below the wrapper, so a parent that clips its
 * content would cut it.
 */
const styles = StyleSheet.create({
  centered: { alignItems: "center", justifyContent: "center" },
  tightBox: { minWidth: 0 },
  initials: { fontWeight: "700", letterSpacing: -0.6 },
  // The negative spacing also follows the last letter, which the padding keeps from being clipped.
  tightInitials: { fontWeight: "800", letterSpacing: -1.1, paddingRight: 1.1 },
  badge: { position: "absolute", right: -3, bottom: -2 },
});
