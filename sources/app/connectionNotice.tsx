import { clientTarget } from "@zanvo/zoda/platform/target";
import { useControlRealtimeConnected } from "@zanvo/zoda/realtime/controlInvalidation";
import { Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useEffect, useRef, useState } from "react";
import { StyleSheet, View } from "react-native";

/** Most drops are over within this time, and a notice that flashes only distracts. */
const GRACE_MS = 3000;
/** The first connection waits for the account's data to load. */
const FIRST_GRACE_MS = 10_000;

/** Says that live updates are not arriving. The phone polls instead of using the hub, so it never does. */
export function ConnectionNotice(): ReactElement | null {
  const isConnected = useControlRealtimeConnected();
  const wasConnected = useRef(false);
  const [isLost, setLost] = useState(false);
  useEffect(() => {
    wasConnected.current ||= isConnected;
    if (isConnected || clientTarget() === "phone") return setLost(false);
    const timer = setTimeout(() => setLost(true), wasConnected.current ? GRACE_MS : FIRST_GRACE_MS);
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
