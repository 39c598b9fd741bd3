/** Prepares, publishes and reads a project's publication manifest. */
import { requireValid, wholeNumber } from "@zanvo/zoda/lib/schemas";
import { projectIntelligencePath } from "@zanvo/zoda/server/apiPaths";
import { withJson } from "@zanvo/zoda/server/privateOperations/operation";
import { requestJson } from "@zanvo/zoda/server/requests";
import * as v from "valibot";
import { fetchProjectIntelligenceCurrentRecords } from "./currentRecords";
import { isNotFound } from "./identityRequests";
import { scopeSchema } from "./scope";
import { nullableText } from "./valueSchemas";

/**
 * Covers a manifest from preview to publication and back. Preparing returns a preview for one
 * claim, whose manifest has the type that publishing takes; publishing posts it with an
 * idempotency key; the last function reads the latest manifest from the current records. The first
 * two throw on a malformed answer, while the last returns null for it. Records and artifacts are
 * checked only as arrays, so their entries stay unknown to callers.
 */
const manifestSchema = v.object({
  manifestId: v.string(),
  revision: wholeNumber,
  predecessorRevision: v.nullable(wholeNumber),
  scope: scopeSchema,
  knowledgeRevision: wholeNumber,
  records: v.array(v.unknown()),
  artifacts: v.array(v.unknown()),
  publishedAtUtc: v.string(),
});

/**
 * Both literals must match, so a preview with `ok` false is an error here, unlike a publication
 * result.
 */
const previewSchema = v.object({
  zoda: v.literal("prepared"),
  ok: v.literal(true),
  manifest: manifestSchema,
  markdown: v.string(),
});

/**
 * `zoda` is open text so that refusals fit as well: `ok` false with "stale" and a null `eventId`
 * is a valid result.
 */
const resultSchema = v.object({
  ok: v.boolean(),
  zoda: v.string(),
  revision: wholeNumber,
  eventId: nullableText,
  replayed: v.boolean(),
});

export type PublicationManifest = v.InferOutput<typeof manifestSchema>;
export type PublicationPreview = v.InferOutput<typeof previewSchema>;
export type PublicationResult = v.InferOutput<typeof resultSchema>;

export async function prepareProjectIntelligencePublication(
  projectId: string,
  claimId: string,
  signal?: AbortSignal,
): Promise<PublicationPreview> {
  // `URLSearchParams` escapes the claim id, so "a/b" is sent as claimId=a%2Fb.
  const path = projectIntelligencePath(
    projectId,
    "publications.prepare",
    new URLSearchParams({ claimId }),
  );
  const preview = await requestJson(path, { signal });
  // The shape is tested first so that the scope can be read; a preview for another project then
  // fails with the same error.
  if (v.is(previewSchema, preview) && preview.manifest.scope.projectId === projectId)
    return preview;
  throw new Error("The project publication preview was not valid.");
}

/** A result whose `ok` is false is returned, not thrown: its `zoda` says why. */
export async function publishProjectIntelligenceManifest(
  projectId: string,
  manifest: PublicationManifest,
  idempotencyKey: string,
  signal?: AbortSignal,
): Promise<PublicationResult> {
  const result = await requestJson(
    projectIntelligencePath(projectId, "publications"),
    withJson("POST", { manifest, idempotencyKey }, signal),
  );
  return requireValid(resultSchema, result, "The project publication response was not valid.");
}

export async function fetchProjectIntelligenceLatestPublication(
  projectId: string,
  signal?: AbortSignal,
): Promise<PublicationManifest | null> {
  try {
    // Only the first record is used. An empty list leaves `latest` undefined, which fails the
    // schema check and gives null.
    const [latest] = await fetchProjectIntelligenceCurrentRecords(
      projectId,
      "publication_manifest",
      signal,
    );
    const manifest: unknown = latest?.payload;
    return v.is(manifestSchema, manifest) ? manifest : null;
  } catch (error) {
    // Not found means that there is no publication to return; other errors go on to the caller.
    if (isNotFound(error)) return null;
    throw error;
  }
}
