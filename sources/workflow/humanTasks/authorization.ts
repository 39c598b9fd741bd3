/** Who may answer a human task. */
import {
  asArray,
  asRecord,
  isFilledText,
  recordOrNull,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { isStableIdentifier } from "./constants";
import { HumanTaskError } from "./diagnostics";
import type { HumanTaskAssignee, HumanTaskAuthorization, HumanTaskParties } from "./humanTask";

export interface HumanTaskPrincipal {
  readonly accountId: string;
  readonly userId?: string | null;
  readonly roleIds?: readonly string[];
  readonly appId?: string | null;
}

/**
 * There is no separate refusal for roles: an unmet role requirement is reported as "wrong-user".
 */
export type AuthorizationRefusal = "wrong-account" | "wrong-user" | "wrong-app";

export const NOBODY_AUTHORIZED = "Human tasks require authorized users, roles, or apps.";

/** A node names who may answer either itself or inside its assignment. */
export function findAuthorized(holder: UnknownRecord): UnknownRecord | null {
  // The holder's own record wins outright; the two are not merged, so an incomplete one hides the
  // assignment's.
  return recordOrNull(holder.authorized) ?? recordOrNull(asRecord(holder.assignment).authorized);
}

/**
 * Unusable entries are dropped without an error. A list made up only of such entries therefore
 * counts as empty and can lead to the `namesNobody` refusal.
 */
export function readParties(source: UnknownRecord): HumanTaskParties {
  return {
    userIds: asArray(source.userIds).filter(isFilledText),
    roleIds: asArray(source.roleIds).filter(isFilledText),
    appIds: asArray(source.appIds).filter(isFilledText),
  };
}

export function namesNobody({ userIds, roleIds, appIds }: HumanTaskParties): boolean {
  return userIds.length + roleIds.length + appIds.length === 0;
}

export function requireAuthorization(source: unknown): HumanTaskAuthorization {
  // Without a nested record the source itself is read as the authorization, so both a whole node
  // and a bare authorization are accepted.
  const authorized = findAuthorized(asRecord(source)) ?? asRecord(source);
  const { accountId } = authorized;
  if (!isStableIdentifier(accountId)) {
    throw new HumanTaskError("missing_authorization", "Human tasks require authorized.accountId.");
  }
  const parties = readParties(authorized);
  if (namesNobody(parties)) throw new HumanTaskError("missing_authorization", NOBODY_AUTHORIZED);
  return { accountId, ...parties };
}

/** Null if the principal may answer. An assignee must also be named by the authorization. */
export function authorize(
  authorization: HumanTaskAuthorization,
  assignee: HumanTaskAssignee | null,
  principal: HumanTaskPrincipal,
): AuthorizationRefusal | null {
  const { accountId, userId, roleIds = [], appId } = principal;
  // The account is compared first, so no listing of users, roles or apps can admit somebody from
  // another account.
  if (accountId !== authorization.accountId) return "wrong-account";
  if (assignee?.userId && assignee.userId !== userId) return "wrong-user";
  if (assignee?.roleId && !roleIds.includes(assignee.roleId)) return "wrong-user";
  if (assignee?.appId && assignee.appId !== appId) return "wrong-app";

  // One match among user, roles and apps is enough here, whereas every field set on the assignee
  // had to match above.
  const isListed =
    (userId && authorization.userIds.includes(userId)) ||
    roleIds.some((roleId) => authorization.roleIds.includes(roleId)) ||
    (appId && authorization.appIds.includes(appId));
  if (isListed) return null;
  // The presence of an app id decides the reason, so an unlisted principal with both a user and an
  // app gets "wrong-app".
  return appId ? "wrong-app" : "wrong-user";
}
