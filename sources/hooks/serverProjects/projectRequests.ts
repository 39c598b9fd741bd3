/** Reads, creates and deletes single projects. */
import { discardResponseBody, type RequestIdentity, zanvoZodaFetch } from "@zanvo/zoda/host/http";
import { getEmbeddedExecutionTarget } from "@zanvo/zoda/host/targetOperations";
import { asArray, asRecord, isFilledText, nullableString } from "@zanvo/zoda/lib/records";
import { httpFailureMessage } from "@zanvo/zoda/server/httpResponseError";
import { withJson } from "@zanvo/zoda/server/privateOperations/operation";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import { requestJson, requestJsonForIdentity } from "@zanvo/zoda/server/requests";
import {
  removeServerProjectFromCache,
  upsertServerProjectCache,
  watchProjectCacheOwner,
} from "./projectStores";
import { parseServerProject, type ServerProject } from "./serverProject";

export interface CreatedServerProject extends ServerProject {
  /** Null only when an embedded target made no workspace. */
  readonly initialWorkspaceId: string | null;
}

/** Null when there is no such project. Leaves the cached lists alone. */
export async function fetchServerProjectById(
  id: string,
  signal?: AbortSignal,
): Promise<ServerProject | null> {
  // An embedded target that can list projects answers instead of HTTP, and the signal has no
  // effect on that path.
  const target = getEmbeddedExecutionTarget();
  if (target?.listProjects) {
    // Ids are compared on the raw entries and only the match is parsed, so an invalid neighbour
    // cannot fail this lookup.
    const entry = asArray(await target.listProjects()).find(
      (project) => asRecord(project).id === id,
    );
    return entry === undefined ? null : parseServerProject(entry);
  }
  const response = await zanvoZodaFetch(requestPath`/v1/projects/${id}`, signal && { signal });
  if (response.ok) return parseServerProject(await response.json());
  if (response.status === 404) {
    await discardResponseBody(response);
    return null;
  }
  // A body that cannot be read must not hide the HTTP failure, so the read error is swallowed and
  // the message is still built from the status.
  const text = await response.text().catch(() => "");
  throw new Error(httpFailureMessage(response.status, response.statusText, text));
}

/**
 * The created project is returned even when the cache is left alone, so a caller gets its result
 * after an account change too.
 */
export async function createServerProject(
  title: string,
  description?: string | null,
  workspace?: unknown,
): Promise<CreatedServerProject> {
  // Must be taken before the request: it remembers the current clear count, and a clear during the
  // await then makes it return false.
  const isSameOwner = watchProjectCacheOwner();
  const project = await requestCreation(title, description, workspace);
  // If the account changed meanwhile, the lists are now another account's.
  if (isSameOwner()) upsertServerProjectCache(project);
  return project;
}

/**
 * Both paths parse the answer as a project, but they differ on the workspace: an embedded target
 * may leave it out, while the HTTP answer must name one.
 */
async function requestCreation(
  title: string,
  description: string | null | undefined,
  workspace: unknown,
): Promise<CreatedServerProject> {
  const target = getEmbeddedExecutionTarget();
  if (target?.createProject) {
    const project = parseServerProject(
      await target.createProject({ title, description, workspace }),
    );
    return { ...project, initialWorkspaceId: nullableString(project.initialWorkspaceId) };
  }
  const project = parseServerProject(
    await requestJson("/v1/projects", withJson("POST", { title, description, workspace })),
  );
  const { initialWorkspaceId } = project;
  // The parsed project carries this member unchecked, as unknown, so the test both rejects an
  // unusable id and narrows the type for the return.
  if (!isFilledText(initialWorkspaceId)) {
    throw new Error("Project creation response is missing its initial workspace id.");
  }
  return { ...project, initialWorkspaceId };
}

/**
 * The project leaves the cached lists only after the request succeeds; if that rejects, the lists
 * stay as they were.
 */
export async function deleteServerProject(id: string): Promise<void> {
  const isSameOwner = watchProjectCacheOwner();
  await requestJson(requestPath`/v1/projects/${id}`, { method: "DELETE" });
  if (isSameOwner()) removeServerProjectFromCache(id);
}

/**
 * Passes the server's answer on unparsed and changes no cached list.
 */
export async function materializeServerProject(id: string, body: unknown): Promise<unknown> {
  return requestJson(requestPath`/v1/projects/${id}/materializations`, withJson("POST", body));
}

/**
 * Sends the request for the given identity and leaves the cached lists alone, unlike
 * createServerProject.
 */
export async function ensureStudioDemoProject(
  identity: RequestIdentity,
  signal?: AbortSignal,
): Promise<ServerProject & { readonly initialWorkspaceId: string }> {
  const project = parseServerProject(
    await requestJsonForIdentity(identity, "/v1/studio/demo-project", { method: "POST", signal }),
  );
  const { origin, importSourceKey, initialWorkspaceId } = project;
  // All three must hold: an imported project with the right source key but no workspace id still
  // throws.
  if (
    origin !== "import" ||
    importSourceKey !== "system:studio-release-board" ||
    !isFilledText(initialWorkspaceId)
  ) {
    throw new Error("The server did not confirm the Studio demo project and workspace.");
  }
  return { ...project, initialWorkspaceId };
}
