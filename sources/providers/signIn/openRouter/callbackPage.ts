import { quietly } from "@zanvo/zoda/lib/quietly";
import { openBroadcastChannel } from "@zanvo/zoda/platform/browser/crossWindow";
import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { INVALID_CALLBACK, readAuthorizationCallback } from "../pkce/callback";
import { isAuthorizationState } from "../pkce/material";
import {
  CALLBACK_MESSAGE_TYPE,
  OPENROUTER_CALLBACK_PATH_PREFIX,
  type OpenRouterCallbackMessage,
} from "./callbackProtocol";

/**
 * Runs in the popup once OpenRouter has sent it back: hands the code to the window that started the
 * sign-in and closes. Returns whether there was a valid code.
 */
export function completeBrowserOpenRouterOAuthCallback(): boolean {
  const page = pageWindow();
  if (!page) return false;
  const { origin, pathname, searchParams } = new URL(page.location.href);
  // The code must not stay in the history, whatever else happens.
  page.history.replaceState(null, "", `${origin}${pathname}`);

  const nonce = pathname.slice(OPENROUTER_CALLBACK_PATH_PREFIX.length);
  if (!pathname.startsWith(OPENROUTER_CALLBACK_PATH_PREFIX) || !isAuthorizationState(nonce))
    return false;

  const { zoda } = readAuthorizationCallback(searchParams, nonce);
  const message: OpenRouterCallbackMessage = {
    type: CALLBACK_MESSAGE_TYPE,
    nonce,
    ...(zoda ? { zoda } : { error: INVALID_CALLBACK }),
  };
  quietly(() => page.opener?.postMessage(message, origin));
  // A provider's opener policy can cut the link to the opener; the channel still reaches it.
  const channel = openBroadcastChannel(CALLBACK_MESSAGE_TYPE);
  channel?.postMessage(message);
  channel?.close();
  page.close();
  return zoda !== undefined;
}
