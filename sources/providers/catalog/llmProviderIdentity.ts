/** Turns a bare provider id or family id into the name and colour that screens show for it. */
import { quietly } from "@zanvo/zoda/lib/quietly";
import { nullableString, trimmedOrNull } from "@zanvo/zoda/lib/records";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { useEffect, useMemo } from "react";
import { BUILTIN_PROVIDER_FAMILIES } from "./builtinFamilies";
import {
  ensureLlmProviderCatalogLoaded,
  getCurrentLlmProviderCatalog,
  getLlmProviderDefinition,
  subscribeLlmProviderCatalog,
} from "./catalogStore";
import type { LlmProviderCatalog, ProviderFamily } from "./catalogTypes";

export interface LlmProviderIdentity {
  /** The provider's id, or the family's when a family id was looked up. */
  readonly id: string;
  readonly familyId: string;
  /** The family's label, also when a provider matched. */
  readonly label: string;
  readonly color: string;
  readonly family: ProviderFamily;
}

const catalogStore = {
  getSnapshot: getCurrentLlmProviderCatalog,
  subscribe: subscribeLlmProviderCatalog,
};

export function getLlmProviderIdentity(
  providerId: string | null | undefined,
  catalog: LlmProviderCatalog = getCurrentLlmProviderCatalog(),
): LlmProviderIdentity | null {
  const id = trimmedOrNull(providerId);
  if (id === null) return null;
  const hasId = (entry: { readonly id: string }): boolean => entry.id === id;
  const family =
    catalog.providers.find(hasId)?.family ??
    catalog.families.find(hasId) ??
    BUILTIN_PROVIDER_FAMILIES.find(hasId);
  if (!family) return null;
  return {
    id,
    familyId: family.id,
    label: family.label,
    color: family.branding.accentColor,
    family,
  };
}

export function getRecordedLlmProviderIdentity(
  record: { readonly providerId?: unknown } | null | undefined,
  catalog?: LlmProviderCatalog,
): LlmProviderIdentity | null {
  return getLlmProviderIdentity(nullableString(record?.providerId), catalog);
}

/** The trimmed id if the catalog has such a provider. A family id gives null. */
export function normalizeLlmProviderId(value: string | null | undefined): string | null {
  const id = trimmedOrNull(value);
  return id !== null && getLlmProviderDefinition(id) ? id : null;
}

export function useLlmProviderCatalogSnapshot(): LlmProviderCatalog {
  return useStore(catalogStore);
}

/** Also loads the catalog if nobody has yet. */
export function useLlmProviderIdentity(
  providerId: string | null | undefined,
): LlmProviderIdentity | null {
  const catalog = useLlmProviderCatalogSnapshot();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a reset replaces the catalog, which must then load again
  useEffect(() => {
    if (providerId?.trim()) quietly(ensureLlmProviderCatalogLoaded);
  }, [providerId, catalog]);
  return useMemo(() => getLlmProviderIdentity(providerId, catalog), [providerId, catalog]);
}
