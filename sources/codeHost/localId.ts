/** The id of a record that only a local-only host's store will ever hold. */
export function localRecordId(prefix: string): string {
  return `${prefix}-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;
}
