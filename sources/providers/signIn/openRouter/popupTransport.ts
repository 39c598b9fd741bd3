/** Shows the sign-in page in a popup and receives its callback. */
import { quietly } from "@zanvo/zoda/lib/quietly";
import { openBroadcastChannel } from "@zanvo/zoda/platform/browser/crossWindow";
import { onWindowEvent } from "@zanvo/zoda/platform/browser/page";
import * as v from "valibot";
import { waitForCorrelatedAuthorizationMessage } from "../pkce/attempt";
import { type AuthorizationCallback, readAuthorizationCallback } from "../pkce/callback";
import { OAUTH_PARAMETERS } from "../pkce/oauthParameters";
import type { PkceCallbackTransport } from "../pkce/runPkceAuthorization";
import {
  ACKNOWLEDGEMENT_TYPE,
  CALLBACK_MESSAGE_TYPE,
  callbackMessageSchema,
} from "./callbackProtocol";
import { OPENROUTER_CANCELLED_MESSAGE } from "./keyExchange";

export function createPopupTransport(popup: Window, ownOrigin: string): PkceCallbackTransport {
  // Does nothing until a wait has subscribed, so cleanup can also run when the sign-in fails
  // before that.
  let unsubscribe = (): void => undefined;
  return {
    // The wait must be under way before the popup can answer, because a window message or
    // broadcast sent earlier is not delivered later.
    waitForCallback: (state, signal) =>
      waitForCorrelatedAuthorizationMessage<AuthorizationCallback>({
        state,
        signal,
        readState: (callback) => callback.state,
        subscribe(listener) {
          // Kept as well as returned: the wait unsubscribes when it settles, and cleanup calls the
          // same function again, so it has to tolerate running twice.
          unsubscribe = listenForCallback(popup, ownOrigin, state, listener);
          return unsubscribe;
        },
      }),
    openAuthorizationUrl(url, signal) {
      if (signal.aborted) throw new Error(OPENROUTER_CANCELLED_MESSAGE);
      try {
        // The popup was opened blank during the user's gesture; only now, with the state and
        // challenge known, is it sent to the provider.
        popup.location.href = url;
      } catch (cause) {
        throw new Error("Could not open OpenRouter sign-in.", { cause });
      }
    },
    cleanup() {
      unsubscribe();
      quietly(() => popup.close());
    },
  };
}

function listenForCallback(
  popup: Window,
  ownOrigin: string,
  state: string,
  listener: (callback: AuthorizationCallback) => void,
): () => void {
  // Other scripts and frames post messages to this window too. Origin, source window and nonce
  // must all match, and anything else is ignored without an answer.
  const stopListening = onWindowEvent("message", ({ origin, source, data }) => {
    const callback = origin === ownOrigin && source === popup && readMessage(data, state);
    if (!callback) return;
    listener(callback);
    quietly(() => popup.postMessage({ type: ACKNOWLEDGEMENT_TYPE, nonce: state }, ownOrigin));
  });

  // Only pages of our own origin can post on a broadcast channel.
  const channel = openBroadcastChannel(CALLBACK_MESSAGE_TYPE);
  // A broadcast has no source window to compare, so the nonce alone ties it to this attempt. The
  // page sends its message both ways, and the second arrival has no effect because the wait has
  // already settled.
  const onBroadcast = ({ data }: MessageEvent): void => {
    const callback = readMessage(data, state);
    if (callback) listener(callback);
  };
  channel?.addEventListener("message", onBroadcast);

  return () => {
    stopListening();
    channel?.removeEventListener("message", onBroadcast);
    channel?.close();
  };
}

/**
 * Rebuilds a query from the message so that it passes the same checks as a real callback address.
 * A value that is not a string is left out; if neither remains, or both are present, the result is
 * the invalid callback error.
 */
function readMessage(data: unknown, state: string): AuthorizationCallback | null {
  if (!v.is(callbackMessageSchema, data) || data.nonce !== state) return null;
  const query = new URLSearchParams();
  if (typeof data.zoda === "string") query.set(OAUTH_PARAMETERS.code, data.zoda);
  if (typeof data.error === "string") query.set(OAUTH_PARAMETERS.error, data.error);
  return readAuthorizationCallback(query, state);
}
