/*
 * Tells the person why the gate failed and offers the ways on. The stored error and the form's
 * server URL are turned into a title, a message and a retry flag; the session then decides whether
 * there is also a way back to the accounts.
 */
import { AuthPageHeader } from "@zanvo/zoda/accountScreens/setupSurface";
import { StepFooter } from "@zanvo/zoda/accountScreens/stepFooter";
import { Button } from "@zanvo/zoda/ui/controls/uiKit";
import { FormCancelButton } from "@zanvo/zoda/ui/forms/formSurface";
import type { ReactElement } from "react";
import { StyleSheet } from "react-native";
import { describeAuthGateFailure } from "../authGateFailure";
import type { GateSession } from "../gateSession";
import type { GateState } from "../gateStore";

export interface FailureViewProps {
  /** Null when the vault could not be made. Then there are no accounts to return to, only a retry. */
  readonly session: GateSession | null;
  readonly state: GateState;
  readonly onRetry: () => void;
}

export function FailureView({ session, state, onRetry }: FailureViewProps): ReactElement {
  // The retry button does not depend on canRetry alone: it also appears without a session, where
  // it is the only button, and after a failed lock.
  const { title, message, canRetry } = describeAuthGateFailure(state.error, state.form.serverUrl);
  return (
    <>
      <AuthPageHeader icon="exclamation-triangle" title={title} subtitle={message} />
      {canRetry || !session || session.failedLock ? (
        <Button label="Try again" variant="primary" onPress={onRetry} style={styles.retry} />
      ) : null}
      {session && (
        <StepFooter>
          <FormCancelButton
            label="Return to accounts"
            onPress={() => session.store.navigate(session.accountsView())}
          />
        </StepFooter>
      )}
    </>
  );
}

const styles = StyleSheet.create({ retry: { alignSelf: "stretch" } });
