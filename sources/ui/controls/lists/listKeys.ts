/** Unique React keys for a list of names; a repeated name is prefixed with its index. */
export function listKeys(names: readonly string[]): string[] {
  const seen = new Set<string>();
  return names.map((name, place) => {
    const isTaken = seen.has(name);
    seen.add(name);
    return isTaken ? `${place}:${name}` : `:${name}`;
  });
}
