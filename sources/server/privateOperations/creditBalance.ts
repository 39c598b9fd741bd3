/*
 * Reads an account's credit balance or posts an action on it, using the transport it is given.
 */
import { verbatimPathSegment } from "@zanvo/zoda/lib/urlPath";
import { requestPath } from "../requestPath";
import { type PrivateOperationFetch, withGivenOptions } from "./operation";

export function createPrivateCreditBalanceOperations<Result>(
  transport: PrivateOperationFetch<Result>,
) {
  const send = withGivenOptions(transport);
  return {
    /** The action "read" fetches the balance; any other action is posted. */
    requestCreditBalance: async (accountId: string, action: string, signal?: AbortSignal) => {
      // Serves as the whole path for reading and as the prefix for actions: an action "refresh" is
      // posted to the same path followed by `/refresh`.
      const balance = requestPath`/v1/llm/accounts/${accountId}/credit-balance`;
      return action === "read"
        ? send(balance, { method: "GET", signal })
        : send(`${balance}/${verbatimPathSegment(action)}`, { method: "POST", signal });
    },
  };
}
