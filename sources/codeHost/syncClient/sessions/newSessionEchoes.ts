export const NEW_SESSION_ECHO_CREDIT_MS = 15_000;

/**
 * A "new-session" update without an id may only echo a session that this client has just fetched.
 * Each such fetch earns one credit, which saves reading the whole list for the echo.
 */
export class NewSessionEchoes {
  private selfHydratedNewSessionAt: number[] = [];

  expect(): void {
    this.selfHydratedNewSessionAt = [...this.validCredits(), Date.now()];
  }

  /** Uses up the oldest credit; false when there is none. */
  take(): boolean {
    const [credit, ...others] = this.validCredits();
    this.selfHydratedNewSessionAt = others;
    return credit !== undefined;
  }

  clear(): void {
    this.selfHydratedNewSessionAt = [];
  }

  private validCredits(): number[] {
    const oldestValid = Date.now() - NEW_SESSION_ECHO_CREDIT_MS;
    return this.selfHydratedNewSessionAt.filter((time) => time >= oldestValid);
  }
}
