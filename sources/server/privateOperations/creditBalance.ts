import { verbatimPathSegment } from "@zanvo/zoda/lib/urlPath";
import { requestPath } from "../requestPath";
import type { PrivateOperationFetch } from "./operation";

export function createPrivateCreditBalanceOperations<Answer>(send: PrivateOperationFetch<Answer>) {
  return {
    /** "read" gives the balance; any other word is an action on it. */
    requestCreditBalance: async (accountId: string, action: string, signal?: AbortSignal) => {
      const balance = requestPath`/v1/llm/accounts/${accountId}/credit-balance`;
      return action === "read"
        ? send(balance, { method: "GET", signal })
        : send(`${balance}/${verbatimPathSegment(action)}`, { method: "POST", signal });
    },
  };
}
