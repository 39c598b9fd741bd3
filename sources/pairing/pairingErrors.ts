import { isFilledText, isRecord, parseJson } from "@zanvo/zoda/lib/records";

const UNAVAILABLE = "This code isn’t available. Check it, or create a new code on your computer.";
const EXPIRED = "This pairing request expired. Create a new code on your computer and try again.";
const UNREACHABLE = "Couldn’t connect to the pairing service. Check your connection and try again.";
const INCOMPLETE = "Couldn’t complete pairing. Try again, or create a new code on your computer.";

const MAX_SENTENCE_LENGTH = 220;

/** Sentences of the pairing claim, which tell the person more than any of the answers above. */
const OWN_SENTENCES = [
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

/** What a failed pairing tells the person. Takes anything: an error, a text, a server's answer. */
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
  if (OWN_SENTENCES.some((opening) => text.startsWith(opening))) return text;
  if (
    /network request failed|failed to fetch|network error|connection refused|unreachable|timed? ?out/i.test(
      text,
    )
  ) {
    return UNREACHABLE;
  }
  return isReadable(text) ? text : INCOMPLETE;
}

/** The first text that a server's answer gives as the reason of a failure, or nothing. */
export function failureReason(answer: unknown): string {
  if (!isRecord(answer)) return "";
  return [answer.message, answer.detail, answer.error, answer.zoda].find(isFilledText) ?? "";
}

function errorText(error: unknown): string {
  if (error instanceof Error) return error.message;
  return typeof error === "string" ? error : failureReason(error);
}

/** Takes the reason out of the sentences and JSON answers that it came wrapped in. */
function unwrap(wrapped: string): string {
  const text = wrapped.replace(/^(?:cloud|device) pairing failed\s*:?\s*/i, "").trim();
  const reason = /^[{[]/.test(text) ? failureReason(parseJson(text)) : "";
  return reason ? unwrap(reason) : text;
}

/** False for markup, JSON, statuses and traces, which say nothing to a person. */
function isReadable(text: string): boolean {
  return (
    text !== "" &&
    text.length <= MAX_SENTENCE_LENGTH &&
    !/^[{[]/.test(text) &&
    !/<\/?(?:html|!doctype|body|pre|title)\b/i.test(text) &&
    !/\bhttp(?:\/\d(?:\.\d)?)?\s*\d{3}\b/i.test(text) &&
    !/\bstatus code\b/i.test(text) &&
    !/\bat\s+\S+\s*\(/.test(text) &&
    !/\b(?:typeerror|syntaxerror|referenceerror|stack trace|exception)\b/i.test(text)
  );
}
