/** Decides whether a server's profiles live in the shared device vault or in this browser's own. */
import { readConfiguredStandaloneServerUrl } from "@zanvo/zoda/authV3/account/serverConnectionDefaults";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { JoinedProfileVault } from "./joinedVaults";
import { AuthV3ProfileVault } from "./perBrowser/authV3ProfileVault";
import type { BrowserProfileVault } from "./profileTypes";
import { fetchServerIdentity, probeSharedDeviceBrowserVault } from "./sharedDevice/vaultRequests";

const LOOPBACK_HOSTS = ["127.0.0.1", "localhost", "::1", "[::1]"];

export interface BrowserProfileVaultOptions {
  /** Fails instead of falling back to the per-browser vault for a local server. */
  readonly requireSharedWhenPreferred?: boolean;
  readonly legacyMigrationSource?: AuthV3ProfileVault;
}

const vaults = new Map<string, Promise<BrowserProfileVault>>();

/** Looks at the host alone, whatever the scheme. */
export function isLoopbackHttpUrl(url: string): boolean {
  return URL.canParse(url) && LOOPBACK_HOSTS.includes(new URL(url).hostname.toLowerCase());
}

export function isSharedDeviceBrowserVaultPreferred(
  serverUrl = readConfiguredStandaloneServerUrl(),
): boolean {
  return isLoopbackHttpUrl(serverUrl);
}

/** A choice lasts for the life of the page; a failure is not remembered. */
export function createBrowserProfileVault(
  serverUrl = readConfiguredStandaloneServerUrl(),
  options: BrowserProfileVaultOptions = {},
): Promise<BrowserProfileVault> {
  const mode = options.requireSharedWhenPreferred ? "shared-required" : "compatible";
  const key = `${withoutTrailingSlashes(serverUrl)}|${mode}`;
  const cached = vaults.get(key);
  if (cached) return cached;
  const vault = selectVault(serverUrl, options);
  vaults.set(key, vault);
  vault.catch(() => vaults.delete(key));
  return vault;
}

async function selectVault(
  serverUrl: string,
  { requireSharedWhenPreferred, legacyMigrationSource }: BrowserProfileVaultOptions,
): Promise<BrowserProfileVault> {
  if (!isSharedDeviceBrowserVaultPreferred(serverUrl)) return new AuthV3ProfileVault();

  const serverIdentity = fetchServerIdentity(serverUrl);
  // It runs beside the probe, and its failure matters only if the shared vault is chosen.
  serverIdentity.catch(() => undefined);
  const probe = probeSharedDeviceBrowserVault(serverUrl);
  if (requireSharedWhenPreferred && !(await probe.catch(() => false))) {
    throw new Error("The local shared device vault is not ready.");
  }
  if (!(await probe)) return new AuthV3ProfileVault();

  const own = legacyMigrationSource ?? new AuthV3ProfileVault();
  return JoinedProfileVault.open(serverUrl, own, await serverIdentity);
}
