import { isServerUnavailableError } from "@zanvo/zoda/authV3/account/serverUnavailable";
import { TUNNEL_CLOSED } from "@zanvo/zoda/host/multiDevice/tunnelTransport";
import { Button, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { describeWorkbenchError } from "@zanvo/zoda/zodaSessions/workbench/errors";
import { type ReactNode, useState } from "react";
import { View } from "react-native";

/** Runs an action and shows its failure under `title`. Never rejects. */
export type Attempt = (title: string, action: () => Promise<unknown>) => Promise<void>;

/** The notice of the composer's last failed action; the next action clears it. */
export function useFailureNotice(): readonly [notice: ReactNode, attempt: Attempt] {
  const [failure, setFailure] = useState<{ title: string; detail: string } | null>(null);

  const attempt: Attempt = async (title, action) => {
    setFailure(null);
    try {
      await action();
    } catch (error) {
      setFailure({ title, detail: describeFailure(error) });
    }
  };

  const dismiss = <Button label="Dismiss" size="sm" onPress={() => setFailure(null)} />;
  const notice = failure && (
    <View role="alert" aria-live="assertive">
      <Notice {...failure} tone="danger" live={false} action={dismiss} />
    </View>
  );
  return [notice, attempt];
}

function describeFailure(error: unknown): string {
  if (isServerUnavailableError(error))
    return "The server cannot be reached. Check your connection and try again.";
  // The tunnel's error has neither a class nor a code, and its text means nothing to the user.
  if (error instanceof Error && error.message === TUNNEL_CLOSED)
    return "The connection to your computer was lost. Check that it is on and try again.";
  // Only the message: an error's code may be one that has no sentence of its own.
  return describeWorkbenchError(error instanceof Error ? error.message : error).message;
}
