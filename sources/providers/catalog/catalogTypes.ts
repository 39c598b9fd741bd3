/** The records of the provider catalog: as packages declare them, and as resolved for this host. */
import type { ProviderAuthorizationContext } from "@zanvo/zoda/host/providerAuthorization";
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import type {
  ProviderAuthFlow,
  ProviderAuthTransport,
  ProviderEnvironmentId,
  ProviderExecutionTarget,
} from "./registries";

export interface ProviderBrandAssetDeclaration {
  readonly path: string;
  readonly mediaType: string;
  /** "sha256:" and the lower-case hexadecimal digest of the file. */
  readonly digest: string;
}

export interface ProviderBrandAsset extends ProviderBrandAssetDeclaration {
  readonly url: string;
}

export interface ProviderFamilyBranding<Asset = ProviderBrandAsset> {
  readonly monochromeSvg: Asset;
  readonly colorPng: Asset;
  readonly accentColor: string;
}

export interface ProviderFamilyDeclaration {
  readonly extensionId: string;
  /** Local to the declaring package. */
  readonly id: string;
  readonly label: string;
  readonly description?: string;
  readonly branding: ProviderFamilyBranding<ProviderBrandAssetDeclaration>;
}

/** A brand that one or more providers share. */
export interface ProviderFamily {
  /** Qualified: the package id, "/" and the local id. */
  readonly id: string;
  readonly extensionId: string;
  readonly label: string;
  readonly description?: string;
  readonly branding: ProviderFamilyBranding;
}

/** The catalog reads only `id`, the name that credential bindings refer to. */
export type ProviderCredentialField = UnknownRecord;

export interface ProviderAuthMethod {
  readonly id: string;
  readonly label: string;
  readonly description?: string;
  readonly kind: "oauth" | "credential";
  readonly flow: ProviderAuthFlow;
  readonly protocol: string;
  readonly supportedEnvironments: readonly ProviderEnvironmentId[];
  readonly requiredCapabilities: readonly string[];
  /** In order of preference. */
  readonly transports: readonly ProviderAuthTransport[];
  /** The only credential fields for which a sign-in may return values. */
  readonly credentialBindings: readonly string[];
}

export interface ProviderExecutionDeclaration {
  readonly target: ProviderExecutionTarget;
  readonly supportedEnvironments: readonly ProviderEnvironmentId[];
  readonly requiredCapabilities: readonly string[];
}

export interface ProviderAccountStatusDeclaration {
  readonly interfaceVersion: string;
  readonly requiredScopes?: readonly string[];
  readonly requiredCapabilities?: readonly string[];
  readonly credentialBindings?: readonly string[];
}

export interface ProviderDeclaration {
  readonly extensionId: string;
  readonly id: string;
  readonly familyId: string;
  readonly label: string;
  readonly contractId: string;
  readonly implementationId: string;
  readonly credentialFields: readonly ProviderCredentialField[];
  readonly authMethods: readonly ProviderAuthMethod[];
  readonly execution: ProviderExecutionDeclaration;
  readonly accountStatus?: ProviderAccountStatusDeclaration | null;
}

export interface ProviderCatalogDeclarations {
  readonly families: readonly ProviderFamilyDeclaration[];
  readonly providers: readonly ProviderDeclaration[];
}

/** Declarations that have not been validated yet. */
export interface UncheckedDeclarations {
  readonly families: readonly unknown[];
  readonly providers: readonly unknown[];
}

export interface ProviderAvailabilityResult {
  readonly state: "available" | "unavailable";
  readonly missingCapabilities: readonly string[];
  readonly selectedTransport?: ProviderAuthTransport;
  readonly selectedExecutionHost?: Pick<ProviderExecutionHost, "environmentId" | "target">;
  /** Both are present exactly when the state is "unavailable". */
  readonly reasonZoda?: string;
  readonly userMessage?: string;
}

export interface ProviderDefinition extends ProviderDeclaration {
  /** Absent when the catalog has no family with the provider's `familyId`. */
  readonly family?: ProviderFamily;
  readonly availability: {
    readonly environmentId: string;
    /** By method id. "constructor" is a valid id, so read it with `lookUp`. */
    readonly authenticationMethods: Readonly<Record<string, ProviderAvailabilityResult>>;
    readonly execution: ProviderAvailabilityResult;
  };
}

/** A place where inference can run. */
export interface ProviderExecutionHost {
  readonly environmentId: ProviderEnvironmentId;
  readonly target: ProviderExecutionTarget;
  readonly capabilities: readonly string[];
}

export interface ProviderAuthorizationConstraint {
  readonly state: "available" | "unavailable";
  readonly missingCapabilities: readonly string[];
  readonly allowedEnvironments?: readonly ProviderEnvironmentId[];
  /** Validation does not examine these two; only strings are used. */
  readonly reasonZoda?: unknown;
  readonly userMessage?: unknown;
}

/** The server's restrictions, by provider id and then by method id. */
export type ProviderAuthorizationConstraints = Readonly<
  Record<string, Readonly<Record<string, ProviderAuthorizationConstraint>>>
>;

export interface ProviderIdentityDiagnostic {
  readonly zoda: string;
  readonly providerId: string;
  readonly packageIds: readonly string[];
}

export interface ProviderFamilyDiagnostic {
  readonly zoda: "provider_family_unresolved";
  readonly providerId: string;
  readonly familyId: string;
}

export type ProviderCatalogDiagnostic = ProviderIdentityDiagnostic | ProviderFamilyDiagnostic;

/** The response of GET /v1/llm/providers. Resolution validates the entries. */
export interface ProviderCatalogSnapshot extends UncheckedDeclarations {
  readonly executionHosts: readonly unknown[];
  readonly diagnostics: readonly unknown[];
  readonly authorizationConstraints?: unknown;
}

export interface ProviderCatalogResolutionContext extends ProviderAuthorizationContext {
  readonly executionHosts: readonly ProviderExecutionHost[];
  /** Every capability that is known anywhere. */
  readonly registeredCapabilities: readonly string[];
  readonly providerDiagnostics?: readonly ProviderIdentityDiagnostic[];
  readonly authorizationConstraints?: ProviderAuthorizationConstraints;
  resolveBrandingAssetUrl(packageId: string, asset: ProviderBrandAssetDeclaration): string;
}

export interface LlmProviderCatalog {
  readonly families: readonly ProviderFamily[];
  readonly providers: readonly ProviderDefinition[];
  readonly diagnostics: readonly ProviderCatalogDiagnostic[];
}
