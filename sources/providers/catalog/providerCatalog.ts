/** The import surface of the catalog's records, validation and resolution. None of it has state. */
export {
  applyAuthorizationConstraint,
  resolveAuthorizationAvailability,
  resolveExecutionAvailability,
} from "./availability";
export { BUILTIN_PROVIDER_FAMILIES } from "./builtinFamilies";
export { resolveProviderCatalog } from "./catalogResolution";
export type * from "./catalogTypes";
export { isFamilyLocalId, isPackageId, isProviderId } from "./identifiers";
export {
  duplicateProviderIdDiagnostics,
  mergeProviderIdentityDiagnostics,
} from "./identityDiagnostics";
export {
  PROVIDER_AUTH_FLOWS,
  PROVIDER_AUTH_PROTOCOLS,
  PROVIDER_AUTH_TRANSPORTS,
  PROVIDER_CAPABILITY_IDS,
  PROVIDER_ENVIRONMENT_IDS,
  PROVIDER_ENVIRONMENT_NAMES,
  PROVIDER_EXECUTION_TARGETS,
  PROVIDER_TRANSPORT_CAPABILITIES,
  type ProviderAuthTransport,
  type ProviderEnvironmentId,
} from "./registries";
export {
  collectRegisteredProviderCapabilities,
  resolveProviderCatalogSnapshot,
} from "./snapshotResolution";
export { validateProviderCatalogDeclarations } from "./validation/declarations";
export { validateBrandAsset, validateBranding } from "./validation/families";
export { type ProviderCatalogIssue, ProviderCatalogValidationError } from "./validation/issues";
export { validateEnvironmentIds } from "./validation/listRules";
export { validateAuthorizationConstraints } from "./validation/serverSections";
