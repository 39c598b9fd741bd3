/** Paths of workspaces and sessions. */

import { isFilledText } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { encodeRoutePathValue, optionalSegment, trimmedSegment } from "../routeSegments";
import {
  type NotificationFocus,
  SESSIONS_PREFIX,
  WORKSPACES_PREFIX,
  type WorkspaceIntent,
  type WorkspaceResource,
  type WorkspaceSection,
} from "../routeVocabulary";

function workspaceRoot(workspaceId: string): string {
  return `${WORKSPACES_PREFIX}/${trimmedSegment(workspaceId, "workspaceId")}`;
}

export function workspaceRoutePath(
  workspaceId: string,
  section: WorkspaceSection = "overview",
): string {
  return `${workspaceRoot(workspaceId)}/${section}`;
}

export function workspaceResourceRoutePath(
  workspaceId: string,
  resource: WorkspaceResource,
  slug: string,
  intent: WorkspaceIntent = "view",
): string {
  const path = `${workspaceRoot(workspaceId)}/${resource}/${trimmedSegment(slug, "slug")}`;
  // "view" is implied by the shorter path, and other intents get a segment of their own.
  return intent === "view" ? path : `${path}/${intent}`;
}

export function newWorkspaceSessionRoutePath(
  workspaceId: string,
  workItemId?: string | null,
): string {
  // The second argument is a path part that is written only together with the id, giving
  // `/new-session/work-items/i1`. Without a work item the path ends at `/new-session`.
  return `${workspaceRoot(workspaceId)}/new-session${optionalSegment(workItemId, "/work-items")}`;
}

export function sessionRoutePath(sessionId: string, section?: string | null): string {
  const path = `${SESSIONS_PREFIX}/${trimmedSegment(sessionId, "sessionId")}`;
  if (!section) return path;
  // Slashes around the section are dropped, so "/plan/" becomes "plan". A section made only of
  // slashes, such as "//", ends up blank and throws, while null or "" has already returned the
  // session's own path.
  return `${path}/${trimmedSegment(withoutTrailingSlashes(section).replace(/^\/+/, ""), "route section")}`;
}

/**
 * The second argument is ignored. It holds its position so that callers can pass the section as
 * the third.
 */
export function conversationRoutePath(
  sessionId: string,
  _unused?: unknown,
  section?: string | null,
): string {
  return sessionRoutePath(sessionId, section);
}

/**
 * The whole file path becomes a single segment: "src/a b~1.txt" is written as
 * "src~2Fa~20b~7E1.txt". The slashes inside it therefore cannot be taken for route segments.
 */
export function sessionFileRoutePath(sessionId: string, filePath: string): string {
  return `${sessionRoutePath(sessionId, "files")}/${pathValueSegment(filePath, "file path")}`;
}

export function sessionBrowseRoutePath(sessionId: string, directoryPath: string): string {
  return `${sessionRoutePath(sessionId, "browse")}/${pathValueSegment(directoryPath, "directory path")}`;
}

/**
 * The blank check does not trim the value, because spaces at the start or end can belong to a file
 * name. Even ".." is accepted, and its encoding survives a browser that resolves dot segments.
 */
function pathValueSegment(path: string, field: string): string {
  if (!isFilledText(path)) throw new Error(`${field} is required`);
  return encodeRoutePathValue(path);
}

export function sessionMessageRoutePath(
  sessionId: string,
  messageId: string,
  toolCallId?: string | null,
): string {
  return `${sessionRoutePath(sessionId)}/messages/${trimmedSegment(messageId, "messageId")}${optionalSegment(toolCallId, "/tool-calls")}`;
}

export interface SessionNotificationTarget {
  readonly sessionId: string;
  readonly focus?: NotificationFocus | null;
  readonly requestId?: string | null;
  readonly workflowRunId?: string | null;
}

/**
 * A missing focus means "latest". The request comes before the workflow run in the path, and
 * either is left out together with its prefix when it is null or blank.
 */
export function sessionNotificationRoutePath({
  sessionId,
  focus,
  requestId,
  workflowRunId,
}: SessionNotificationTarget): string {
  const path = `${sessionRoutePath(sessionId)}/notifications/${focus ?? "latest"}`;
  return `${path}${optionalSegment(requestId, "/requests")}${optionalSegment(workflowRunId, "/workflow-runs")}`;
}

/**
 * A missing session, a missing id and a null id all give null. An empty string is returned
 * unchanged.
 */
export function resolveSessionWorkspaceId(
  session?: { readonly workspaceId?: string | null } | null,
): string | null {
  return session?.workspaceId ?? null;
}
