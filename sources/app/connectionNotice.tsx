import { useControlRealtimeConnected } from "@zanvo/zoda/realtime/controlInvalidation";
import { Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useEffect, useRef, useState } from "react";
import { StyleSheet, View } from "react-native";

/** Most drops are over within this time, and a notice that flashes only distracts. */
const GRACE_MS = 3000;

/** Says that live updates have stopped. A host that polls instead of using the hub never shows it. */
export function ConnectionNotice(): ReactElement | null {
  const isConnected = useControlRealtimeConnected();
  const wasConnected = useRef(false);
  const [isLost, setLost] = useState(false);
  useEffect(() => {
    wasConnected.current ||= isConnected;
    if (isConnected || !wasConnected.current) return setLost(false);
    const timer = setTimeout(() => setLost(true), GRACE_MS);
    return () => clearTimeout(timer);
  }, [isConnected]);
  if (!isLost) return null;
  return (
    <View style={styles.notice}>
      <Notice
        live
        tone="warning"
        icon="wifi-off"
        title="Reconnecting… What you see may be out of date."
      />
    </View>
  );
}

const styles = StyleSheet.create({ notice: { padding: SPACING.sm } });
