import { isFilledText, isRecord, parseJson } from "@zanvo/zoda/lib/records";

const UNAVAILABLE = "This code isn’t available. Check it, or create a new code on your computer.";
const EXPIRED = "This pairing request expired. Create a new code on your computer and try again.";
const UNREACHABLE = "Couldn’t connect to the pairing service. Check your connection and try again.";
const INCOMPLETE = "Couldn’t complete pairing. Try again, or create a new code on your computer.";

const MAX_MESSAGE_LENGTH = 220;
/** For example "mailbox_not_found". */
const ERROR_CODE = /^[a-z]+(?:_[a-z]+)+$/;

/** Prefixes of the pairing claim's own errors, which are more specific than the messages above. */
const CLAIM_ERROR_PREFIXES = [
  "Timed out waiting for the paired desktop to finish sign-in.",
  "Pairing stopped because the server identity or protocol does not match",
  "This pairing server does not advertise",
  "Pairing claim did not return",
  "Approved pairing did not include",
  "The WebRTC session returned a different paired device identity",
  "Paired device sign-in did not return",
  "Could not decrypt the exact-machine WebRTC pairing bundle",
  "The sealed pairing bundle is truncated",
];

/**
 * Returns the message for a failed pairing. Accepts an error, a string or a response body, and passes
 * a bare error code on: a form shows `shownPairingError`.
 */
export function pairingErrorMessage(error: unknown): string {
  const text = unwrap(errorText(error));
  if (
    (/mailbox|pairing code|cloud code/i.test(text) &&
      /not found|expired|invalid|unavailable|unknown|does not exist|no longer/i.test(text)) ||
    /^http\s+(?:400|404|410)$/i.test(text)
  ) {
    return UNAVAILABLE;
  }
  if (/device pairing expired|pairing request expired|expired before it was approved/i.test(text)) {
    return EXPIRED;
  }
  if (CLAIM_ERROR_PREFIXES.some((opening) => text.startsWith(opening))) return text;
  if (
    /network request failed|failed to fetch|network error|connection refused|unreachable|timed? ?out/i.test(
      text,
    )
  ) {
    return UNREACHABLE;
  }
  return isReadable(text) ? text : INCOMPLETE;
}

/** Like `pairingErrorMessage`, but replaces a server's error code, which means nothing to the user. */
export function shownPairingError(error: unknown): string {
  const message = pairingErrorMessage(error);
  return ERROR_CODE.test(message) ? INCOMPLETE : message;
}

/** Returns the first failure reason in a response body, or "". */
export function failureReason(responseBody: unknown): string {
  if (!isRecord(responseBody)) return "";
  return (
    [responseBody.message, responseBody.detail, responseBody.error, responseBody.zoda].find(
      isFilledText,
    ) ?? ""
  );
}

function errorText(error: unknown): string {
  if (error instanceof Error) return error.message;
  return typeof error === "string" ? error : failureReason(error);
}

/** Strips "pairing failed" prefixes and JSON wrappers from the reason. */
function unwrap(wrapped: string): string {
  const text = wrapped.replace(/^(?:cloud|device) pairing failed\s*:?\s*/i, "").trim();
  const reason = /^[{[]/.test(text) ? failureReason(parseJson(text)) : "";
  return reason ? unwrap(reason) : text;
}

/** False for markup, JSON, status codes and stack traces, which mean nothing to the user. */
function isReadable(text: string): boolean {
  return (
    text !== "" &&
    text.length <= MAX_MESSAGE_LENGTH &&
    !/^[{[]/.test(text) &&
    !/<\/?(?:html|!doctype|body|pre|title)\b/i.test(text) &&
    !/\bhttp(?:\/\d(?:\.\d)?)?\s*\d{3}\b/i.test(text) &&
    !/\bstatus code\b/i.test(text) &&
    !/\bat\s+\S+\s*\(/.test(text) &&
    !/\b(?:typeerror|syntaxerror|referenceerror|stack trace|exception)\b/i.test(text)
  );
}
