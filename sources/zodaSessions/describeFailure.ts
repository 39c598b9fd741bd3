import { isServerUnavailableError } from "@zanvo/zoda/authV3/account/serverUnavailable";
import { MACHINE_STOPPED_ANSWERING } from "@zanvo/zoda/host/multiDevice/tunnelExchange";
import { TUNNEL_CLOSED } from "@zanvo/zoda/host/multiDevice/tunnelTransport";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { describeWorkbenchError } from "./workbench/errors";

/** A sentence for the user in place of a network error's own text or a server's bare code. */
export function describeFailure(error: unknown): string {
  if (isServerUnavailableError(error))
    return "The server cannot be reached. Check your connection and try again.";
  if (isTunnelLost(error))
    return "The connection to your computer was lost. Check that it is on and try again.";
  // Only the message: an error's code may be one that has no sentence of its own.
  return describeWorkbenchError(error instanceof Error ? error.message : error).message;
}

/** Says that something "was not" done, unless the request may have arrived and only its response is lost. */
export function notDone(error: unknown): "was not" | "may not have been" {
  return isServerUnavailableError(error) || isTunnelLost(error) ? "may not have been" : "was not";
}

/** The tunnel's errors have neither a class nor a code, so they are recognized by their text. */
function isTunnelLost(error: unknown): boolean {
  return [TUNNEL_CLOSED, MACHINE_STOPPED_ANSWERING].includes(messageOf(error));
}
