import { Button, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { type ReactNode, useState } from "react";
import { View } from "react-native";
import { describeFailure, isConnectionFailure } from "../describeFailure";

/** Runs an action and shows its failure as "<subject> was not <done>." Never rejects. */
export type Attempt = (
  subject: string,
  done: string,
  action: () => Promise<unknown>,
) => Promise<void>;

/** The notice of the composer's last failed action; the next action clears it. */
export function useFailureNotice(): readonly [notice: ReactNode, attempt: Attempt] {
  const [failure, setFailure] = useState<{ title: string; detail: string } | null>(null);

  const attempt: Attempt = async (subject, done, action) => {
    setFailure(null);
    try {
      await action();
    } catch (error) {
      const verb = isConnectionFailure(error) ? "may not have been" : "was not";
      setFailure({ title: `${subject} ${verb} ${done}.`, detail: describeFailure(error) });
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
