import { isServerUnavailableError } from "@zanvo/zoda/authV3/account/serverUnavailable";
import { MACHINE_STOPPED_ANSWERING } from "@zanvo/zoda/host/multiDevice/tunnelExchange";
import { TUNNEL_CLOSED } from "@zanvo/zoda/host/multiDevice/tunnelTransport";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { asRecord } from "@zanvo/zoda/lib/records";
import { describeWorkbenchError, GENERIC } from "./workbench/errors";

/** A sentence for the user in place of a network error's own text or a server's bare code. */
export function describeFailure(error: unknown): string {
  if (isServerUnavailableError(error))
    return "The server cannot be reached. Check your connection and try again.";
  if (isTunnelLost(error))
    return "The connection to your computer was lost. Check that it is on and try again.";
  if (NOT_CONNECTED.test(messageOf(error)))
    return "Your computer cannot be reached. Check your connection and try again.";
  // Only the message: an error's code may be one that has no sentence of its own.
  const text = messageOf(error).trim();
  const { message } = describeWorkbenchError(text);
  const answer = message === text || message === GENERIC ? bareAnswer(text) : null;
  return answer ? `The server answered “${answer}”.` : message.replace(CODE_BEFORE_SENTENCE, "");
}

/** Says that something "was not" done, unless the server may have done it and only its response is lost. */
export function notDone(error: unknown): "was not" | "may not have been" {
  const { status } = asRecord(error);
  const isOpen = typeof status === "number" && (status >= 500 || status === 408);
  return isOpen || isServerUnavailableError(error) || isTunnelLost(error)
    ? "may not have been"
    : "was not";
}

/** What the signaling client says when a phone cannot even begin to look for its computer. */
const NOT_CONNECTED = /^(?:connection (?:timed out|closed) before welcome|websocket error)$/;
const CODE_BEFORE_SENTENCE = /^[a-z]+(?:_[a-z0-9]+)+:\s+(?=\S+\s)/;

/** What stands in place of a sentence: a code, a status, or the page of a proxy. Null for anything else. */
function bareAnswer(text: string): string | null {
  if (text.startsWith("<")) return /<title>([^<]+)/i.exec(text)?.[1]?.trim() ?? "an error page";
  return /^(?:[a-z][a-z0-9_]*|HTTP \d+)$/.test(text) ? text.replaceAll("_", " ") : null;
}

/** The tunnel's errors have neither a class nor a code, so they are recognized by their text. */
function isTunnelLost(error: unknown): boolean {
  return [TUNNEL_CLOSED, MACHINE_STOPPED_ANSWERING].includes(messageOf(error));
}
