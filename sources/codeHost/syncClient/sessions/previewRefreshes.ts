const REFRESH_GAP_MS = 1500;

/**
 * An agent at work adds rows many times a second. The first one refreshes its session's preview at
 * once, and all those within the gap after it share one more refresh.
 */
export class PreviewRefreshes {
  private readonly gaps = new Map<string, { hasNewRows: boolean }>();

  /** Within a gap it resolves at once, and `repeat` runs when the gap is over. */
  async run(sessionId: string, refresh: () => Promise<unknown>, repeat: () => void): Promise<void> {
    const { gaps } = this;
    const running = gaps.get(sessionId);
    if (running) {
      running.hasNewRows = true;
      return;
    }
    const gap = { hasNewRows: false };
    gaps.set(sessionId, gap);
    setTimeout(() => {
      if (gaps.get(sessionId) !== gap) return;
      gaps.delete(sessionId);
      if (gap.hasNewRows) repeat();
    }, REFRESH_GAP_MS);
    await refresh();
  }

  /** Cancels the refreshes that are still due. */
  clear(): void {
    this.gaps.clear();
  }
}
