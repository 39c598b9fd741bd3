/** Caps a map or a set at `limit` entries by deleting those that were inserted first. */
export function dropOldest<Key>(entries: Map<Key, unknown> | Set<Key>, limit: number): void {
  for (const oldest of entries.keys()) {
    if (entries.size <= limit) break;
    entries.delete(oldest);
  }
}
