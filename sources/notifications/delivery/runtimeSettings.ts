/** Which settings areas the code host's runtime offers. */
import { isProductAvailable } from "@zanvo/zoda/desktop/productPolicy";
import { getOptionalDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";

/**
 * The default host stands in only when the argument is left out; an explicit null stays null and
 * gives false.
 */
export function canUseRuntimeSettings(
  feature: string,
  host: ZanvoZodaHost | null = getOptionalDefaultZanvoZodaHost(),
): boolean {
  if (feature === "projectIntelligence" && !isProductAvailable("intelligence")) return false;
  if (feature === "workflowRuns" && !isProductAvailable("flow")) return false;
  if (!host) return false;
  // Once a host has runtimeSettings, these alone decide: a capability that is absent counts as
  // false, and targetRuntime is not asked.
  if (host.runtimeSettings) return host.runtimeSettings.capabilities[feature] === true;
  // A host with neither object offers whatever passed the product checks.
  return !host.targetRuntime || host.targetRuntime.settingsCapabilities?.[feature] === true;
}

export function runtimeSettingsLabel(): string {
  const host = getOptionalDefaultZanvoZodaHost();
  return (
    host?.runtimeSettings?.label ?? host?.targetRuntime?.embeddedTarget?.label ?? "this runtime"
  );
}
