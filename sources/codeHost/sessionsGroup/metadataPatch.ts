/*
 * Builds a session's next metadata from the stored object and a patch, leaving both inputs
 * unchanged. The merge goes three levels deep, from the top-level fields to `zodaConfig` to its
 * `experimentOverrides`, and each level treats null in its own way.
 */
import { asRecord, isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";

const EXPERIMENTS = ["contextualSuggestions", "projectIdeas", "quickChoice"] as const;

/** A patch replaces whole top-level fields, except `zodaConfig`, which is merged key by key. */
export function applyMetadataPatch(
  stored: UnknownRecord | null | undefined,
  patch: UnknownRecord,
): UnknownRecord {
  const metadata = { ...stored, ...patch };
  if (!isRecord(patch.zodaConfig)) return metadata;
  return {
    ...metadata,
    zodaConfig: mergeZodaConfig(asRecord(stored?.zodaConfig), patch.zodaConfig),
  };
}

function mergeZodaConfig(stored: UnknownRecord, patch: UnknownRecord): UnknownRecord {
  const config: Record<string, unknown> = { ...stored, ...patch };
  if (isRecord(patch.experimentOverrides)) {
    config.experimentOverrides = mergeExperimentOverrides(
      asRecord(stored.experimentOverrides),
      patch.experimentOverrides,
    );
  }
  // A null `piGrant` removes the key; other top-level config keys keep a patched null as their
  // value.
  if (patch.piGrant === null) delete config.piGrant;
  return config;
}

/** A null in the patch removes an override; a stored null stays. */
function mergeExperimentOverrides(stored: UnknownRecord, patch: UnknownRecord): UnknownRecord {
  const overrides: Record<string, boolean | null> = {};
  for (const name of EXPERIMENTS) {
    const isPatched = Object.hasOwn(patch, name);
    const value = isPatched ? patch[name] : stored[name];
    // Patched values other than booleans also remove the override: stored `{ quickChoice: true }`
    // with patch `{ quickChoice: null }` gives `{}`.
    if (typeof value === "boolean" || (value === null && !isPatched)) overrides[name] = value;
  }
  return overrides;
}
