import { definedFields } from "@zanvo/zoda/lib/records";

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

/** Leaves out the options that an operation's caller did not give. */
export function withGivenOptions<Result, Init extends object = PrivateOperationInit>(
  transport: PrivateOperationFetch<Result, Init>,
): PrivateOperationFetch<Result, Init> {
  return (path, init) => (init ? transport(path, definedFields(init)) : transport(path));
}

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
