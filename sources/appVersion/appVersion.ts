/*
 * Determines which version of the product is running and turns it into labels, and also classifies
 * the platform and server addresses. Phones and browsers read the version from the app's
 * configuration, while the desktop shell relies on a version fetched from the local server and
 * remembered in a module variable. Each load of the desktop status rewrites that variable, and
 * `appVersion` and the label hook read it afterwards. Version strings from the configuration or
 * the server pass one validity check before use, so malformed ones count as missing.
 */
import { discardResponseBody } from "@zanvo/zoda/host/discardResponseBody";
import { getZanvoZodaServerUrl } from "@zanvo/zoda/host/http";
import { isRecord } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { isReleaseVersion } from "@zanvo/zoda/mobileUi/valueForms";
import { appConfig } from "@zanvo/zoda/platform/appConfig";
import { clientTarget, hasDesktopShell } from "@zanvo/zoda/platform/target";
import { updateEngine } from "@zanvo/zoda/platform/updates/updateEngine";
import { useEffect, useState } from "react";

/** The local desktop server's report on its own release. */
export interface DesktopUpdateStatus {
  /** False in a development run. */
  readonly packaged?: unknown;
  /**
   * Unchecked server data. It is validated only when it is stored as the snapshot.
   */
  readonly currentVersion?: unknown;
}

export type AppPlatform = "android" | "ios" | "windows" | "macos" | "linux" | "web" | "unknown";

export const ZANVO_ZODA_BUILD_VERSION = "0.8.0";

/**
 * Stands for a missing version in results, and is also ignored when a caller passes it to
 * `useAppVersionLabel`.
 */
const UNKNOWN = "unknown";
const UNAVAILABLE_LABEL = "Version unavailable";
const MAX_VERSION_LENGTH = 128;

/**
 * Holds a validated version or null, and is written only through
 * `setDesktopProductVersionSnapshot`. Changing it does not render anything again by itself.
 */
let desktopProductVersion: string | null = null;

export function installedAppVersion(): string {
  return validVersion(appConfig.nativeVersion) ?? UNKNOWN;
}

/** The version of the running UI, which on a phone may be newer than the installed app. */
export function readMobileReleaseVersion(): string | null {
  // An embedded UI was shipped with the app and shares its native version. A downloaded UI, or one
  // in a browser, has to report the product release instead.
  const isPartOfApp = clientTarget() === "phone" && updateEngine.isEmbeddedLaunch;
  return validVersion(
    isPartOfApp ? appConfig.nativeVersion : appConfig.product.productReleaseVersion,
  );
}

/** Null while the UI has the same version as the app. */
export function uiBundleVersion(): string | null {
  const version = readMobileReleaseVersion();
  // If neither version is valid, null is compared with "unknown". They differ, but the result is
  // still null.
  return version === installedAppVersion() ? null : version;
}

export function startupVersionLabel(): string {
  const uiVersion = uiBundleVersion();
  return uiVersion ? `${installedAppVersion()} · UI ${uiVersion}` : installedAppVersion();
}

export function appVersion(): string {
  // In the desktop shell there is no fallback to the configured version: until a status has been
  // loaded, the answer is "unknown".
  return (hasDesktopShell() ? desktopProductVersion : readMobileReleaseVersion()) ?? UNKNOWN;
}

/**
 * Any invalid value clears the remembered version, so passing null is the way to forget it.
 */
export function setDesktopProductVersionSnapshot(value: unknown): void {
  desktopProductVersion = validVersion(value);
}

export function appPlatform(): AppPlatform {
  const { userAgent = "", platform = "" } = globalThis.navigator ?? {};
  const text = `${userAgent} ${platform}`.toLowerCase();
  // The joining space alone must not count as text, otherwise a missing navigator would be
  // reported as "web".
  if (!text.trim()) return UNKNOWN;
  // Order matters: Android's user agent also says "linux", and "darwin" contains "win".
  if (text.includes("android")) return "android";
  if (/iphone|ipad|ipod|ios/.test(text)) return "ios";
  if (/(?<!dar)win/.test(text)) return "windows";
  if (/mac|darwin/.test(text)) return "macos";
  return text.includes("linux") ? "linux" : "web";
}

export function isLoopbackServerUrl(serverUrl: string): boolean {
  if (!URL.canParse(serverUrl)) return false;
  const { protocol, hostname } = new URL(serverUrl);
  // The pattern is anchored at both ends, so "cell.localhost" matches but "localhost.example" does
  // not. `hostname` keeps the brackets of an IPv6 address, hence the optional ones around "::1".
  return (
    ["http:", "https:"].includes(protocol) &&
    /^(?:(?:.*\.)?localhost|\[?::1\]?|127(?:\.\d{1,3}){3})$/i.test(hostname)
  );
}

