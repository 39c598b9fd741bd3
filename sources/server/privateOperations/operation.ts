/** The request options that an operation hands to its transport. */
export type PrivateOperationInit = RequestInit;

/**
 * Sends the requests of a family of private operations. The transport knows the account and the
 * server, and decides whether the family gets the `Response` or its parsed JSON.
 */
export type PrivateOperationFetch<Result, Init = PrivateOperationInit> = (
  path: string,
  init?: Init,
) => Promise<Result>;

export interface ProjectWorkspaceRef {
  readonly projectId: string;
  readonly workspaceId: string;
}

export const JSON_CONTENT = { "Content-Type": "application/json" } as const;

export function withJson(
  method: "POST" | "PUT" | "PATCH",
  body: unknown,
  signal?: AbortSignal,
): PrivateOperationInit {
  return { method, body: JSON.stringify(body), signal };
}
