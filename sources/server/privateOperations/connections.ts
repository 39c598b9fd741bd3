/*
 * Builds the requests for connections, their flows, OAuth apps, MCP servers and extension
 * dependencies. Two transports are taken because one operation, `connectMcpServer`, needs its
 * result in a different form from the rest. Ids in paths go through `requestPath`, while the
 * cursor in a query is encoded where it is used.
 */
import { requestPath } from "../requestPath";
import { type PrivateOperationFetch, withGivenOptions } from "./operation";

/**
 * Most operations in this family pass a value as the body, which the transport serializes.
 * `completeConnectionFlow` and `connectMcpServer` pass a JSON string, so they need a transport that
 * sends it unchanged.
 */
export interface ConnectionRequestInit {
  readonly method?: "POST" | "PUT" | "DELETE";
  readonly body?: unknown;
  readonly signal?: AbortSignal;
}

export function createPrivateConnectionOperations<Json, Raw>(
  jsonTransport: PrivateOperationFetch<Json, ConnectionRequestInit>,
  rawTransport: PrivateOperationFetch<Raw, ConnectionRequestInit & { readonly body?: string }>,
) {
  const sendJson = withGivenOptions(jsonTransport);
  const sendRaw = withGivenOptions(rawTransport);
  return {
    getConnection: async (connectionId: string, signal?: AbortSignal) =>
      sendJson(requestPath`/v1/connections/${connectionId}`, { signal }),
    listConnectionProviders: async (signal?: AbortSignal) =>
      sendJson("/v1/connections/providers", { signal }),
    startConnection: async (request: unknown) =>
      sendJson("/v1/connections/start", { method: "POST", body: request }),
    // `kind` comes after the spread, so a `kind` among the caller's fields cannot change the type
    // of connection that is created.
    createApiKeyConnection: async (fields: object, signal?: AbortSignal) =>
      sendJson("/v1/connections", {
        method: "POST",
        body: { ...fields, kind: "apikey" },
        signal,
      }),
    // An empty list is treated like no list: `[]` sends `{}`, while `["repo"]` sends
    // `{"scopes":["repo"]}`.
    reconnectConnection: async (connectionId: string, scopes?: readonly string[] | null) =>
      sendJson(requestPath`/v1/connections/${connectionId}/reconnect`, {
        method: "POST",
        body: scopes?.length ? { scopes } : {},
      }),
    revokeConnection: async (connectionId: string) =>
      sendJson(requestPath`/v1/connections/${connectionId}/revoke`, { method: "POST" }),
    // Shares its path with `getConnection`, so the method alone makes this a deletion. Revoking is
    // a separate POST to a path below it.
    deleteConnection: async (connectionId: string, signal?: AbortSignal) =>
      sendJson(requestPath`/v1/connections/${connectionId}`, { method: "DELETE", signal }),

    getConnectionFlow: async (flowId: string, signal?: AbortSignal) =>
      sendJson(requestPath`/v1/connections/flows/${flowId}`, { signal }),
    // The body is already a string here, although it goes through `sendJson`. A transport that
    // serialized it again would deliver a quoted JSON string instead of an object with
    // `callbackUrl`.
    completeConnectionFlow: async (flowId: string, callbackUrl: string, signal?: AbortSignal) =>
      sendJson(requestPath`/v1/connections/flows/${flowId}/complete`, {
        method: "POST",
        body: JSON.stringify({ callbackUrl }),
        signal,
      }),
    cancelConnectionFlow: async (flowId: string) =>
      sendJson(requestPath`/v1/connections/flows/${flowId}`, { method: "DELETE" }),

    // A null or empty cursor leaves out the query altogether. Otherwise it is encoded, since a
    // character such as `&` or `+` would change its meaning in a query.
    listOAuthApps: async (cursor?: string | null, signal?: AbortSignal) =>
      sendJson(`/v1/connections/apps${cursor ? `?cursor=${encodeURIComponent(cursor)}` : ""}`, {
        signal,
      }),
    createOAuthApp: async (app: unknown) =>
      sendJson("/v1/connections/apps", { method: "POST", body: app }),
    updateOAuthApp: async (appId: string, app: unknown) =>
      sendJson(requestPath`/v1/connections/apps/${appId}`, { method: "PUT", body: app }),
    testOAuthApp: async (appId: string) =>
      sendJson(requestPath`/v1/connections/apps/${appId}/test`, { method: "POST" }),

    // The one operation on the raw transport, so its caller receives that transport's result.
    // Without an app id the body is `{}`, not an absent body.
    connectMcpServer: async (serverId: string, appId?: string | null) =>
      sendRaw(requestPath`/v1/mcp/servers/${serverId}/connect`, {
        method: "POST",
        body: JSON.stringify(appId ? { appId } : {}),
      }),
    probeMcpServerAuth: async (serverId: string, signal?: AbortSignal) =>
      sendJson(requestPath`/v1/mcp/servers/${serverId}/auth`, { signal }),
    bindMcpConnection: async (serverId: string, connectionId: string, extra?: object) =>
      sendJson(requestPath`/v1/mcp/servers/${serverId}/connection`, {
        method: "PUT",
        body: { connectionId, ...extra },
      }),
    // Undoes `bindMcpConnection` by deleting the same resource that it puts. No connection id is
    // needed, as the path names just the server.
    unbindMcpConnection: async (serverId: string) =>
      sendJson(requestPath`/v1/mcp/servers/${serverId}/connection`, { method: "DELETE" }),

    previewNativeDependencies: async (extensionId: string) =>
      sendJson(requestPath`/v1/extensions/${extensionId}/native-dependencies/preview`),
    // Unlike the preview, which is sent without a method or body, this posts the caller's request
    // unchanged.
    activateNativeDependencies: async (extensionId: string, request: unknown) =>
      sendJson(requestPath`/v1/extensions/${extensionId}/native-dependencies/activate`, {
        method: "POST",
        body: request,
      }),
    // Nothing here checks which account is active. A caller that captured an identity earlier has
    // to compare it before calling, as a grant would otherwise go to whichever account the
    // transport uses.
    grantCapability: async (grant: unknown) =>
      sendJson("/v1/extensions/capability-grants", { method: "PUT", body: grant }),
  };
}
