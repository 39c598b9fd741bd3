import { createStore, type Store } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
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

export interface Failure {
  readonly subject: string;
  readonly title: string;
  readonly detail: string;
}

/** Keeps the failure in the store. */
export function attemptWith(store: Store<Failure | null>): Attempt {
  return async (subject, done, action) => {
    store.set(null);
    try {
      await action();
    } catch (error) {
      const title = `${subject} ${notDone(error)} ${done}.`;
      store.set({ subject, title, detail: describeFailure(error) });
    }
  };
}

/**
 * The notice of the composer's last failed action. The next action clears it, and `withdraw` does when
 * the action turns out to have succeeded. In a store of the caller's, it awaits a user who has left.
 */
export function useFailureNotice(
  kept?: Store<Failure | null>,
): readonly [notice: ReactNode, attempt: Attempt, withdraw: (subject: string) => void] {
  const keepKeyboardFocus = useComposerFocus();
  const [own] = useState(() => createStore<Failure | null>(null));
  const store = kept ?? own;
  const failure = useStore(store);

  function dismiss(): void {
    keepKeyboardFocus();
    store.set(null);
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
    store.update((shown) => (shown?.subject === subject ? null : shown));
  return [notice, attemptWith(store), withdraw];
}
