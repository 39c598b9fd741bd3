/** The server's extension runtime: UI frames, data sources, actions, connections and accounts. */
import { asArray, asRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { requireValid } from "@zanvo/zoda/lib/schemas";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { requestJsonForIdentity } from "@zanvo/zoda/server/requests";
import * as v from "valibot";
import { extensionApiJson, sendJson, withQuery } from "./extensionRequest";

const CONNECTIONS = "/api/extensions/connections";
const RECORD_SWITCH = "/api/extensions/records/switch";
const ACCOUNTS = "/api/extensions/accounts";

/** The URL is loaded into a frame, so only the loopback frame endpoint is accepted. */
const stagedFrame = v.looseObject({
  url: v.pipe(
    v.string(),
    v.regex(/^http:\/\/127\.0\.0\.1:\d+\/api\/extensions\/ui\/frame\/[0-9a-f]{64}$/),
  ),
});

export type StagedFrame = v.InferOutput<typeof stagedFrame>;

/**
 * `signal` travels with the request fields for the caller's convenience. Functions taking this
 * type must split it off, because it belongs in the fetch options and not in the JSON body.
 */
type AbortableRequest = UnknownRecord & { readonly signal?: AbortSignal };

export type DataSourceQuery = AbortableRequest & {
  readonly providesId: string;
  /** Binds the request to this account and server. */
  readonly requestIdentity?: RequestIdentity;
};

export function materializePlatformExtensionUi({
  signal,
  ...request
}: AbortableRequest): Promise<unknown> {
  return sendJson("POST", "/api/extensions/ui/materialize", request, signal);
}

/**
 * The reply is checked before it is returned, so a frame whose URL uses `https`, `localhost` or a
 * shorter token rejects here and never reaches the caller.
 */
export async function stagePlatformExtensionUiFrame({
  signal,
  ...request
}: AbortableRequest): Promise<StagedFrame> {
  const frame = await sendJson("POST", "/api/extensions/ui/frame", request, signal);
  return requireValid(stagedFrame, frame, "ui_frame_url_invalid");
}

export async function queryPlatformExtensionDataSource({
  signal,
  requestIdentity,
  ...query
}: DataSourceQuery): Promise<unknown> {
  // `providesId` fills the path and also stays in the body, since it is still part of `query`.
  const path = requestPath`/api/extensions/sources/${query.providesId}/query`;
  // Without an identity the query takes the shared route through `extensionApiJson`. With one it
  // goes through `requestJsonForIdentity` instead, so the error handling of `extensionApiJson`
  // does not apply. The identity itself is left out of the body in both cases.
  if (!requestIdentity) return sendJson("POST", path, query, signal);
  const init = { method: "POST", body: JSON.stringify(query), signal };
  return requestJsonForIdentity(requestIdentity, path, init);
}

/** Unguarded: screens go through `invokeInstalledSurfaceAction`. */
export async function invokePlatformExtensionUiAction({
  actionId,
  ...request
}: UnknownRecord & { readonly actionId: string }): Promise<unknown> {
  // `actionId` goes only into the path; the remaining fields form the body.
  return sendJson("POST", requestPath`/api/extensions/actions/${actionId}/invoke`, request);
}

export async function fetchPlatformExtensionConnections(
  packageId: string,
  providesId: string,
): Promise<readonly unknown[]> {
  const body = await extensionApiJson(withQuery(CONNECTIONS, { packageId, providesId }));
  // The entries stay `unknown`: nothing here checks their fields, so callers must do so before
  // using them.
  return asArray(asRecord(body).connections);
}

export function putPlatformExtensionConnection(connection: object): Promise<unknown> {
  return sendJson("PUT", CONNECTIONS, connection);
}

export async function deletePlatformExtensionConnection(
  packageId: string,
  providesId: string,
  name: string,
): Promise<void> {
  // All three values are always sent, even when empty, so the server sees an empty `name` rather
  // than a DELETE for the whole entry.
  await sendJson("DELETE", withQuery(CONNECTIONS, { packageId, providesId, name }));
}

/**
 * Reads from the same path that `switchPlatformExtensionRecords` writes to: the package is in the
 * query here and in the body there.
 */
export function fetchPlatformExtensionRecords(packageId: string): Promise<unknown> {
  return extensionApiJson(withQuery(RECORD_SWITCH, { packageId }));
}

export function switchPlatformExtensionRecords(body: object): Promise<unknown> {
  return sendJson("PUT", RECORD_SWITCH, body);
}

export function fetchPlatformExtensionAccounts(packageId: string): Promise<unknown> {
  return extensionApiJson(withQuery(ACCOUNTS, { packageId }));
}

export function choosePlatformExtensionAccount(body: object): Promise<unknown> {
  return sendJson("PUT", ACCOUNTS, body);
}

/**
 * Uses a path below the accounts one, so it does not replace the choice sent by
 * `choosePlatformExtensionAccount`.
 */
export function allowPlatformExtensionAccountAddress(body: object): Promise<unknown> {
  return sendJson("PUT", `${ACCOUNTS}/address`, body);
}
