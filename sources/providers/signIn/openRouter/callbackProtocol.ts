/** What the callback page in the popup and the window that opened it agree on. */
import * as v from "valibot";

/** The attempt's state follows this prefix. The browser build must serve its page there. */
export const OPENROUTER_CALLBACK_PATH_PREFIX = "/provider-oauth/openrouter/";

/** Also the name of the broadcast channel. */
export const CALLBACK_MESSAGE_TYPE = "zanvo-code-openrouter-oauth";
export const ACKNOWLEDGEMENT_TYPE = "zanvo-code-openrouter-oauth-ack";

export const callbackMessageSchema = v.object({
  type: v.literal(CALLBACK_MESSAGE_TYPE),
  nonce: v.string(),
  zoda: v.optional(v.unknown()),
  error: v.optional(v.unknown()),
});

export type OpenRouterCallbackMessage = v.InferOutput<typeof callbackMessageSchema>;
