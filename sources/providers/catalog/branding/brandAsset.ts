/** Hands a provider family's artwork to views, once both of its files are verified. */
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { useEffect, useState } from "react";
import type { LlmProviderCatalog, ProviderFamily } from "../catalogTypes";
import { getLlmProviderIdentity, useLlmProviderCatalogSnapshot } from "../llmProviderIdentity";
import { currentArtworkScope, loadVerifiedArtwork } from "./artworkLoader";

export interface LlmProviderBrandAsset {
  readonly family: ProviderFamily;
  /** The colour image: a data address once verified, the declared address before. */
  readonly source: { readonly uri: string };
  readonly colorPngUrl: string;
  /** Third-party markup: render it only through `SvgPicture`. Null until verified. */
  readonly monochromeSvgXml: string | null;
  readonly accentColor: string;
}

/** The unverified asset, which is not for rendering. A given family is used without a lookup. */
export function getLlmProviderBrandAsset(
  providerId: string | null | undefined,
  family?: ProviderFamily | null,
  catalog?: LlmProviderCatalog,
): LlmProviderBrandAsset | null {
  const found = family ?? getLlmProviderIdentity(providerId, catalog)?.family;
  return found ? brandAsset(found, found.branding.colorPng.url, null) : null;
}

/** Null while the artwork loads, and when either file fails a check. */
export function useLlmProviderBrandAsset(
  providerId: string | null | undefined,
  givenFamily?: ProviderFamily | null,
): LlmProviderBrandAsset | null {
  const catalog = useLlmProviderCatalogSnapshot();
  const family = getLlmProviderBrandAsset(providerId, givenFamily, catalog)?.family;
  const [scope] = useState(currentArtworkScope);
  const [verified, setVerified] = useState<LlmProviderBrandAsset | null>(null);

  // Every catalog load makes new family records; the key keeps the artwork on screen across them.
  const key = family && artworkKey(family);
  const latestFamily = useLatest(family);
  useEffect(() => {
    if (!key || !latestFamily.current) return;
    let isCurrent = true;
    void loadBrandAsset(latestFamily.current, scope).then((asset) => {
      if (isCurrent) setVerified(asset);
    });
    return () => {
      isCurrent = false;
    };
  }, [key, scope, latestFamily]);

  return verified && artworkKey(verified.family) === key ? verified : null;
}

async function loadBrandAsset(
  family: ProviderFamily,
  scope: string,
): Promise<LlmProviderBrandAsset | null> {
  const { extensionId, branding } = family;
  try {
    const [colorUri, svg] = await Promise.all([
      loadVerifiedArtwork(extensionId, branding.colorPng, scope),
      loadVerifiedArtwork(extensionId, branding.monochromeSvg, scope),
    ]);
    return brandAsset(family, colorUri, svg);
  } catch {
    // The marks show their fallback.
    return null;
  }
}

function brandAsset(
  family: ProviderFamily,
  uri: string,
  monochromeSvgXml: string | null,
): LlmProviderBrandAsset {
  return {
    family,
    source: { uri },
    colorPngUrl: uri,
    monochromeSvgXml,
    accentColor: family.branding.accentColor,
  };
}

function artworkKey({ id, label, branding }: ProviderFamily): string {
  return JSON.stringify([
    id,
    label,
    branding.accentColor,
    branding.colorPng.digest,
    branding.monochromeSvg.digest,
  ]);
}
