/** The account's connected provider accounts. Responses typed `unknown` are the server's, unchanged. */
import { integrationsPath } from "@zanvo/zoda/server/apiPaths";
import { withJson } from "@zanvo/zoda/server/privateOperations/operation";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { requestJson } from "@zanvo/zoda/server/requests";
import { type ProviderAccountStatus, parseProviderAccountStatus } from "./accountStatus";
import { type ProviderAccountUsageMonth, parseProviderAccountUsageMonth } from "./usageMonth";

/**
 * The list comes back undecoded, so a caller must check its shape before reading members.
 */
export async function listIntegrationAccounts(): Promise<unknown> {
  return requestJson(integrationsPath());
}

export async function createIntegrationAccount(body: unknown): Promise<unknown> {
  return requestJson(integrationsPath(), withJson("POST", body));
}

export async function updateIntegrationAccount(id: string, body: unknown): Promise<unknown> {
  // The id is encoded into a single path segment: "a/b" gives /v1/integrations/a%2Fb. Joined as
  // plain text, its slash would lead to a different route.
  return requestJson(requestPath`/v1/integrations/${id}`, withJson("PATCH", body));
}

export async function replaceIntegrationCredential(id: string, body: unknown): Promise<unknown> {
  return requestJson(requestPath`/v1/integrations/${id}/credential`, withJson("PUT", body));
}

export async function deleteIntegrationAccount(id: string): Promise<void> {
  // The response is awaited but dropped: a failed request still rejects, while a body such as {}
  // resolves to undefined.
  await requestJson(requestPath`/v1/integrations/${id}`, { method: "DELETE" });
}

export async function getManagedCliProxyRuntimeStatus(id: string): Promise<unknown> {
  return requestJson(requestPath`/v1/integrations/${id}/managed-runtime`);
}

export async function restartManagedCliProxyRuntime(id: string): Promise<unknown> {
  // There is no body to send, so the options are given directly instead of through withJson.
  return requestJson(requestPath`/v1/integrations/${id}/managed-runtime/restart`, {
    method: "POST",
  });
}

export async function updateManagedCliProxyRuntime(id: string): Promise<unknown> {
  return requestJson(requestPath`/v1/integrations/${id}/managed-runtime/update`, {
    method: "POST",
  });
}

export async function getCliProxyAvailability(): Promise<unknown> {
  return requestJson("/v1/llm/cliproxy/discovery");
}

/** Null when the server has no status for the account yet. */
export async function getLlmAccountStatus(id: string): Promise<ProviderAccountStatus | null> {
  const response = await requestJson(requestPath`/v1/llm/accounts/${id}/status`);
  // Only undefined counts as "no status". Any other response, a JSON null included, goes to the
  // parser together with the id that was asked for.
  return response === undefined ? null : parseProviderAccountStatus(response, id);
}

/**
 * An empty response is an error here, unlike in getLlmAccountStatus: a 204 reaches the parser as
 * it is and rejects with "Provider account status response was invalid."
 */
export async function refreshLlmAccountStatus(id: string): Promise<ProviderAccountStatus> {
  return parseProviderAccountStatus(
    await requestJson(requestPath`/v1/llm/accounts/${id}/status/refresh`, { method: "POST" }),
    id,
  );
}

/**
 * The parser gets the id so that it can refuse figures for another account. It also takes the
 * current time by default, read once the response has arrived, and accepts only the UTC month of
 * that moment.
 */
export async function getProviderAccountUsageMonth(id: string): Promise<ProviderAccountUsageMonth> {
  return parseProviderAccountUsageMonth(
    await requestJson(requestPath`/v1/analytics/integrations/${id}/month`),
    id,
  );
}
