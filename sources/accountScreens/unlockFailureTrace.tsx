import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";

/** An invisible element from which diagnostics read the trace of failed unlock attempts. */
export function UnlockFailureTrace({ trace }: { readonly trace: string }): ReactElement {
  return (
    <View
      aria-hidden
      testID="authv3-unlock-failure-trace"
      style={styles.hidden}
      {...{ dataSet: { unlockFailure: trace } }}
    />
  );
}

const styles = StyleSheet.create({ hidden: { display: "none", pointerEvents: "none" } });
