/** A short token count such as "950", "1.2k" or "2.5M"; null unless it is a positive number. */
export function formatTokens(value: unknown): string | null {
  if (typeof value !== "number" || !Number.isFinite(value) || value <= 0) return null;
  if (value < 1000) return String(Math.round(value));
  if (value >= 1_000_000) return `${(value / 1_000_000).toFixed(1)}M`;
  const thousands = value / 1000;
  return `${thousands < 10 ? thousands.toFixed(1) : Math.round(thousands)}k`;
}
