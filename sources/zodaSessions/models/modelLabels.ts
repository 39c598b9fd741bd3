/** Readable names for model ids and providers. */
import { capitalized, collapseWhitespace } from "@zanvo/zoda/lib/text";

type MaybeText = string | null | undefined;

/**
 * The first match wins, so the order matters for an id that fits several patterns: one containing
 * both "google" and "claude" counts as Anthropic.
 */
const KNOWN_PROVIDERS = [
  [/anthropic|claude/i, "Anthropic"],
  [/gemini|google/i, "Gemini"],
  [/openai|gpt/i, "OpenAI"],
] as const;

/** "claude-opus-4-6" becomes "Claude Opus 4.6", and "gpt-4o-mini" becomes "GPT-4o mini". */
export function prettifyModelLabel(modelId: string): string {
  const id = modelId.trim();

  const [, family, claudeRest] = /^claude-([a-z]+)-(.+)$/i.exec(id) ?? [];
  if (family && claudeRest) {
    // Up to two short numbers form the version, and everything else keeps its order behind it.
    // "claude-sonnet-4-20250514" gives version "4" and suffix "20250514", hence "Claude Sonnet 4
    // 20250514".
    const version: string[] = [];
    const suffix: string[] = [];
    for (const part of claudeRest.split("-")) {
      // Longer numbers are dates.
      (/^\d{1,2}$/.test(part) && version.length < 2 ? version : suffix).push(part);
    }
    // Without any short number the version is an empty text, which the filter removes so that no
    // double space appears.
    return ["Claude", capitalized(family), version.join("."), ...suffix].filter(Boolean).join(" ");
  }

  const [, gptVersion] = /^gpt-([a-z0-9.]+(?:-.+)?)$/i.exec(id) ?? [];
  if (gptVersion) return `GPT-${gptVersion.replaceAll("-", " ")}`;

  const [, geminiRest] = /^gemini-(.+)$/i.exec(id) ?? [];
  if (geminiRest) return ["Gemini", ...geminiRest.split("-").map(capitalized)].join(" ");

  return capitalized(id).replaceAll("-", " ");
}

/** The provider's name without notes on how it is signed in to. */
export function providerDisplayLabel(
  providerId: MaybeText,
  providerLabel?: MaybeText,
): string | null {
  // Only the id is matched, not the label. A known provider therefore gets its fixed name even
  // when the server sends a longer label.
  const known = KNOWN_PROVIDERS.find(([pattern]) => pattern.test(providerId ?? ""));
  if (known) return known[1];
  const label = collapseWhitespace((providerLabel ?? providerId ?? "").replace(/\([^)]*\)/g, " "));
  return label.replace(/ using api key\b/i, "").replace(/ oauth\b/i, "") || null;
}

/**
 * A blank value counts as missing and falls back to the id. With id "gpt-4o" and provider "openai"
 * the result is "OpenAI > GPT-4o".
 */
export function modelOptionDisplayName(
  zoda: string,
  value?: MaybeText,
  providerId?: MaybeText,
  providerLabel?: MaybeText,
): string {
  const label = value?.trim() || prettifyModelLabel(zoda);
  return withProvider(providerDisplayLabel(providerId, providerLabel), label);
}

export function withProvider(providerLabel: MaybeText, modelLabel: string): string {
  return providerLabel ? `${providerLabel} > ${modelLabel}` : modelLabel;
}
