/** Which hosts and paths a resource-scoped grant or a workspace covers. */
import { hasControlCharacters } from "@zanvo/zoda/lib/records";

const NETWORK = "network.";
const FILESYSTEM = "filesystem.";

/** "network.<host>" covers the host and its subdomains, "filesystem.<path>" the path's subtree. */
export function grantMatchesResource(grant: string, resource: string): boolean {
  const scope = comparable(grant);
  if (scope.startsWith(NETWORK)) {
    return coversHost(scope.slice(NETWORK.length), comparable(resource));
  }
  if (scope.startsWith(FILESYSTEM)) {
    return coversPath(scope.slice(FILESYSTEM.length), comparable(resource));
  }
  return false;
}

export function resourceWithinWorkspace(resource: string, workspaceRoot: string): boolean {
  const path = comparable(resource);
  return path.startsWith("/") && coversPath(comparable(workspaceRoot), path);
}

/** Resolves "." and ".."; null if the path climbs above its start. */
export function normalizeGrantPath(path: string): string | null {
  const segments: string[] = [];
  for (const segment of path.split(/[/\\]/)) {
    if (segment === "" || segment === ".") continue;
    if (segment !== "..") segments.push(segment);
    else if (segments.pop() === undefined) return null;
  }
  return `${path.startsWith("/") ? "/" : ""}${segments.join("/")}`;
}

function comparable(text: string): string {
  return text.trim().toLowerCase();
}

function coversPath(folder: string, resource: string): boolean {
  if (climbsAmbiguously(resource)) return false;
  const root = normalizeGrantPath(folder);
  const path = normalizeGrantPath(resource);
  if (!root || root === "/" || path === null) return false;
  return path === root || path.startsWith(`${root}/`);
}

/**
 * Outside Windows a backslash is part of a name, so ".." may climb further than it seems to:
 * "/work/a\b/../../etc" is "/etc" there.
 */
function climbsAmbiguously(path: string): boolean {
  return path.includes("\\") && path.split(/[/\\]/).includes("..") && !/^[a-z]:[/\\]/.test(path);
}

function coversHost(grantedHost: string, resource: string): boolean {
  // Parsing would drop a port or path from the grant and so widen it to the whole host.
  const wanted = /[/:?#]/.test(grantedHost) ? null : hostName(grantedHost);
  const host = hostName(resource.replace(/^https?:\/\//, ""));
  if (!wanted || !host) return false;
  return host === wanted || host.endsWith(`.${wanted}`);
}

/**
 * The host that a request to this scheme-less address would reach. Returns null for the forms that
 * URL parsers disagree on or repair: user info, backslashes, an empty host and another scheme.
 */
function hostName(address: string): string | null {
  const [authority] = address.split(/[/?#]/, 1);
  if (!authority || authority.includes("@") || authority.endsWith(":")) return null;
  if (address.includes("\\") || hasControlCharacters(address)) return null;
  try {
    const { hostname } = new URL(`https://${authority}`);
    // The phone's parser leaves Unicode as it is, and a later mapping may turn it into "/" or "?".
    return /^[!-~]+$/.test(hostname) ? hostname : null;
  } catch {
    return null;
  }
}
