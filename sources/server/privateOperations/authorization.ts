/*
 * Builds the requests for listing and revoking grants, listing and deciding requests, and reading
 * the audit. The supplied transport sends them and determines the result type.
 */
import { requestPath } from "../requestPath";
import { JSON_CONTENT, type PrivateOperationFetch, withGivenOptions, withJson } from "./operation";

export function createPrivateAuthorizationOperations<Result>(
  transport: PrivateOperationFetch<Result>,
) {
  const send = withGivenOptions(transport);
  return {
    listAuthorizationGrants: async (signal?: AbortSignal) => send("/v1/authz/grants", { signal }),
    // An empty reason is treated like a missing one: the body is then `{}`, without a `reason`
    // field.
    revokeAuthorizationGrant: async (grantId: string, reason?: string | null) =>
      send(requestPath`/v1/authz/grants/${grantId}/revoke`, {
        ...withJson("POST", reason ? { reason } : {}),
        headers: JSON_CONTENT,
      }),
    listAuthorizationRequests: async (signal?: AbortSignal) =>
      send("/v1/authz/requests", { signal }),
    decideAuthorizationRequest: async (requestId: string, choiceId: string) =>
      send(requestPath`/v1/authz/requests/${requestId}/decide`, {
        ...withJson("POST", { choiceId }),
        headers: JSON_CONTENT,
      }),
    // The query is left out for any falsy `before`, which includes 0 and the empty string.
    listAuthorizationAudit: async (before?: string | number | null, signal?: AbortSignal) =>
      send(`/v1/authz/audit${before ? `?before=${encodeURIComponent(before)}` : ""}`, { signal }),
  };
}
