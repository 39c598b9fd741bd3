import { useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { useIsMounted } from "@zanvo/zoda/lib/useIsMounted";
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { randomUuid } from "@zanvo/zoda/platform/crypto";
import { forkLimit } from "@zanvo/zoda/projection/turns/forkLimit";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import { describeFailure, notDone } from "@zanvo/zoda/zodaSessions/describeFailure";
import { useCallback, useMemo, useRef, useState } from "react";

export interface ForkControl {
  /** The host forks no session whose turn is open. */
  readonly isBusy: boolean;
  /** The `seq` of the first message that no fork can copy. */
  readonly limit: number;
  /** The `seq` of the message at which a fork is being made. */
  readonly pendingSeq: number | null;
  start(messageSeq: number): void;
}

interface ForkFailure {
  readonly title: string;
  readonly detail: string;
}

export interface Forking {
  readonly control: ForkControl;
  readonly failure: ForkFailure | null;
  dismissFailure(): void;
}

/** Forks one session, one fork at a time. Mount it anew for another session. */
export function useFork(
  { sessions }: StandaloneZanvoZodaHost,
  sessionId: string,
  onForked: (sessionId: string) => void,
): Forking {
  const [pendingSeq, setPendingSeq] = useState<number | null>(null);
  const [failure, setFailure] = useState<ForkFailure | null>(null);
  const latestOnForked = useLatest(onForked);
  const isRunning = useRef(false);
  const isMounted = useIsMounted();
  // A retry reuses its id, so that a fork whose response was lost is not created twice.
  const [operationIds] = useState(() => new Map<number, string>());

  const { isBusy, limit } = useZanvoZodaStorage((state) => {
    const session = state.sessions.get(sessionId);
    return {
      isBusy: hasOpenTurn(session),
      limit: forkLimit(state.sessionMessages.get(sessionId)?.messages ?? []),
    };
  });

  const start = useCallback(
    async (messageSeq: number) => {
      if (isRunning.current) return;
      isRunning.current = true;
      setPendingSeq(messageSeq);
      setFailure(null);
      const operationId = operationIds.get(messageSeq) ?? randomUuid();
      operationIds.set(messageSeq, operationId);
      try {
        const fork = await sessions.forkConversation(sessionId, { operationId, messageSeq });
        operationIds.delete(messageSeq);
        // A reader who has moved on must not be pulled into the fork.
        if (isMounted.current) latestOnForked.current(fork.sessionId);
      } catch (error) {
        const title = `The fork ${notDone(error)} made.`;
        setFailure({ title, detail: describeFailure(error) });
      } finally {
        isRunning.current = false;
        setPendingSeq(null);
      }
    },
    [sessions, sessionId, operationIds, latestOnForked, isMounted],
  );

  const control = useMemo(
    () => ({ isBusy, limit, pendingSeq, start }),
    [isBusy, limit, pendingSeq, start],
  );
  return { control, failure, dismissFailure: () => setFailure(null) };
}
