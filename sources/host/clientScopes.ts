/** The authorization scopes that clients of the code server request. */

export const ZANVO_ZODA_MOBILE_SCOPES = [
  "account:read",
  "machines:read",
  "sessions:read",
  "sessions:write",
  "zoda:session",
] as const;

export const ZANVO_ZODA_DAEMON_SCOPES = [
  "machines:write",
  "daemon:socket",
  "zoda:daemon",
  "sessions:read",
  "sessions:write",
] as const;

/**
 * An empty list gives an empty string.
 */
export function formatScopeList(scopes: readonly string[]): string {
  return scopes.join(", ");
}

/**
 * Names must match exactly: "sessions:write" does not cover "sessions:read". Duplicates in
 * `required` are kept.
 */
export function missingScopes(required: readonly string[], granted: readonly string[]): string[] {
  return required.filter((scope) => !granted.includes(scope));
}
