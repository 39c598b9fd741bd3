/** Where in a project a record applies. */
import { asRecord } from "@zanvo/zoda/lib/records";
import { filledText, filledTextUpTo, isDistinct, listUpTo } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import { identifier, nullishText } from "./valueSchemas";

/**
 * At most 50 ids, none of them repeated: ["a", "b"] passes and ["a", "a"] does not. The order is
 * free.
 */
export const productIdsSchema = v.pipe(
  listUpTo(filledTextUpTo(100), 50),
  v.check((ids) => isDistinct(ids)),
);

/**
 * Only the account and the project are required; the other members may be absent or null.
 * `v.object` tolerates members it does not know, so their presence does not make a scope invalid.
 */
export const scopeSchema = v.object({
  accountId: filledText,
  projectId: filledText,
  repositoryId: nullishText,
  subprojectId: nullishText,
  branch: nullishText,
  commitRange: v.nullish(v.object({ fromCommit: v.string(), throughCommit: v.string() })),
  environment: nullishText,
  platform: nullishText,
  productIds: v.nullish(productIdsSchema),
  areaId: v.nullish(identifier),
  workspaceId: v.nullish(identifier),
});

export type ProjectIntelligenceScope = v.InferOutput<typeof scopeSchema>;

/** The account and project that something belongs to. */
export type ProjectOwner = Pick<ProjectIntelligenceScope, "accountId" | "projectId">;

/**
 * Without `projectId` a well-formed scope of any project passes.
 */
export function isProjectIntelligenceScope(
  value: unknown,
  projectId?: string,
): value is ProjectIntelligenceScope {
  return v.is(scopeSchema, value) && (projectId === undefined || value.projectId === projectId);
}

export function isProjectIntelligenceProductIds(value: unknown): value is string[] {
  return v.is(productIdsSchema, value);
}

/**
 * Compares the owner only, so two scopes on different branches of one project match. Use
 * `isSameScope` where the other members matter.
 */
export function hasOwner(value: ProjectOwner, owner: ProjectOwner): boolean {
  return value.accountId === owner.accountId && value.projectId === owner.projectId;
}

/** Absent and null members are alike, and the order of product ids does not matter. */
export function isSameScope(left: object, right: object): boolean {
  return scopeKey(left) === scopeKey(right);
}

/**
 * Lists the members in a fixed order, so the order in which an object defines them has no effect.
 * Product ids are sorted in a copy, which leaves the caller's list as it was.
 */
function scopeKey(value: object): string {
  const scope = asRecord(value);
  const commitRange = asRecord(scope.commitRange);
  // Makes absent, null and empty lists of product ids equal.
  const productIds = scope.productIds ?? [];
  // JSON writes an undefined array item as null.
  return JSON.stringify([
    scope.accountId,
    scope.projectId,
    scope.repositoryId,
    scope.subprojectId,
    scope.branch,
    scope.environment,
    scope.platform,
    scope.workspaceId,
    scope.areaId,
    Array.isArray(productIds) ? [...productIds].sort() : productIds,
    commitRange.fromCommit,
    commitRange.throughCommit,
  ]);
}