/** Resolves to null on an error status. Caches the version if it is a packaged local release. */
export async function loadDesktopVersionStatus(
  serverUrl: string,
): Promise<DesktopUpdateStatus | null> {
  // Stays null on every path except a packaged release from a loopback address. The `finally`
  // block stores it even after an error, so an older version cannot survive a failed load.
  let version: unknown = null;
  try {
    // A redirect makes the request fail, because the loopback check below looks at `serverUrl` and
    // not at the address that finally answered.
    const response = await fetch(`${withoutTrailingSlashes(serverUrl)}/v1/desktop/update-status`, {
      cache: "no-store",
      redirect: "error",
    });
    if (!response.ok) {
      void discardResponseBody(response);
      return null;
    }
    const status: unknown = await response.json();
    if (!isRecord(status)) return null;
    if (status.packaged === true && isLoopbackServerUrl(serverUrl)) version = status.currentVersion;
    return status;
  } finally {
    setDesktopProductVersionSnapshot(version);
  }
}

export async function loadDesktopVersionInfo(): Promise<{
  readonly serverUrl: string;
  readonly status: DesktopUpdateStatus | null;
}> {
  // If the address cannot be determined, `loadDesktopVersionStatus` never runs, so the remembered
  // version has to be cleared here.
  const serverUrl = await getZanvoZodaServerUrl().catch((error: unknown) => {
    setDesktopProductVersionSnapshot(null);
    throw error;
  });
  const address = withoutTrailingSlashes(serverUrl);
  return { serverUrl: address, status: await loadDesktopVersionStatus(address) };
}

/** The version label for screens. In the desktop shell it is fetched from the local server. */
export function useAppVersionLabel({
  version,
  desktopServerUrl,
}: {
  readonly version?: string | undefined;
  readonly desktopServerUrl?: string | undefined;
} = {}): string {
  const isDesktop = hasDesktopShell();
  const givenVersion = version?.trim();
  const givenLabel = givenVersion && givenVersion !== UNKNOWN ? `v${givenVersion}` : null;
  // True when the label has to be loaded, not when it has arrived. A usable given version makes
  // the request unnecessary.
  const isLoaded = isDesktop && !givenLabel;
  const [loadedLabel, setLoadedLabel] = useState<string | null>(null);

  useEffect(() => {
    if (!isLoaded) return undefined;
    // Keeps a slow answer for an earlier address, or one after unmounting, from replacing the
    // current label. No rejection handler is needed, as `loadDesktopVersionLabel` turns failures
    // into a label.
    let isCurrent = true;
    loadDesktopVersionLabel(desktopServerUrl).then((label) => {
      if (isCurrent) setLoadedLabel(label);
    });
    return () => {
      isCurrent = false;
      setLoadedLabel(null);
    };
  }, [isLoaded, desktopServerUrl]);

  // Until the load ends, the version remembered from an earlier load is shown, and "Checking
  // version…" appears only if there is none.
  return (
    givenLabel ??
    loadedLabel ??
    knownVersionLabel() ??
    (isDesktop ? "Checking version…" : UNAVAILABLE_LABEL)
  );
}

async function loadDesktopVersionLabel(desktopServerUrl: string | undefined): Promise<string> {
  // Checked before the request, so that a given remote address is never contacted.
  if (desktopServerUrl && !isLoopbackServerUrl(desktopServerUrl)) return UNAVAILABLE_LABEL;
  try {
    const { serverUrl, status } = desktopServerUrl
      ? { serverUrl: desktopServerUrl, status: await loadDesktopVersionStatus(desktopServerUrl) }
      : await loadDesktopVersionInfo();
    if (!isLoopbackServerUrl(serverUrl)) return UNAVAILABLE_LABEL;
    if (status?.packaged === false) return "Development build";
    // Reads the version that the load above has just stored. A status without a valid version, or
    // with `packaged` missing, therefore ends as unavailable.
    return knownVersionLabel() ?? UNAVAILABLE_LABEL;
  } catch {
    return UNAVAILABLE_LABEL;
  }
}

function knownVersionLabel(): string | null {
  const version = appVersion();
  return version === UNKNOWN ? null : `v${version}`;
}

function validVersion(value: unknown): string | null {
  return isReleaseVersion(value) && value.length <= MAX_VERSION_LENGTH ? value : null;
}
