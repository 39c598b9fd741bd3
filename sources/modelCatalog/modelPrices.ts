/** Batches price lookups and writes their results into the model catalog. */
import { lookUp } from "@zanvo/zoda/lib/records";
import { type ModelNumbers, modelCatalogKey, registerModelCatalogEntry } from "./modelCatalog";

export type ModelPriceRecord = { readonly [Field in keyof ModelNumbers]: number | null };

/** Maps each catalog key to its prices, or to null when none are known. */
export type ModelPriceResolver = (
  keys: readonly string[],
) => Promise<Readonly<Record<string, ModelPriceRecord | null>>>;

const BATCH_DELAY_MS = 30;
const RETRY_AFTER_FAILURE_MS = 60_000;

let resolver: ModelPriceResolver | null = null;
const requestedKeys = new Set<string>();
let pendingBatch: string[] = [];

export function setModelPriceResolver(next: ModelPriceResolver | null): void {
  resolver = next;
}

/** The prices arrive later as a catalog entry. A model is requested once, unless the lookup fails. */
export function requestModelPrice(modelId: string | null | undefined): void {
  const key = modelCatalogKey(modelId);
  if (!key || !resolver || requestedKeys.has(key)) return;
  requestedKeys.add(key);
  pendingBatch.push(key);
  if (pendingBatch.length === 1) setTimeout(flushPriceRequests, BATCH_DELAY_MS);
}

async function flushPriceRequests(): Promise<void> {
  const batch = pendingBatch;
  pendingBatch = [];
  if (!resolver) return;
  try {
    const prices = await resolver(batch);
    for (const key of batch) {
      const record = lookUp(prices, key);
      if (record) registerModelCatalogEntry(key, { ...record, metadataAvailable: true });
    }
  } catch {
    setTimeout(() => {
      for (const key of batch) requestedKeys.delete(key);
    }, RETRY_AFTER_FAILURE_MS);
  }
}
