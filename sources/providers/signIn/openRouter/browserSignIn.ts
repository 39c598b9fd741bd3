/** Connects an OpenRouter account from a plain browser, without the user typing an API key. */
import { encodeBase64Url, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import type { PkceCrypto } from "../pkce/material";
import { runPkceAuthorization } from "../pkce/runPkceAuthorization";
import { OPENROUTER_CALLBACK_PATH_PREFIX } from "./callbackProtocol";
import { createOpenRouterPkceAdapter, OPENROUTER_CANCELLED_MESSAGE } from "./keyExchange";
import { createPopupTransport } from "./popupTransport";

const POPUP_FEATURES = "popup=yes,width=620,height=760,resizable=yes,scrollbars=yes";

/** Browsers offer Web Cryptography only to HTTPS pages and local addresses. */
export function supportsBrowserOpenRouter(): boolean {
  return Boolean(pageWindow()?.crypto?.subtle);
}

/**
 * Resolves with a new API key. Call it from a user gesture, or the popup is blocked. The main window
 * never navigates, so the return path is not used. A popup that the user closes goes unnoticed, since
 * a provider's opener policy makes an open one read as closed too: the sign-in then ends through the
 * signal or its time limit.
 */
export async function connectBrowserOpenRouter(
  _returnPath?: string,
  signal?: AbortSignal,
): Promise<string> {
  if (signal?.aborted) throw new Error(OPENROUTER_CANCELLED_MESSAGE);
  const page = securePage();
  const { origin } = page.location;
  const adapter = createOpenRouterPkceAdapter({
    callbackUrlForState: (state) => `${origin}${OPENROUTER_CALLBACK_PATH_PREFIX}${state}`,
    keyLabel: "Zanvo Zoda",
  });
  // Opened before the first await, while the user's gesture still counts.
  const popup = page.open("", "_blank", POPUP_FEATURES);
  if (!popup) throw new Error("Allow popups for this site to sign in with OpenRouter.");

  return runPkceAuthorization({
    crypto: browserCrypto,
    adapter,
    transport: createPopupTransport(popup, origin),
    signal,
    cancelledMessage: OPENROUTER_CANCELLED_MESSAGE,
    timeoutMessage: "OpenRouter sign-in timed out. Try again.",
  });
}

const browserCrypto: PkceCrypto = {
  randomBytes: (count) => securePage().crypto.getRandomValues(new Uint8Array(count)),
  async sha256Base64Url(text) {
    const digest = await securePage().crypto.subtle.digest("SHA-256", encodeUtf8(text));
    return encodeBase64Url(new Uint8Array(digest));
  },
};

function securePage(): Window {
  const page = pageWindow();
  if (page && supportsBrowserOpenRouter()) return page;
  throw new Error("OpenRouter sign-in requires HTTPS or a local browser address.");
}
