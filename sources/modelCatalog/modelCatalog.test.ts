/*
 * Checks the tolerant lookup, the merging of metadata and the batching of price requests. The
 * catalog is module-wide and keeps its entries from test to test, so each test uses its own ids;
 * only the price resolver and the timers are reset.
 */
import { afterEach, expect, test, vi } from "vitest";
import {
  isSelectableChatModel,
  lookupModelCatalog,
  registerModelCatalogEntry,
} from "./modelCatalog";
import { requestModelPrice, setModelPriceResolver } from "./modelPrices";

afterEach(() => {
  setModelPriceResolver(null);
  vi.useRealTimers();
});

test.each([
  ["Vendor/Base-4o", 1],
  ["base-4o", 1],
  ["other/base-4o-2024-08-06", 1],
  ["base-4o-2024-08-06.preview", 1],
  ["BASE 4o", 1],
  ["second/base-4o", 2],
  ["base-4o-mini", undefined],
  ["base-4o-20240806", undefined],
])("%s finds the entry with context window %s", (query, contextWindow) => {
  // Both keys shorten to "base-4o", and the one registered first wins such a tie, hence 1.
  // "second/base-4o" gives 2 because an exact key is found before any matching.
  registerModelCatalogEntry("vendor/base-4o", { contextWindow: 1 });
  registerModelCatalogEntry("second/base-4o", { contextWindow: 2 });
  expect(lookupModelCatalog(query)?.contextWindow).toBe(contextWindow);
});

test("a remembered miss is searched again after a registration", () => {
  // This miss is stored as null, and the registration must clear it or the next lookup would
  // repeat it.
  expect(lookupModelCatalog("x/late")).toBeNull();
  registerModelCatalogEntry("late", {
    deprecationDate: "2025-01-31T00:00:00Z",
    maxOutput: Number.NaN,
  });
  expect(lookupModelCatalog("x/late")).toEqual({ deprecationDate: "2025-01-31" });
});

test("unavailable metadata wipes the entry and makes the model selectable", () => {
  registerModelCatalogEntry("painter", { modality: "image", inputPricePerMTok: 3 });
  // A blank modality is dropped, which leaves nothing to merge, so "image" stays.
  registerModelCatalogEntry("painter", { modality: " " });
  expect(isSelectableChatModel("painter")).toBe(false);
  registerModelCatalogEntry("painter", { metadataAvailable: false, maxOutput: 9 });
  expect(lookupModelCatalog("painter")).toEqual({ metadataAvailable: false });
  expect(isSelectableChatModel("painter")).toBe(true);
});

test("price requests are batched, and repeated only a minute after a failure", async () => {
  vi.useFakeTimers();
  const resolver = vi.fn().mockRejectedValueOnce(new Error("offline"));
  resolver.mockResolvedValue({ priced: { inputPricePerMTok: 2, outputPricePerMTok: null } });
  setModelPriceResolver(resolver);
  const requestAndWait = async (milliseconds: number) => {
    // The first two ids share one key. "constructor" is a name every plain object inherits, so the
    // answer must not seem to contain it.
    for (const id of ["Priced", "priced ", "constructor"]) requestModelPrice(id);
    await vi.advanceTimersByTimeAsync(milliseconds);
  };

  await requestAndWait(30);
  // This round starts 30 ms after the first and adds no call; the next starts at 60,030 ms and
  // does.
  await requestAndWait(60_000);
  expect(resolver.mock.calls).toEqual([[["priced", "constructor"]]]);
  await requestAndWait(30);
  await requestAndWait(120_000);
  expect(resolver).toHaveBeenCalledTimes(2);
  expect(lookupModelCatalog("priced")).toEqual({ metadataAvailable: true, inputPricePerMTok: 2 });
  expect(lookupModelCatalog("constructor")).toBeNull();
});
