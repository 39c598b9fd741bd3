/** The catalog, its sources, and the lifecycle and deployment of an extension. */
import { actionPath } from "@zanvo/zoda/lib/urlPath";
import {
  extensionCatalogPath,
  extensionPath,
  installedExtensionsPath,
} from "@zanvo/zoda/server/apiPaths";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { extensionApiJson, sendJson } from "./extensionRequest";

const SOURCES = "/v1/extensions/sources";

/**
 * The answer is typed `unknown` because nothing here checks its shape; a caller has to do that
 * before using it.
 */
export function fetchPlatformExtensionCatalog(): Promise<unknown> {
  return extensionApiJson(extensionCatalogPath());
}

export function fetchPlatformInstalledExtensions(): Promise<unknown> {
  return extensionApiJson(installedExtensionsPath());
}

export function fetchPlatformExtensionSources(): Promise<unknown> {
  return extensionApiJson(SOURCES);
}

export function refreshPlatformExtensionSources(): Promise<unknown> {
  return sendJson("POST", `${SOURCES}/refresh`);
}

export function postPlatformExtensionSource(source: object): Promise<unknown> {
  return sendJson("POST", SOURCES, source);
}

/**
 * Being `async` matters here: `sourcePath` throws on an id such as `.`, and this turns the throw
 * into a rejected promise, so that callers handle it like a failed request.
 */
export async function putPlatformExtensionSource(
  sourceId: string,
  source: object,
): Promise<unknown> {
  return sendJson("PUT", sourcePath(sourceId), source);
}

export async function deletePlatformExtensionSource(sourceId: string): Promise<unknown> {
  return sendJson("DELETE", sourcePath(sourceId));
}

/**
 * The other functions that post an action go through here. The id is encoded as one path segment,
 * so `a b` becomes `a%20b`, whereas `action` may hold slashes, as in `deployment/targets`. An
 * action that climbs, like `../../kv`, or that carries a query rejects the promise before a
 * request is sent.
 */
export async function postPlatformExtensionAction(
  extensionId: string,
  action: string,
  body?: object,
): Promise<unknown> {
  return sendJson("POST", `${extensionPath(extensionId)}/${actionPath(action)}`, body);
}

export function previewPlatformExtensionInstall(extensionId: string): Promise<unknown> {
  return postPlatformExtensionAction(extensionId, "preview-install");
}

export function previewPlatformExtensionUpdate(extensionId: string): Promise<unknown> {
  return postPlatformExtensionAction(extensionId, "preview-update");
}

export function updatePlatformExtension(
  extensionId: string,
  capabilityGrants?: readonly unknown[],
): Promise<unknown> {
  // Without grants there is no body at all. An empty list is truthy and is therefore sent as `{
  // capabilityGrants: [] }`, so the server can tell the two apart.
  return postPlatformExtensionAction(
    extensionId,
    "update",
    capabilityGrants && { capabilityGrants },
  );
}

export function acceptPlatformExtensionPolicy(
  extensionId: string,
  capabilityGrants: readonly unknown[],
): Promise<unknown> {
  return postPlatformExtensionAction(extensionId, "accept-policy", { capabilityGrants });
}

export function recoverPlatformExtensionPendingOperation(extensionId: string): Promise<unknown> {
  return postPlatformExtensionAction(extensionId, "recover-pending-operation");
}

/**
 * Logs that are not JSON come back as plain text, so the result may be a string.
 */
export async function getPlatformExtensionLogs(extensionId: string): Promise<unknown> {
  return extensionApiJson(`${extensionPath(extensionId)}/logs`);
}

export function postPlatformExtensionDeploymentTarget(
  extensionId: string,
  body: object,
): Promise<unknown> {
  return postPlatformExtensionAction(extensionId, "deployment/targets", body);
}

export function postPlatformExtensionDeploymentTargetOperation(
  extensionId: string,
  body: object,
): Promise<unknown> {
  return postPlatformExtensionAction(extensionId, "deployment/targets/operation", body);
}

export function previewApmPackage(apmPackage: unknown): Promise<unknown> {
  return sendJson("POST", "/v1/extensions/apm/preview", { package: apmPackage });
}

export function installApmPackage(body: object): Promise<unknown> {
  return sendJson("POST", "/v1/extensions/apm/install", body);
}

/**
 * The tag encodes the id, so `a/b` gives `/v1/extensions/sources/a%2Fb` and cannot add a segment.
 */
function sourcePath(sourceId: string): string {
  return requestPath`/v1/extensions/sources/${sourceId}`;
}
