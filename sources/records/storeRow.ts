/**
 * A partial record that the store merges into the one it holds. A field that is `undefined` counts
 * as absent, null is a value, and a null `updatedAt` keeps the held time.
 */
export type StoreRow<Whole> = Partial<Omit<Whole, "id" | "updatedAt">> & {
  readonly id: string;
  readonly updatedAt?: number | null;
};
