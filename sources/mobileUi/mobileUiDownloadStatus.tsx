/*
 * Shows a running download as a progress bar with a text line and a Cancel button. It keeps no
 * state: the bar gets the raw byte counts, the text gets the formatted ones, and a press on Cancel
 * goes straight to the caller.
 */
import { Button, ProgressBar } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";
import {
  downloadPercent,
  formatDownloadSize,
  type MobileUiDownloadProgress,
} from "./mobileUiDownload";

export interface MobileUiDownloadStatusProps {
  readonly progress: MobileUiDownloadProgress;
  /**
   * The caller has to stop the download and remove this view, which has no cancelled state of its
   * own.
   */
  readonly onCancel: () => void;
}

/** The progress bar and Cancel button of a mobile UI download. */
export function MobileUiDownloadStatus({
  progress,
  onCancel,
}: MobileUiDownloadStatusProps): ReactElement {
  const { receivedBytes, totalBytes } = progress;
  // Each size picks its own unit, so the text can read "512 KB of 12.0 MB".
  const received = formatDownloadSize(receivedBytes);
  const total = formatDownloadSize(totalBytes);
  return (
    <View testID="mobile-ui-download" style={styles.block}>
      <ProgressBar
        label="Downloading Zanvo Zoda"
        value={receivedBytes}
        total={totalBytes}
        valuePosition="below"
        valueLabel={`${downloadPercent(progress)}% · ${received} of ${total}`}
      />
      <Button
        variant="ghost"
        size="sm"
        label="Cancel"
        onPress={onCancel}
        testID="mobile-ui-download-cancel"
        style={styles.cancel}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  block: { width: "100%", maxWidth: 300, gap: SPACING.md },
  cancel: { alignSelf: "center" },
});
