import { useStore } from "@zanvo/zoda/lib/useStore";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { useControlRealtimeConnected } from "@zanvo/zoda/realtime/controlInvalidation";
import { isTunnelUp } from "@zanvo/zoda/realtime/tunnelState";
import { Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import {
  createContext,
  type ReactElement,
  type ReactNode,
  useContext,
  useEffect,
  useState,
} from "react";
import { StyleSheet, View } from "react-native";

/** Most drops are over within this time, and a notice that flashes only distracts. */
const GRACE_MS = 3000;
/** The first connection waits for the account's data to load. */
const FIRST_GRACE_MS = 10_000;

const LostContext = createContext(false);

/** True while this notice shows. Other parts of the screen then need not report their failed reads. */
export function useIsConnectionLost(): boolean {
  return useContext(LostContext);
}

/**
 * Says above its children that updates are not arriving: from the hub, or on the phone, which polls,
 * through its tunnel.
 */
export function ConnectionNotice({ children }: { readonly children?: ReactNode }): ReactElement {
  const hasHub = useControlRealtimeConnected();
  const hasTunnel = useStore(isTunnelUp);
  const isConnected = clientTarget() === "phone" ? hasTunnel : hasHub;
  const [wasConnected, setWasConnected] = useState(isConnected);
  if (isConnected && !wasConnected) setWasConnected(true);
  const [isLost, setLost] = useState(false);
  useEffect(() => {
    if (isConnected) return setLost(false);
    const timer = setTimeout(() => setLost(true), wasConnected ? GRACE_MS : FIRST_GRACE_MS);
    return () => clearTimeout(timer);
  }, [isConnected, wasConnected]);
  return (
    <LostContext value={isLost || (wasConnected && !isConnected)}>
      {isLost && (
        <View style={styles.notice}>
          <Notice
            live
            tone="warning"
            icon="wifi-off"
            title="Reconnecting… What you see may be out of date."
          />
        </View>
      )}
      {children}
    </LostContext>
  );
}

const styles = StyleSheet.create({ notice: { padding: SPACING.sm } });
