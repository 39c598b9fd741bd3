/** The MCP registry and the account's own MCP servers. */
import { requestPath, requestQuery } from "@zanvo/zoda/server/requestPath";
import { extensionApiJson, sendJson } from "./extensionRequest";

const SERVERS = "/v1/mcp/servers";

export interface McpRegistrySearch {
  readonly search?: string;
  readonly limit?: number;
  readonly cursor?: string | null;
}

export function searchMcpRegistry({
  search,
  limit,
  cursor,
}: McpRegistrySearch = {}): Promise<unknown> {
  // `search` is trimmed but may be undefined, as may the other two; `requestQuery` receives them
  // as they are.
  const query = requestQuery({ search: search?.trim(), limit, cursor });
  return extensionApiJson(`/v1/extensions/mcp-registry/servers${query}`);
}

export function proposeUserMcpServer(body: object): Promise<unknown> {
  return sendJson("POST", `${SERVERS}/propose`, body);
}

export function adoptUserMcpServer(body: object): Promise<unknown> {
  return sendJson("POST", SERVERS, body);
}

export function fetchUserMcpServers(): Promise<unknown> {
  return extensionApiJson(SERVERS);
}

/**
 * Being `async`, it turns an error thrown while the path is built into a rejected promise, so
 * callers have one way to handle failures.
 */
export async function updateUserMcpServer(serverId: string, patch: object): Promise<unknown> {
  return sendJson("PATCH", serverPath(serverId), patch);
}

export async function deleteUserMcpServer(serverId: string): Promise<unknown> {
  return sendJson("DELETE", serverPath(serverId));
}

/**
 * The prefix is spelled out instead of using `SERVERS`, because a template tag receives each
 * interpolation as a value and could not tell the constant from an id.
 */
function serverPath(serverId: string): string {
  return requestPath`/v1/mcp/servers/${serverId}`;
}
