/** Lists, gives and revokes the capability grants of an extension. */
import { finiteNumber, requireValid } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import { extensionApiJson, sendJson, withQuery } from "./extensionRequest";

const GRANTS = "/v1/extensions/capability-grants";

/**
 * `callerInvocation` may be null but must be present. One entry that does not fit makes the whole
 * list invalid, so a caller never gets a partial list of grants.
 */
const capabilityGrant = v.object({
  id: v.string(),
  packageId: v.string(),
  packageDigest: v.string(),
  providesId: v.string(),
  capability: v.string(),
  enabled: v.boolean(),
  temporary: v.boolean(),
  callerInvocation: v.nullable(
    v.object({
      state: v.picklist(["effective", "expired", "missing", "denied"]),
      expiresAt: v.nullable(finiteNumber),
      reason: v.nullable(v.string()),
    }),
  ),
});

const channelPlacement = v.object({
  providesId: v.string(),
  machineId: v.string(),
  machineLabel: v.string(),
  activationId: v.string(),
  capability: v.picklist(["channel.open", "process.run"]),
});

export type CapabilityGrant = v.InferOutput<typeof capabilityGrant>;
export type ExtensionChannelPlacement = v.InferOutput<typeof channelPlacement>;

/**
 * The four fields that name a grant in consent and revocation requests. The digest is among them,
 * so a key refers to one exact package build.
 */
export type GrantKey = Pick<
  CapabilityGrant,
  "packageId" | "packageDigest" | "providesId" | "capability"
>;

export interface GrantRevocation extends GrantKey {
  readonly scope?: { readonly machineId?: string; readonly activationId?: string };
}

export async function fetchPlatformExtensionCapabilityGrants(
  packageId: string,
): Promise<CapabilityGrant[]> {
  // `withQuery` keeps an empty `packageId` in the query instead of turning the request into one
  // without a package filter.
  return requireValid(
    v.array(capabilityGrant),
    await extensionApiJson(withQuery(GRANTS, { packageId })),
    "The host returned an invalid capability grant list. Refresh before changing access.",
  );
}

export async function fetchPlatformExtensionChannelPlacements(
  packageId: string,
  packageDigest: string,
): Promise<ExtensionChannelPlacement[]> {
  return requireValid(
    v.array(channelPlacement),
    await extensionApiJson(withQuery(`${GRANTS}/channel-placements`, { packageId, packageDigest })),
    "The host returned an invalid machine placement list.",
  );
}

/**
 * Sends the object as given, unlike the consent and revoke calls, which reduce theirs to the key
 * fields.
 */
export async function grantPlatformExtensionCapability(grant: object): Promise<void> {
  await sendJson("PUT", GRANTS, grant);
}

export async function grantPlatformExtensionCallerConsent(grant: GrantKey): Promise<void> {
  await sendJson("POST", `${GRANTS}/caller-consent`, grantKey(grant));
}

/**
 * The parameters are built before anything is sent, so an incomplete machine scope rejects the
 * promise without a DELETE reaching the server.
 */
export async function revokePlatformExtensionCapability(grant: GrantRevocation): Promise<void> {
  const parameters = { ...grantKey(grant), reason: "revoked_by_account", ...machineScope(grant) };
  await sendJson("DELETE", withQuery(GRANTS, parameters));
}

/**
 * A whole `CapabilityGrant` also fits the `GrantKey` type, so the fields are copied by name to
 * keep extras such as `enabled` out of the request.
 */
function grantKey({ packageId, packageDigest, providesId, capability }: GrantKey): GrantKey {
  return { packageId, packageDigest, providesId, capability };
}

function machineScope({ capability, scope }: GrantRevocation): Record<string, string> {
  const { machineId, activationId } = scope ?? {};
  // "channel.open" always needs a machine scope; "process.run" needs one only when an activation
  // is given. For example, "process.run" without a scope adds no parameters, while "channel.open"
  // without one throws.
  const isMachineScoped =
    capability === "channel.open" || (capability === "process.run" && activationId !== undefined);
  if (!isMachineScoped) return {};
  // Tests for falsy values, so an empty id is turned down like a missing one and never reaches the
  // query.
  if (!machineId || !activationId) {
    throw new Error("Choose the machine deployment whose access you want to revoke.");
  }
  return { machineId, activationId };
}
