import { type AccountSessionSnapshot, isLockState } from "./workerProtocol";

export type RuntimeInterruption = "loading" | "failure";

/** What a snapshot means for an account runtime that is already open. A lock is handled elsewhere. */
export function classifyRuntimeInterruption({
  state,
}: Pick<AccountSessionSnapshot, "state">): RuntimeInterruption | null {
  if (state === "ready" || isLockState(state)) return null;
  return state === "error" ? "failure" : "loading";
}
