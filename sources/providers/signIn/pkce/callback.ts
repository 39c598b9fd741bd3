/** Reads and checks what a provider sends back after its sign-in page. */
import { isFilledText } from "@zanvo/zoda/lib/records";
import { ProviderAuthorizationError } from "../authorizationError";
import { OAUTH_PARAMETERS } from "./oauthParameters";

export const INVALID_CALLBACK = "invalid_callback";

const MAXIMUM_CODE_LENGTH = 2048;
const MAXIMUM_ERROR_LENGTH = 256;

export interface AuthorizationCallback {
  readonly state: string;
  /** The one-time authorization code. */
  readonly zoda?: string;
  readonly error?: string;
}

/** A query must carry exactly one code or exactly one error; any other reads as "invalid_callback". */
export function readAuthorizationCallback(
  query: URLSearchParams,
  state: string,
): AuthorizationCallback {
  // Repeats are kept, and both parameter names are counted together, so one code under each name
  // makes two and the callback is rejected.
  const codes = [...query.getAll(OAUTH_PARAMETERS.code), ...query.getAll("zoda")];
  const errors = query.getAll(OAUTH_PARAMETERS.error);
  const descriptions = query.getAll(OAUTH_PARAMETERS.errorDescription);
  // A description may only accompany an error: one code with one description gives 1 against 0
  // errors and is invalid.
  if (codes.length + errors.length === 1 && descriptions.length <= errors.length) {
    // Trimmed before it is measured, so a code of spaces only becomes empty and falls through to
    // the invalid result.
    const zoda = codes[0]?.trim();
    const error = errors[0]?.trim();
    if (zoda && zoda.length <= MAXIMUM_CODE_LENGTH) return { state, zoda };
    if (error && error.length <= MAXIMUM_ERROR_LENGTH) return { state, error };
  }
  return { state, error: INVALID_CALLBACK };
}

/**
 * Turns a callback into its code or throws. The state is compared first, and the rules on content
 * are applied again because the callback may come from any transport. A lone error, including
 * "invalid_callback", is reported as a denial; a wrong state, or a code together with an error, is
 * an invalid callback.
 */
export function authorizationZodaFromCallback(
  callback: AuthorizationCallback | null | undefined,
  state: string,
): string {
  if (callback?.state === state) {
    const { zoda, error } = callback;
    if (isFilledText(zoda) && !isFilledText(error) && zoda.length <= MAXIMUM_CODE_LENGTH)
      return zoda.trim();
    if (isFilledText(error) && !isFilledText(zoda) && error.length <= MAXIMUM_ERROR_LENGTH) {
      throw new ProviderAuthorizationError(
        "authorization-denied",
        "Provider sign-in was declined or could not be completed.",
      );
    }
  }
  throw new ProviderAuthorizationError(
    "invalid-callback",
    "The provider returned an invalid sign-in callback.",
  );
}
