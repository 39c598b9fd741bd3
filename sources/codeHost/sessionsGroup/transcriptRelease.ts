/**
 * Tracks which views show a session and starts a timer when the last of them hides; a view that
 * appears before the timer fires cancels it.
 */
const TRANSCRIPT_RELEASE_DELAY_MS = 750;

export interface SessionTranscriptReleaseController {
  visible(sessionId: string, viewId?: string): void;
  hidden(sessionId: string, viewId?: string): void;
  /** Drops every pending release without running it. */
  clear(): void;
}

/** Releases a transcript shortly after its last view hid, so that a quick return keeps it. */
export function createDeferredSessionTranscriptReleaseController(
  release: (sessionId: string) => void,
  delayMs = TRANSCRIPT_RELEASE_DELAY_MS,
): SessionTranscriptReleaseController {
  const timers = new Map<string, ReturnType<typeof setTimeout>>();
  const views = new Map<string, Set<string>>();

  function cancelRelease(sessionId: string): void {
    clearTimeout(timers.get(sessionId));
    timers.delete(sessionId);
  }

  return {
    visible(sessionId, viewId) {
      cancelRelease(sessionId);
      if (viewId) views.set(sessionId, new Set(views.get(sessionId)).add(viewId));
    },
    hidden(sessionId, viewId) {
      const remaining = views.get(sessionId);
      if (viewId) remaining?.delete(viewId);
      // Hiding a while b is still shown leaves {b}, so no timer starts. A hide without a view id
      // does not override the named views either.
      if (remaining?.size) return;
      views.delete(sessionId);
      // A repeated hide restarts the delay; otherwise the earlier timer would stay armed with no
      // entry left to cancel it by.
      cancelRelease(sessionId);
      const timer = setTimeout(() => {
        timers.delete(sessionId);
        release(sessionId);
      }, delayMs);
      timers.set(sessionId, timer);
    },
    clear() {
      for (const timer of timers.values()) clearTimeout(timer);
      timers.clear();
      views.clear();
    },
  };
}
