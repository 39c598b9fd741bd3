/** Turns validated declarations into the catalog of one host. */
import { lookUp } from "@zanvo/zoda/lib/records";
import {
  applyAuthorizationConstraint,
  resolveAuthorizationAvailability,
  resolveExecutionAvailability,
  unavailable,
} from "./availability";
import type {
  LlmProviderCatalog,
  ProviderAvailabilityResult,
  ProviderBrandAsset,
  ProviderBrandAssetDeclaration,
  ProviderCatalogDiagnostic,
  ProviderCatalogResolutionContext,
  ProviderDeclaration,
  ProviderDefinition,
  ProviderFamily,
  ProviderFamilyDeclaration,
  UncheckedDeclarations,
} from "./catalogTypes";
import { collectIdentityDiagnostics, identityConflict } from "./identityDiagnostics";
import { validateProviderCatalogDeclarations } from "./validation/declarations";

/**
 * Serves as the diagnostic's code and as the reason for unavailability, so that the two agree.
 */
const FAMILY_UNRESOLVED = "provider_family_unresolved";

/**
 * Families are resolved first, because each provider is then joined to its family by id. A
 * provider with a conflict or an unknown family is not dropped: it stays in the list, in
 * declaration order, with everything marked unavailable.
 */
export function resolveProviderCatalog(
  declarations: UncheckedDeclarations,
  context: ProviderCatalogResolutionContext,
): LlmProviderCatalog {
  // Must come first, since the steps below read the declarations without checks of their own.
  validateProviderCatalogDeclarations(declarations);
  const families = declarations.families.map((family) => resolveFamily(family, context));
  // The keys are full ids such as `pkg.a/acme`, so a provider's `familyId` has to include the
  // package. If an id occurred twice, the later family would win.
  const familiesById = new Map(families.map((family) => [family.id, family]));
  const identityDiagnostics = collectIdentityDiagnostics(
    declarations.providers,
    context.providerDiagnostics ?? [],
  );

  // A copy, because the loop adds to it while `identityConflict` goes on reading the original
  // list.
  const diagnostics: ProviderCatalogDiagnostic[] = [...identityDiagnostics];
  const providers: ProviderDefinition[] = [];
  for (const provider of declarations.providers) {
    const family = familiesById.get(provider.familyId);
    let blocker = identityConflict(provider, identityDiagnostics);
    if (!family) {
      diagnostics.push({
        zoda: FAMILY_UNRESOLVED,
        providerId: provider.id,
        familyId: provider.familyId,
      });
      // An identity conflict found earlier stays the reason shown, though the missing family is
      // still reported in the diagnostics.
      blocker ??= unavailable(FAMILY_UNRESOLVED, "The provider family metadata is not installed.");
    }
    // With no family found, the member is left out altogether, and a `family` sent in the
    // declaration cannot take its place because it was stripped before.
    providers.push({
      ...withoutDerivedMembers(provider),
      ...(family && { family }),
      availability: resolveAvailability(provider, blocker, context),
    });
  }
  return { families, providers, diagnostics };
}

function resolveFamily(
  { extensionId, id, label, description, branding }: ProviderFamilyDeclaration,
  context: ProviderCatalogResolutionContext,
): ProviderFamily {
  // The package id goes along with the asset so that the host can tell whose file the path refers
  // to.
  const withUrl = (asset: ProviderBrandAssetDeclaration): ProviderBrandAsset => ({
    ...asset,
    url: context.resolveBrandingAssetUrl(extensionId, asset),
  });
  return {
    id: `${extensionId}/${id}`,
    extensionId,
    label,
    ...(description ? { description } : {}),
    branding: {
      monochromeSvg: withUrl(branding.monochromeSvg),
      colorPng: withUrl(branding.colorPng),
      accentColor: branding.accentColor,
    },
  };
}

/** Neither a package nor the server may set these members: the client derives them. */
function withoutDerivedMembers(
  provider: ProviderDeclaration & { family?: unknown; branding?: unknown; availability?: unknown },
): ProviderDeclaration {
  const {
    family: _family,
    branding: _branding,
    availability: _availability,
    ...declared
  } = provider;
  return declared;
}

/** `blocker` is a reason that makes everything of the provider unavailable. */
function resolveAvailability(
  provider: ProviderDeclaration,
  blocker: ProviderAvailabilityResult | null,
  context: ProviderCatalogResolutionContext,
): ProviderDefinition["availability"] {
  const { environmentId, executionHosts, registeredCapabilities } = context;
  const constraints = lookUp(context.authorizationConstraints ?? {}, provider.id) ?? {};
  // The blocker takes the place of the method's own check, but the account's constraint for that
  // method is applied on top in either case.
  const methods = provider.authMethods.map((method): [string, ProviderAvailabilityResult] => [
    method.id,
    applyAuthorizationConstraint(
      blocker ?? resolveAuthorizationAvailability(method, context),
      lookUp(constraints, method.id),
      environmentId,
    ),
  ]);
  // Execution has no constraint step: it is the blocker or the result of its own check.
  return {
    environmentId,
    authenticationMethods: Object.fromEntries(methods),
    execution:
      blocker ??
      resolveExecutionAvailability(provider.execution, executionHosts, registeredCapabilities),
  };
}
