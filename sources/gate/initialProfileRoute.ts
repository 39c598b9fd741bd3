/** Which stored profiles belong to the configured server, and where the gate starts with them. */
import type { AccountSessionSnapshot } from "@zanvo/zoda/accountAgent/workerProtocol";
import type { BrowserProfileHeader } from "@zanvo/zoda/browserVault/profileTypes";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";

export type RoutedProfile = Pick<
  BrowserProfileHeader,
  "profileId" | "serverUrl" | "serverIdentity" | "accountId" | "protection"
>;

export type ProfileRoute = "no-profiles" | "chooser" | "locked" | "auto-unlock";

export interface ServerProfileSelection<Profile extends RoutedProfile> {
  readonly currentProfiles: readonly Profile[];
  readonly otherProfiles: readonly Profile[];
  readonly route: ProfileRoute;
  /** Always one of `currentProfiles`. */
  readonly active: Profile | null;
}

/** The form in which server URLs are compared. Throws for a text that is no URL. */
export function normalizeProfileServerUrl(serverUrl: string): string {
  // Parsing lower-cases the scheme and host and drops a default port; query and fragment are left
  // out. So HTTPS with an upper-case host, port 443 and path /a/ equals the lower-case form with
  // path /a.
  const { protocol, host, pathname } = new URL(serverUrl.trim());
  return `${protocol}//${host}${withoutTrailingSlashes(pathname)}`;
}

export function profileMatchesServer(
  profile: Pick<RoutedProfile, "serverUrl">,
  serverUrl: string,
): boolean {
  // Either URL may fail to parse. That counts as no match, so one malformed stored profile cannot
  // break the filtering of the rest.
  try {
    return normalizeProfileServerUrl(profile.serverUrl) === normalizeProfileServerUrl(serverUrl);
  } catch {
    return false;
  }
}

/**
 * Expects profiles of one server, already filtered. Two or more need a choice even if all have
 * device protection; only a single one can go straight to unlocking.
 */
export function resolveInitialProfileRoute(profiles: readonly RoutedProfile[]): ProfileRoute {
  const [first] = profiles;
  if (!first) return "no-profiles";
  if (profiles.length > 1) return "chooser";
  return first.protection === "device" ? "auto-unlock" : "locked";
}

export function selectServerProfiles<Profile extends RoutedProfile>(
  profiles: readonly Profile[],
  serverUrl: string,
  activeProfileId?: string | null,
): ServerProfileSelection<Profile> {
  const currentProfiles = profiles.filter((profile) => profileMatchesServer(profile, serverUrl));
  // Compares by object reference, so a profile lands in exactly one list, and both lists keep the
  // input order.
  const otherProfiles = profiles.filter((profile) => !currentProfiles.includes(profile));
  // With none here but two elsewhere the route is "chooser"; with none anywhere it is
  // "no-profiles".
  const hasOnlyOthers = currentProfiles.length === 0 && otherProfiles.length > 0;
  // An id that is absent or belongs to another server finds nothing, and the first current profile
  // takes its place.
  const active = currentProfiles.find(({ profileId }) => profileId === activeProfileId);
  return {
    currentProfiles,
    otherProfiles,
    route: hasOnlyOthers ? "chooser" : resolveInitialProfileRoute(currentProfiles),
    active: active ?? currentProfiles[0] ?? null,
  };
}

export function snapshotMatchesProfile(
  snapshot: Pick<AccountSessionSnapshot, "state" | "profileId" | "accountId" | "serverUrl">,
  profile: RoutedProfile,
): boolean {
  // The null check has to precede the URL comparison, which needs a string.
  return (
    snapshot.state === "ready" &&
    snapshot.profileId === profile.profileId &&
    snapshot.accountId === profile.accountId &&
    snapshot.serverUrl !== null &&
    profileMatchesServer(profile, snapshot.serverUrl)
  );
}

/** On these platforms an account arrives by pairing with a client that already has it open. */
export function isPairingOnlyAuthPlatform(platform: string): boolean {
  return platform === "android" || platform === "ios";
}
