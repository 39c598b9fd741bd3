/** Ties asynchronous work to one account: capture a context before a wait, compare it afterwards. */
import { type ReadOwnerScope, sameReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";

export interface ReadContext {
  readonly epoch: number;
  readonly ownerScope: ReadOwnerScope | null;
}

export function sameReadContext(left: ReadContext, right: ReadContext): boolean {
  return left.epoch === right.epoch && sameReadOwnerScope(left.ownerScope, right.ownerScope);
}

/** The account changed before a request left the device. */
export function nothingSentError(): Error {
  return new Error(
    "The active account changed while this operation was running. Nothing was sent.",
  );
}

/** The account changed after a write had left the device. Repeating the write may double it. */
export class WriteOutcomeUnknownError extends Error {
  override readonly name = "WriteOutcomeUnknownError";
  readonly zoda = "outcome_unknown";

  constructor() {
    super(
      "The active account changed while this operation was running. Its outcome is unknown: check the session before trying again.",
    );
  }
}
