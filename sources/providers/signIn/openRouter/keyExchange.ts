/** OpenRouter's PKCE flow, which ends in a newly created API key. */
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { isFilledText } from "@zanvo/zoda/lib/records";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { cancelledError, ProviderAuthorizationError } from "../authorizationError";
import { readBoundedJsonObject } from "../boundedJson";
import { OAUTH_PARAMETERS } from "../pkce/oauthParameters";
import type { PkceProviderAdapter } from "../pkce/runPkceAuthorization";

export const OPENROUTER_CANCELLED_MESSAGE = "OpenRouter sign-in was cancelled.";

/**
 * Sent with the authorization address and again with the exchange. It must agree with how the
 * challenge is made, which is a SHA-256 digest in base64url.
 */
const CHALLENGE_METHOD = "S256";
/**
 * 64 KiB, the limit handed to the reader of the response body.
 */
const MAXIMUM_RESPONSE_BYTES = 65_536;
const MAXIMUM_KEY_LENGTH = 16_384;

export interface OpenRouterPkceOptions {
  /** The absolute address to which OpenRouter sends the browser back. */
  callbackUrlForState(state: string): string;
  /** The name under which OpenRouter lists the created key. */
  readonly keyLabel: string;
  readonly fetchImpl?: FetchFunction;
}

export function createOpenRouterPkceAdapter({
  callbackUrlForState,
  keyLabel,
  fetchImpl = fetch,
}: OpenRouterPkceOptions): PkceProviderAdapter<string> {
  return {
    // The state has no parameter of its own: it travels as the end of the callback address, where
    // the callback page reads it back from the path.
    buildAuthorizationUrl({ state, challenge }) {
      const query = new URLSearchParams({
        callback_url: callbackUrlForState(state),
        [OAUTH_PARAMETERS.codeChallenge]: challenge,
        [OAUTH_PARAMETERS.codeChallengeMethod]: CHALLENGE_METHOD,
        key_label: keyLabel,
      });
      return openRouterUrl(`/auth?${query}`);
    },

    async exchange({ code, verifier, signal }) {
      let response: Response;
      try {
        response = await fetchImpl(openRouterUrl("/api/v1/auth/keys"), {
          method: "POST",
          headers: { "Content-Type": "application/json" },
          body: JSON.stringify({
            [OAUTH_PARAMETERS.code]: code,
            [OAUTH_PARAMETERS.codeVerifier]: verifier,
            [OAUTH_PARAMETERS.codeChallengeMethod]: CHALLENGE_METHOD,
          }),
          // Following a redirect would hand the code and its verifier to another address.
          redirect: "error",
          signal,
        });
      } catch (cause) {
        // An aborted signal decides the error, whatever the request itself threw, so a cancelled
        // sign-in is not reported as a failed exchange.
        throw signal.aborted
          ? cancelledError(OPENROUTER_CANCELLED_MESSAGE, { cause })
          : exchangeError({ cause });
      }
      // Read outside the try block, so an error thrown while reading is not rewrapped here.
      const key = (await readBoundedJsonObject(response, MAXIMUM_RESPONSE_BYTES))?.key;
      // A key in an unsuccessful response is ignored. A key of exactly 16,384 characters still
      // passes; one more fails the exchange.
      if (response.ok && isFilledText(key) && key.length <= MAXIMUM_KEY_LENGTH) return key;
      throw exchangeError();
    },
  };
}

/**
 * The paths start with a slash, so they replace any path in the configured address instead of
 * extending it.
 */
function openRouterUrl(path: string): string {
  return new URL(path, buildSettings.openRouterOrigin).href;
}

/**
 * A failed request, an error status and an unusable key all give the same message; only the failed
 * request also carries a cause.
 */
function exchangeError(options?: ErrorOptions): ProviderAuthorizationError {
  return new ProviderAuthorizationError(
    "exchange-failed",
    "OpenRouter sign-in could not be completed.",
    options,
  );
}
