/** Connects the kit's avatars and list rows, which know no catalog, to verified provider artwork. */
import {
  type AvatarProviderFamily,
  type ProviderBranding,
  ProviderBrandingContext,
  type ProviderMarkProps,
} from "@zanvo/zoda/ui/controls/feedback/avatars";
import type { ReactElement, ReactNode } from "react";
import type { ProviderFamily } from "../catalogTypes";
import { useLlmProviderIdentity } from "../llmProviderIdentity";
import { useLlmProviderBrandAsset } from "./brandAsset";
import { LlmProviderCutoutMark, LlmProviderMark } from "./providerMarks";

/** Mount it once around the screens. The first mark that names a provider loads the catalog. */
export function LlmProviderBranding({ children }: { readonly children: ReactNode }): ReactElement {
  return (
    <ProviderBrandingContext.Provider value={BRANDING}>{children}</ProviderBrandingContext.Provider>
  );
}

/**
 * A constant outside the component keeps the context value the same object on every render, so
 * consumers do not render again because of it.
 */
const BRANDING: ProviderBranding = { useBrandAsset, Mark, LineMark };

function useBrandAsset(providerId: string | undefined, family: AvatarProviderFamily | undefined) {
  // The family is already resolved here, so no provider id is passed on for a second lookup.
  return useLlmProviderBrandAsset(null, useFamily(providerId, family));
}

function Mark({ providerId, family, ...look }: ProviderMarkProps): ReactElement {
  return <LlmProviderMark {...look} family={useFamily(providerId, family)} />;
}

function LineMark({ providerId }: { readonly providerId: string }): ReactElement {
  return <LlmProviderCutoutMark familyDescriptor={useFamily(providerId)} />;
}

function useFamily(
  providerId: string | undefined,
  family?: AvatarProviderFamily,
): ProviderFamily | undefined {
  // A family that carries branding is used as it is; one without it serves only for its id.
  const given = family && hasBranding(family) ? family : undefined;
  // Hooks must run on every render, so a given family passes null instead of skipping the call.
  // Otherwise the family's id takes precedence over the separate provider id.
  const identity = useLlmProviderIdentity(given ? null : (family?.id ?? providerId));
  return given ?? identity?.family;
}

function hasBranding(family: AvatarProviderFamily): family is ProviderFamily {
  // Tests only that the key is present, not what it holds.
  return "branding" in family;
}
