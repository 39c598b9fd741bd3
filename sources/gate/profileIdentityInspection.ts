/** Finds the stored profiles that no longer fit their server. It only reports; nothing is removed. */
import { withTimeLimit } from "@zanvo/zoda/lib/abort";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { normalizeProfileServerUrl, type RoutedProfile } from "./initialProfileRoute";

export const PROFILE_PRUNE_DISCOVER_TIMEOUT_MS = 2500;

export interface ProfileIdentityInspection<Profile extends RoutedProfile> {
  readonly profiles: readonly Profile[];
  readonly incompatibleProfileIds: readonly string[];
}

export interface ProfileInspectionOptions {
  /** Profiles of other servers are incompatible, and this server has to be reachable. */
  readonly expectedServerUrl?: string;
  readonly discoverTimeoutMs?: number;
}

export async function inspectProfilesForRotatedServerIdentity<Profile extends RoutedProfile>(
  profiles: readonly Profile[],
  discover: (serverUrl: string) => Promise<{ readonly serverIdentity: string }>,
  options: ProfileInspectionOptions = {},
): Promise<ProfileIdentityInspection<Profile>> {
  // With nothing stored no request is made, so an unreachable server cannot make this reject.
  if (profiles.length === 0) return { profiles, incompatibleProfileIds: [] };
  const { expectedServerUrl, discoverTimeoutMs = PROFILE_PRUNE_DISCOVER_TIMEOUT_MS } = options;
  const expected = expectedServerUrl ? normalizeProfileServerUrl(expectedServerUrl) : null;
  // Keyed by normalized URL. Failures are kept as null too, so three profiles at one silent server
  // cost one wait of 2500 ms by default, not three.
  const identities = new Map<string, string | null>();

  /** Null when the server could not be asked. */
  async function discoverIdentity(serverUrl: string): Promise<string | null> {
    const timedOut = (): Error => new Error(`Timed out discovering ${serverUrl}`);
    try {
      return (await withTimeLimit(discover(serverUrl), discoverTimeoutMs, timedOut)).serverIdentity;
    } catch (error) {
      // Both sides are normalized. Only a failure of the expected server rejects the whole
      // inspection; when none was given, `expected` is null and no discovery failure does.
      if (serverUrl !== expected) return null;
      const reason = messageOf(error ?? "") || "unreachable";
      throw new Error(
        `Cannot reach the local cell at ${serverUrl} (${reason}). Start the Zanvo stack and try again.`,
      );
    }
  }

  async function isCompatible(profile: Profile): Promise<boolean> {
    if (!URL.canParse(profile.serverUrl.trim())) return false;
    const serverUrl = normalizeProfileServerUrl(profile.serverUrl);
    // Runs before any request, so with an expected server no other one is contacted.
    if (expected !== null && serverUrl !== expected) return false;
    // Tests with `has`, because a stored null is an answer as well.
    if (!identities.has(serverUrl)) identities.set(serverUrl, await discoverIdentity(serverUrl));
    const identity = identities.get(serverUrl);
    // An unknown identity counts as compatible, so an outage does not mark profiles as rotated.
    return identity === null || identity === profile.serverIdentity;
  }

  const incompatibleProfileIds: string[] = [];
  // One at a time, so the identity found for one profile is in the map before the next looks for
  // it.
  for (const profile of profiles) {
    if (!(await isCompatible(profile))) incompatibleProfileIds.push(profile.profileId);
  }
  return { profiles, incompatibleProfileIds };
}
