/** Valid catalog records for tests; each builder takes the members that a test changes. */
import type { ProviderAuthorizationContext } from "@zanvo/zoda/host/providerAuthorization";
import type { ProviderAuthMethod } from "../catalog/catalogTypes";

/**
 * Fits the defaults of `authMethod`: the same environment, and "credential-form" among the
 * transports for "api-key". It is one shared object, so a test should copy it before changing it.
 */
export const browserContext: ProviderAuthorizationContext = {
  environmentId: "zoda-web-server",
  hostCapabilities: ["provider.credentials.write"],
  registeredAuthorizationTransports: {
    "api-key": ["credential-form", "browser-popup", "host-managed", "device-code"],
  },
};

/**
 * The spread is shallow: a list in `changes` replaces the default list and is not merged with it.
 */
export function authMethod(changes: Partial<ProviderAuthMethod> = {}): ProviderAuthMethod {
  return {
    id: "key",
    label: "API key",
    kind: "credential",
    flow: "manual-entry",
    protocol: "api-key",
    supportedEnvironments: ["zoda-web-server"],
    requiredCapabilities: [],
    transports: ["credential-form"],
    credentialBindings: ["apiKey"],
    ...changes,
  };
}

/**
 * `changes` is a plain `object`, so tests can also pass members that a valid record would not
 * have. The field id "apiKey" matches the binding in `authMethod`.
 */
export function provider(changes: object = {}) {
  return {
    extensionId: "pkg.a",
    id: "acme",
    familyId: "pkg.a/acme",
    label: "Acme",
    contractId: "llm@1",
    implementationId: "acme",
    credentialFields: [{ id: "apiKey" }],
    authMethods: [authMethod()],
    execution: {
      target: "server",
      supportedEnvironments: ["zoda-web-server"],
      requiredCapabilities: [],
    },
    ...changes,
  };
}

/**
 * The changes apply to the SVG only; the PNG stays valid. The digest has the 64 hexadecimal digits
 * of a SHA-256.
 */
export function branding(assetChanges: object = {}) {
  const digest = `sha256:${"a".repeat(64)}`;
  return {
    monochromeSvg: {
      path: "art/mark.svg",
      mediaType: "image/svg+xml",
      digest,
      url: "/svg",
      ...assetChanges,
    },
    colorPng: { path: "art/mark.png", mediaType: "image/png", digest, url: "/png" },
    accentColor: "#10A37F",
  };
}

export function family(changes: object = {}) {
  return {
    extensionId: "pkg.a",
    id: "pkg.a/acme",
    label: "Acme AI",
    branding: branding(),
    ...changes,
  };
}

/**
 * The defaults refer to each other: the provider's `familyId` is the family's `id`, and the host
 * has the environment and target that the provider's `execution` names.
 */
export function snapshot(changes: object = {}) {
  return {
    families: [family()],
    providers: [provider()],
    executionHosts: [{ environmentId: "zoda-web-server", target: "server", capabilities: [] }],
    diagnostics: [],
    ...changes,
  };
}
