/** Remembers deletions, so that a response that was already under way cannot undo one. */
export class DeletedSessions {
  private readonly deletedAt = new Map<string, number>();
  private deletions = 0;

  add(sessionId: string): void {
    this.deletions += 1;
    this.deletedAt.set(sessionId, this.deletions);
  }

  has(sessionId: string): boolean {
    return this.deletedAt.has(sessionId);
  }

  /** Returns a test for "deleted since this call". */
  watch(): (sessionId: string) => boolean {
    const before = this.deletions;
    return (sessionId) => (this.deletedAt.get(sessionId) ?? 0) > before;
  }

  clear(): void {
    this.deletedAt.clear();
  }
}
