// Decides which products this build and host offer, and which routes are therefore available.

import { lookUp, ownValue } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { PRODUCT_MANIFEST, type ProductAvailability, type ProductProfile } from "./productManifest";

export type { ProductAvailability, ProductProfile };

/** "lines" is a view of Intelligence and follows its flag; "marketplace" is never available. */
export type ShellProduct = keyof ProductAvailability | "lines" | "marketplace";

/** The fields of a canonical route that the policy needs. */
export interface ProductRoute {
  readonly type: string;
  readonly section?: string | null;
  readonly workItemId?: string | null;
}

export function resolveProductAvailability(profileName?: string | null): {
  readonly profile: ProductProfile;
  readonly products: ProductAvailability;
} {
  const { defaultProfile, profiles } = PRODUCT_MANIFEST.availability;
  const profile = profileName || defaultProfile;
  const products = lookUp<ProductAvailability>(profiles, profile);
  if (!products) {
    throw new Error(
      `Unknown EXPO_PUBLIC_ZANVO_PRODUCT_PROFILE '${profile}'. Use release, stable or development.`,
    );
  }
  return { profile: profile as ProductProfile, products: Object.freeze({ ...products }) };
}

/** A phone offers Zoda and Shift at most. */
export function applyHostProductPolicy(
  products: ProductAvailability,
  hostPlatform: string,
): ProductAvailability {
  if (hostPlatform !== "android" && hostPlatform !== "ios") return products;
  return Object.freeze({
    zoda: products.zoda,
    intelligence: false,
    flow: false,
    shift: products.shift,
    studio: false,
  });
}

const inEffect = resolveProductAvailability(buildSettings.productProfile);

export const PRODUCT_PROFILE = inEffect.profile;
export const PRODUCT_AVAILABILITY = applyHostProductPolicy(
  inEffect.products,
  clientTarget() === "phone" ? "android" : clientTarget(),
);

export function isProductAvailable(product: ShellProduct): boolean {
  const flag = product === "lines" ? "intelligence" : product;
  return ownValue(PRODUCT_AVAILABILITY, flag) === true;
}

/** The products that the shell offers, in display order. */
export function offeredShellProducts(shell: {
  readonly embeddedTarget: boolean;
  /** Alone enables Intelligence and its Lines view, regardless of this build's availability. */
  readonly projectIntelligence: boolean;
  readonly flowReady: boolean;
}): readonly ShellProduct[] {
  if (shell.embeddedTarget) return ["zoda"];
  const offered: ShellProduct[] = ["zoda"];
  if (shell.projectIntelligence) offered.push("intelligence", "lines");
  if (shell.flowReady && isProductAvailable("flow")) offered.push("flow");
  if (isProductAvailable("shift")) offered.push("shift");
  if (isProductAvailable("studio")) offered.push("studio");
  return offered;
}

export function routeProduct(route: ProductRoute | null): ShellProduct {
  switch (route?.type) {
    case "shift":
    case "studio":
    case "flow":
    case "lines":
    case "marketplace":
      return route.type;
    case "develop":
    case "intelligence":
      return "intelligence";
    case "project":
      return route.section === "intelligence" ? "intelligence" : "zoda";
    case "workspace-new-session":
      return route.workItemId ? "intelligence" : "zoda";
    default:
      return "zoda";
  }
}

export function isCanonicalRouteProductAvailable(
  route: ProductRoute | null,
  offered: readonly ShellProduct[],
): boolean {
  return route !== null && offered.includes(routeProduct(route));
}

/** Only the workflow designer's two exact paths can be unavailable, not their sub-paths. */
export function isProductPathAvailable(
  path: string,
  availability: ProductAvailability = PRODUCT_AVAILABILITY,
): boolean {
  const location = withoutTrailingSlashes(path.split(/[?#]/, 1).join(""));
  if (location === "/demo/workflow-designer") return false;
  if (location === "/workflow-creator") return availability.flow === true;
  return true;
}
