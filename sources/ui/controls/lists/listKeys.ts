/** A key for each item of a list: its name, and its place as well where an item before it has that name. */
export function listKeys(names: readonly string[]): string[] {
  const seen = new Set<string>();
  return names.map((name, place) => {
    const isTaken = seen.has(name);
    seen.add(name);
    return isTaken ? `${place}:${name}` : `:${name}`;
  });
}
