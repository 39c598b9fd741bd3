/** Completes "@" with the files of the session's workspace. */
import type { SuggestionSource } from "@zanvo/zoda/agentChat/composer/composerIndex";
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import type { FileSearchResult } from "@zanvo/zoda/records/machineFiles";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { StrokeGlyph } from "@zanvo/zoda/ui/icons/strokeIcons";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";

export const FILE_MENTION_PREFIXES = ["@"];
const MAX_SUGGESTIONS = 20;

export function fileSuggestionSource(
  { sessions }: StandaloneZanvoZodaHost,
  sessionId: string,
): SuggestionSource {
  return async (word) => {
    const options = { limit: MAX_SUGGESTIONS };
    const files = await sessions.searchFiles(sessionId, word.slice(1), options);
    // The full path serves as the key because two folders can hold files of the same name. The
    // inserted text gets its "@" back, so it still reads as a mention.
    return files.map((file) => ({
      key: file.fullPath,
      text: `@${file.fullPath}`,
      enterHint: true,
      component: () => <FileSuggestion file={file} />,
    }));
  };
}

function FileSuggestion({ file }: { readonly file: FileSearchResult }): ReactElement {
  const palette = useZodaTheme();
  return (
    <View style={styles.row}>
      <StrokeGlyph name="file-text" size={16} color={palette.muted} accessible={false} />
      <ControlText numberOfLines={1} color={palette.text} style={styles.name}>
        {file.fileName}
      </ControlText>
      <ControlText numberOfLines={1} size={12} color={palette.textSubtle} style={styles.folder}>
        {file.filePath}
      </ControlText>
    </View>
  );
}

/**
 * The folder starts from no width and takes what the name leaves over. In a narrow row the folder
 * therefore gives way first, and the name is cut only when it alone is too wide.
 */
const styles = StyleSheet.create({
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.sm,
    paddingHorizontal: SPACING.m,
  },
  name: { flexShrink: 1 },
  folder: { flex: 1 },
});
