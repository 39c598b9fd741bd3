/** The fixed vocabularies of the provider catalog. */
import { lookUp } from "@zanvo/zoda/lib/records";

/**
 * A new id also needs an entry in PROVIDER_ENVIRONMENT_NAMES: the Record type there has one
 * required key per id, so a missing name fails to compile.
 */
export const PROVIDER_ENVIRONMENT_IDS = [
  "zanvo-ai-browser",
  "zoda-web-server",
  "tauri-windows",
  "tauri-macos",
  "tauri-linux",
  "android-companion",
  "android-paired",
  "ios",
] as const;
export type ProviderEnvironmentId = (typeof PROVIDER_ENVIRONMENT_IDS)[number];

/** How sign-in messages name each environment. */
export const PROVIDER_ENVIRONMENT_NAMES: Readonly<Record<ProviderEnvironmentId, string>> = {
  "zanvo-ai-browser": "the Zanvo browser sandbox",
  "zoda-web-server": "Zanvo in a web browser",
  "tauri-windows": "the Windows desktop app",
  "tauri-macos": "the Mac desktop app",
  "tauri-linux": "the Linux desktop app",
  "android-companion": "the Android app running on its own",
  "android-paired": "the Android app paired with a computer",
  ios: "the iPhone and iPad app",
};

export const PROVIDER_EXECUTION_TARGETS = [
  "browser-sandbox",
  "server",
  "on-device",
  "paired-device",
  "extension-host",
] as const;
export type ProviderExecutionTarget = (typeof PROVIDER_EXECUTION_TARGETS)[number];

/**
 * A flow added here must also be put under a kind in FLOWS_BY_KIND in validation/authMethods.ts.
 * Otherwise it passes isAuthFlow but is still reported as auth_kind_flow_mismatch.
 */
export const PROVIDER_AUTH_FLOWS = [
  "manual-entry",
  "browser-authorization",
  "system-browser-authorization",
  "device-authorization",
  "connect-existing-service",
] as const;
export type ProviderAuthFlow = (typeof PROVIDER_AUTH_FLOWS)[number];

export const PROVIDER_AUTH_PROTOCOLS = [
  "none",
  "api-key",
  "oauth2-authorization-zoda",
  "oauth2-authorization-code-pkce",
  "oauth2-device-authorization",
  "cli-proxy",
  "provider.openrouter-pkce-key-exchange",
  "provider.openai-codex-oauth",
  "provider.gemini-oauth",
  "provider.managed-cliproxy-oauth",
] as const;

/**
 * PROVIDER_TRANSPORT_CAPABILITIES is keyed by plain strings, so the compiler does not ask for an
 * entry there when a transport is added here.
 */
export const PROVIDER_AUTH_TRANSPORTS = [
  "credential-form",
  "browser-popup",
  "browser-relay-popup",
  "system-browser",
  "deep-link",
  "native-app-link",
  "device-zoda",
  "host-managed",
] as const;

/**
 * Being listed here makes a capability known, not available: collectRegisteredProviderCapabilities
 * includes the whole list whatever the host reports.
 */
export const PROVIDER_CAPABILITY_IDS = [
  "provider.credentials.write",
  "provider.oauth.pkce",
  "provider.oauth.browser-relay",
  "host.browser.popup",
  "host.browser.system",
  "host.deep-link.callback",
  "provider.oauth.device-zoda",
  "host.secure-secret-store",
  "provider.cli-proxy",
  "llm.execution.browser",
  "llm.execution.server",
  "llm.execution.on-device",
  "llm.execution.paired-device",
  "llm.execution.extension",
  "network.https-egress",
] as const;

/**
 * Three ids also occur under their OAuth names. One unknown id rejects the whole catalog and leaves
 * the user without any provider, so both spellings are accepted.
 */
const STANDARD_SPELLINGS = {
  protocol: "oauth2-authorization-code",
  transport: "device-code",
  capability: "provider.oauth.device-code",
} as const;

/**
 * Wider than the list above by "device-code", so code that iterates over PROVIDER_AUTH_TRANSPORTS
 * meets only "device-zoda", while a value of this type can be either.
 */
export type ProviderAuthTransport =
  (typeof PROVIDER_AUTH_TRANSPORTS)[number] | typeof STANDARD_SPELLINGS.transport;

/** The capability that a host needs for each transport; "host-managed" needs none. */
export const PROVIDER_TRANSPORT_CAPABILITIES: Readonly<Record<string, string>> = {
  "credential-form": "provider.credentials.write",
  "browser-popup": "host.browser.popup",
  "browser-relay-popup": "provider.oauth.browser-relay",
  "system-browser": "host.browser.system",
  "deep-link": "host.deep-link.callback",
  "native-app-link": "host.deep-link.callback",
  "device-zoda": "provider.oauth.device-zoda",
};

/**
 * Keeps each spelling with its own counterpart: "device-code" gives "provider.oauth.device-code",
 * and "device-zoda" gives "provider.oauth.device-zoda" from the table. These are different
 * strings, so a comparison with one does not match the other.
 */
export function transportCapability(transport: string): string | undefined {
  if (transport === STANDARD_SPELLINGS.transport) return STANDARD_SPELLINGS.capability;
  return lookUp(PROVIDER_TRANSPORT_CAPABILITIES, transport);
}

/**
 * Builds the set once per vocabulary and returns a type guard over it. Matching is exact, so "ios"
 * passes the environment test and "iOS" does not.
 */
function memberTest<Member extends string>(members: readonly Member[]) {
  // The element type is unknown so that unvalidated input of any type can be looked up without a
  // cast.
  const known = new Set<unknown>(members);
  return (value: unknown): value is Member => known.has(value);
}

export const isEnvironmentId = memberTest(PROVIDER_ENVIRONMENT_IDS);
export const isExecutionTarget = memberTest(PROVIDER_EXECUTION_TARGETS);
export const isAuthFlow = memberTest(PROVIDER_AUTH_FLOWS);
export const isAuthTransport = memberTest([
  ...PROVIDER_AUTH_TRANSPORTS,
  STANDARD_SPELLINGS.transport,
]);
/**
 * False means only that the id is not in this list. Sign-in methods are checked with isProtocolId
 * instead, whose issue message also admits package-qualified ids.
 */
export const isBuiltInProtocol = memberTest([
  ...PROVIDER_AUTH_PROTOCOLS,
  STANDARD_SPELLINGS.protocol,
]);
export const isBuiltInCapability = memberTest([
  ...PROVIDER_CAPABILITY_IDS,
  STANDARD_SPELLINGS.capability,
]);
