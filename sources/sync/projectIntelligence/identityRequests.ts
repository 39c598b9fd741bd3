/** Requests that must not outlive the account and server they were made for. */
import { assertRequestIdentity, type RequestIdentity } from "@zanvo/zoda/host/http";
import { HttpResponseError, requestJsonForIdentity } from "@zanvo/zoda/server/requests";

/** Throws instead of returning the response when the account or server changed meanwhile. */
export async function requestAs(
  identity: RequestIdentity,
  path: string,
  init?: RequestInit,
): Promise<unknown> {
  const response = await requestJsonForIdentity(identity, path, init);
  await assertRequestIdentity(identity);
  return response;
}

/** With `zoda`, only a 404 that carries that code counts. */
export function isNotFound(error: unknown, zoda?: string): boolean {
  return (
    error instanceof HttpResponseError &&
    error.status === 404 &&
    (zoda === undefined || error.zoda === zoda)
  );
}
