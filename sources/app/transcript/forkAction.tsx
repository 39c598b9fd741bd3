/** The button that forks the session at one of its messages. */
import type { AgentMessageActionArgs } from "@zanvo/zoda/agentChat";
import { IconButton } from "@zanvo/zoda/ui/controls/uiKit";
import { byDensity } from "@zanvo/zoda/ui/tokens/phoneDensity";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type KeyboardEvent, type ReactNode, useRef } from "react";
import { StyleSheet, View } from "react-native";
import { useActionStop } from "./actionStops";
import { useTranscriptContext } from "./transcriptContext";
import type { ForkControl } from "./useFork";

export function renderForkAction({
  message: { seq, pendingSend, pendingReconciliation },
}: AgentMessageActionArgs): ReactNode {
  // A sequence number alone is not enough: either pending flag still hides the button. TypeScript
  // carries the null check through this constant, so `seq` is a plain number where `ForkAction`
  // takes it.
  const isStored = seq !== null && seq >= 1 && !pendingSend && !pendingReconciliation;
  return isStored ? <ForkAction seq={seq} /> : null;
}

function ForkAction({ seq }: { readonly seq: number }): ReactNode {
  const fork = useForkAt(seq);
  return fork && <ForkButton seq={seq} fork={fork} />;
}

/** Null where no fork can begin. */
export function useForkAt(seq: number | null): ForkControl | null {
  const { fork } = useTranscriptContext();
  // The limit itself is excluded: with a limit of 5, message 4 can be forked and message 5 gets
  // null.
  return fork && seq !== null && seq < fork.limit ? fork : null;
}

function ForkButton({ seq, fork }: { readonly seq: number; readonly fork: ForkControl }) {
  const { actionStops } = useTranscriptContext();
  const button = useRef<View>(null);
  const isStop = useActionStop(actionStops, seq, button);
  // While a fork from message 7 is pending, its own button shows the loading state and this second
  // condition disables the others. `isBusy` disables them all.
  const isDisabled = fork.isBusy || (fork.pendingSeq !== null && fork.pendingSeq !== seq);
  // Keys pressed on the button bubble up to the view around it. The type `object` lets the handler
  // be spread there, although the props of `View` do not declare it.
  const keys: object = {
    onKeyDown: (event: KeyboardEvent) => actionStops.handleKey(event, seq),
  };
  return (
    <View {...keys} style={styles.actions}>
      <IconButton
        ref={button}
        icon="git-branch"
        variant="ghost"
        size="sm"
        accessibilityLabel="Fork from here"
        title="Fork from here"
        loading={fork.pendingSeq === seq}
        disabled={isDisabled}
        tabIndex={isStop && !isDisabled ? 0 : -1}
        onPress={() => fork.start(seq)}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  actions: { paddingTop: byDensity(SPACING.sm, SPACING.xxs), paddingRight: SPACING.md },
});
