/** Map changes that leave the given map untouched. */

export function withEntry<Value>(
  map: ReadonlyMap<string, Value>,
  key: string,
  value: Value,
): ReadonlyMap<string, Value> {
  return new Map(map).set(key, value);
}

/** Always a new map, even when the key is absent. */
export function withoutEntry<Value>(
  map: ReadonlyMap<string, Value>,
  key: string,
): ReadonlyMap<string, Value> {
  const next = new Map(map);
  next.delete(key);
  return next;
}

/** The same map when every entry is kept. */
export function filterEntries<Value>(
  map: ReadonlyMap<string, Value>,
  keep: (key: string) => boolean,
): ReadonlyMap<string, Value> {
  const kept = [...map].filter(([key]) => keep(key));
  return kept.length === map.size ? map : new Map(kept);
}

/** A copy of `base` with each row merged into the record that `held` has for its id. */
export function mergeRows<Value, Row extends { readonly id: string }>(
  base: ReadonlyMap<string, Value> | null,
  rows: readonly Row[],
  merge: (held: Value | undefined, row: Row) => Value,
  held: ReadonlyMap<string, Value> | null = null,
): ReadonlyMap<string, Value> {
  const next = new Map(base);
  for (const row of rows) next.set(row.id, merge(next.get(row.id) ?? held?.get(row.id), row));
  return next;
}
