/** A failure's text for the log, without addresses and tokens: the hub's token travels in its address. */
export function diagnosticText(failure: unknown): string {
  const text = failure instanceof Error ? failure.message : String(failure);
  return text
    .replace(/[a-z][a-z0-9+.-]*:\/\/\S+/gi, "[url redacted]")
    .replace(/\b[\w-]{24,}\b/g, "[redacted]")
    .slice(0, 240);
}
