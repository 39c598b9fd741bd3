/**
 * Turns technical error texts into sentences that a phone user can act on. A text is tried against
 * an ordered rule list first. If no rule fits, one pattern decides whether the text concerns the
 * link to the computer, and another whether pairing again is the remedy. Text that fits nothing
 * passes through, so messages that are already plain survive.
 */
export const PAIRING_FAILED_MESSAGE =
  "Pairing didn’t finish. Check that your computer is on, online and running Zanvo, then try a new code.";
export const UPDATE_FAILED_MESSAGE =
  "The app could not be updated. Try again; if it keeps failing, update Zanvo on your computer.";
export const SIGNED_OUT_MESSAGE =
  "This phone is no longer signed in to this account. Go back to accounts and connect it again.";
export const NETWORK_FAILED_MESSAGE =
  "Couldn’t connect. Check the internet connection on this phone and your computer, then try again.";
export const REQUEST_FAILED_MESSAGE =
  "Zanvo couldn’t open this account. Try again; if it keeps failing, connect the phone again.";
export const PAIR_AGAIN_MESSAGE =
  "This phone needs to be paired again. On your computer, open Zanvo and choose Account → Connect a device.";
export const COMPUTER_UNREACHABLE_MESSAGE =
  "Your computer didn’t answer. Check that it’s on, online and running Zanvo, then try again.";

/** The first matching rule wins. */
const RULES: readonly (readonly [form: RegExp, message: string])[] = [
  [/^Pairing failed during /, PAIRING_FAILED_MESSAGE],
  [
    /backend|mobile UI|mobile app part|mobile update|public feed|published mobile|cached/i,
    UPDATE_FAILED_MESSAGE,
  ],
  [/not enrolled|enrollment|HTTP 401/i, SIGNED_OUT_MESSAGE],
  [
    /fetch failed|network request failed|java\.[a-z]+\.|[a-z]Exception\b|ECONN[a-z]/i,
    NETWORK_FAILED_MESSAGE,
  ],
  [/\bHTTP \d{3}\b|account bootstrap|cross-account|principal/i, REQUEST_FAILED_MESSAGE],
];

/**
 * The word boundaries keep ICE and TURN from matching inside "device" or "returned", which matters
 * because the pattern ignores case.
 */
const CONNECTION_TO_COMPUTER =
  /webrtc|signaling|rendezvous|\b(?:ICE|TURN|peer)\b|tunnel|protected(?:[ -]channel| frame)|handshake|exact[ -](?:peer|machine)|daemon|Auth V3|X25519/i;

/** Matches errors which mean that the phone's and the computer's keys no longer match. */
const LOST_PAIRING =
  /not paired for|is not the paired|does not match|different paired device|pairing bundle|identity bundle|key material|X25519/i;

/** Replaces a known technical error with a user-friendly message; returns other text unchanged. */
export function plainErrorMessage(text: string): string {
  // "Account bootstrap failed with HTTP 401." fits both the signed-out rule and the general HTTP
  // rule below it, so moving the general rule up would change its message.
  const rule = RULES.find(([form]) => form.test(text));
  if (rule) return rule[1];
  // Phrases in LOST_PAIRING such as "does not match" are too general on their own, so they count
  // only in a text that also names the connection.
  if (!CONNECTION_TO_COMPUTER.test(text)) return text;
  return LOST_PAIRING.test(text) ? PAIR_AGAIN_MESSAGE : COMPUTER_UNREACHABLE_MESSAGE;
}
