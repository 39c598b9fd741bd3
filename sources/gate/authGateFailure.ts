import {
  isAccountSessionTransportError,
  isTimeoutLikeError,
} from "@zanvo/zoda/accountAgent/agentErrors";
import { parseLocalRuntimeFailure } from "@zanvo/zoda/accountAgent/localRuntimeFailure";
import { isServerUnavailableError } from "@zanvo/zoda/authV3/account/serverUnavailable";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { isDevTestPairingAvailable } from "@zanvo/zoda/pairing/developmentPairing";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { isServerFault } from "./browserSessionErrors";

export { messageOf } from "@zanvo/zoda/lib/messageOf";
export { isServerUnavailableError };

/** The title and message that the account gate shows for a failure. */
export interface AuthGateFailure {
  readonly kind: "server-unavailable" | "account-connection" | "account";
  readonly title: string;
  readonly message: string;
  readonly canRetry: boolean;
}

export function describeAuthGateFailure(
  text: string | null | undefined,
  serverUrl: string,
): AuthGateFailure {
  const message = text?.trim() || "The account could not be opened.";
  if (isServerAway(message)) {
    return {
      kind: "server-unavailable",
      title: "Zanvo server is unavailable",
      message: serverUnavailableText(serverUrl),
      canRetry: true,
    };
  }
  if (isAccountSessionTransportError(message)) {
    return {
      kind: "account-connection",
      title: "Account connection was interrupted",
      message:
        "The local account connection stopped unexpectedly. Try again. If it keeps happening, reload Zanvo Zoda.",
      canRetry: true,
    };
  }
  return { kind: "account", title: "Account could not be opened", message, canRetry: false };
}

export function serverUnavailableText(serverUrl: string): string {
  return `Could not connect to the Zanvo server at ${displayServerUrl(serverUrl)}. Make sure this Zanvo stack is running, then try again.`;
}

/** Formats the address for display, dropping the query because it may hold a secret. */
export function displayServerUrl(serverUrl: string): string {
  const text = serverUrl.trim();
  if (!text) return "the configured address";
  if (!URL.canParse(text)) return text;
  const { protocol, host, pathname } = new URL(text);
  // "localhost:13040" parses as a URL whose scheme is "localhost".
  if (!host) return text;
  return `${protocol}//${host}${withoutTrailingSlashes(pathname)}`;
}

/** True also while a server restarts, when it or its proxy answers every request with an error. */
export function isServerAway(failure: unknown): boolean {
  return isServerUnavailableError(failure) || isServerFault(failure);
}

/** Whether the server has given no verdict, in which case the account itself may be fine. */
export function isServerUnreachedError(failure: unknown): boolean {
  return (
    isServerAway(failure) ||
    isTimeoutLikeError(failure) ||
    isAccountSessionTransportError(failure) ||
    parseLocalRuntimeFailure(failure) !== null
  );
}

/** Only a development build against a server on this computer offers to pair without a second device. */
export function devTestPairingEnabled(serverUrl: string): boolean {
  return buildSettings.devTestPairing && isDevTestPairingAvailable(serverUrl);
}

/**
 * Checks the error's name, because browsers word the message as "either timed out or was not
 * allowed", which looks like a slow server.
 */
export function isPasskeyPromptDismissed(failure: unknown): boolean {
  return failure instanceof Error && failure.name === "NotAllowedError";
}
