import { Button, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { describeFailure, notDone } from "@zanvo/zoda/zodaSessions/describeFailure";
import { type ReactNode, useState } from "react";
import { View } from "react-native";
import { useComposerFocus } from "./composerInput";

/** Runs an action and shows its failure as "<subject> was not <done>." Never rejects. */
export type Attempt = (
  subject: string,
  done: string,
  action: () => Promise<unknown>,
) => Promise<void>;

interface Failure {
  readonly subject: string;
  readonly title: string;
  readonly detail: string;
}

/**
 * The notice of the composer's last failed action. The next action clears it, and `withdraw` does when
 * the action turns out to have succeeded.
 */
export function useFailureNotice(): readonly [
  notice: ReactNode,
  attempt: Attempt,
  withdraw: (subject: string) => void,
] {
  const keepKeyboardFocus = useComposerFocus();
  const [failure, setFailure] = useState<Failure | null>(null);

  const attempt: Attempt = async (subject, done, action) => {
    setFailure(null);
    try {
      await action();
    } catch (error) {
      const title = `${subject} ${notDone(error)} ${done}.`;
      setFailure({ subject, title, detail: describeFailure(error) });
    }
  };

  function dismiss(): void {
    keepKeyboardFocus();
    setFailure(null);
  }
  const notice = failure && (
    <View role="alert" aria-live="assertive">
      <Notice
        title={failure.title}
        detail={failure.detail}
        tone="danger"
        live={false}
        action={<Button label="Dismiss" size="sm" onPress={dismiss} />}
      />
    </View>
  );
  const withdraw = (subject: string) =>
    setFailure((shown) => (shown?.subject === subject ? null : shown));
  return [notice, attempt, withdraw];
}
