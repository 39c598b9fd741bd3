/** Wraps the leaf `levels` times. */
export function nested(levels: number, wrap: (inner: object) => object, leaf: object = {}): object {
  let value = leaf;
  for (let level = 0; level < levels; level += 1) value = wrap(value);
  return value;
}

function cyclic(): object {
  const node = { type: "object", properties: {} };
  node.properties = { left: node, right: node };
  return node;
}

export const UNSERIALIZABLE_VALUES: readonly (readonly [name: string, value: object])[] = [
  ["a cyclic value", cyclic()],
  // Some engines write any depth as JSON, but none writes a BigInt.
  [
    "a very deep value",
    nested(100_000, (inner) => ({ type: "object", items: inner }), { const: 1n }),
  ],
  ["a BigInt", { type: "object", const: 1n }],
];
