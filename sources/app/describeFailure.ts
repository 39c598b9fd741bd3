import { isServerUnavailableError } from "@zanvo/zoda/authV3/account/serverUnavailable";
import { describeWorkbenchError } from "@zanvo/zoda/zodaSessions/workbench/errors";

/** A sentence for the user in place of a network error's own text or a server's bare code. */
export function describeFailure(error: unknown): string {
  if (isServerUnavailableError(error))
    return "The server cannot be reached. Check your connection and try again.";
  // Only the message: an error's code may be one that has no sentence of its own.
  return describeWorkbenchError(error instanceof Error ? error.message : error).message;
}
