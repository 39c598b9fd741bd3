import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { useState } from "react";

export interface TaskAction<Name> {
  readonly pending: Name | null;
  /** The message of the last action's failure. */
  readonly error: string | null;
  run(name: Name, request: () => Promise<unknown>): Promise<void>;
}

/** Tracks the one request that a task's row, or the panel, has under way. */
export function useTaskAction<Name extends string>(): TaskAction<Name> {
  const [pending, setPending] = useState<Name | null>(null);
  const [error, setError] = useState<string | null>(null);
  return {
    pending,
    error,
    async run(name, request) {
      setPending(name);
      setError(null);
      try {
        await request();
        // A deleted row stays disabled until it leaves the list.
        if (name !== "delete") setPending(null);
      } catch (failure) {
        setError(messageOf(failure));
        setPending(null);
      }
    },
  };
}
