export interface ReadyToken {
  readonly accountId: string;
  readonly epoch: number;
}

/** Tells whether an opening of an account is still wanted when it finishes. */
export class ReadyTransitionEpoch {
  private accountId: string | null = null;
  private epoch = 0;

  /** Returns equal tokens for one account until another account or `invalidate` comes between. */
  begin(accountId: string): ReadyToken {
    if (!accountId.trim()) throw new Error("Ready transition requires an account id.");
    if (accountId !== this.accountId) {
      this.accountId = accountId;
      this.epoch += 1;
    }
    return { accountId, epoch: this.epoch };
  }

  invalidate(): void {
    this.accountId = null;
    this.epoch += 1;
  }

  isCurrent({ accountId, epoch }: ReadyToken): boolean {
    return accountId === this.accountId && epoch === this.epoch;
  }
}
