/** The import surface of provider sign-in: what an account runtime and its screens need. */
export type * from "@zanvo/zoda/host/providerAuthorization";
export { ProviderAccountMismatchError, ProviderAuthorizationError } from "./authorizationError";
export { createProviderAuthorizationHost } from "./authorizationHost";
export * from "./authorizationTypes";
export {
  createProviderAuthorizationCatalogResolvers,
  fetchProviderAuthorizationCatalog,
} from "./catalogResolvers";
export {
  createCredentialAuthorizationAdapters,
  createCredentialFormAuthorizationAdapters,
} from "./credentialAdapters";
export { connectBrowserOpenRouter, supportsBrowserOpenRouter } from "./openRouter/browserSignIn";
export { completeBrowserOpenRouterOAuthCallback } from "./openRouter/callbackPage";
export { OPENROUTER_CALLBACK_PATH_PREFIX } from "./openRouter/callbackProtocol";
export {
  createServerManagedAuthorizationAdapter,
  createServerManagedAuthorizationAdapters,
} from "./serverManagedAdapters";
