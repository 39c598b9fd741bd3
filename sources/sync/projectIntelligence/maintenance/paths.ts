/*
 * Builds a project's maintenance request path, encoding the project id and each further segment
 * separately before joining them.
 */
import { encodeProjectIntelligencePathSegment } from "@zanvo/zoda/server/apiPaths";

export function maintenancePath(projectId: string, ...segments: readonly string[]): string {
  const path = [projectId, "intelligence", "maintenance", ...segments].map(
    encodeProjectIntelligencePathSegment,
  );
  return `/v1/projects/${path.join("/")}`;
}
