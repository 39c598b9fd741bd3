/*
 * Checks the path of model data from a raw server or runtime answer to normalized options, the
 * shared model catalog and the price lookup. Each host test installs a fake host and then calls
 * the public readers, so routing, caching and error texts are exercised together. Settled reads
 * are shared between tests and are therefore cleared before each one. Importing modelCatalogRead
 * also matters in itself, because loading it connects the price fetcher that the last test depends
 * on.
 */
import { lookupModelCatalog } from "@zanvo/zoda/modelCatalog/modelCatalog";
import { requestModelPrice } from "@zanvo/zoda/modelCatalog/modelPrices";
import { invalidateSettledReads } from "@zanvo/zoda/sync/settledReads";
import { beforeEach, expect, test, vi } from "vitest";
import { respondWith, setEmbeddedHost, setRecordingHost } from "../testing/launchHost";
import {
  fetchModelPrices,
  listZodaSessionModels,
  readZodaSessionModelCatalog,
} from "./modelCatalogRead";
import {
  normalizeZodaSessionModelOptions,
  zodaSessionModelOptionToMetadataOption,
} from "./modelOptions";

beforeEach(() => invalidateSettledReads());

test("entries are read in any spelling, once for each provider", () => {
  // The second "m-1" entry repeats "M-1" of provider "a" in another case and is dropped, while the
  // same id under provider "b" stays. The blank text, null and the empty object have no id and
  // vanish.
  const options = normalizeZodaSessionModelOptions([
    " o3-mini ",
    { name: "M-1", display_name: "One", provider: "a", reasoningCapabilities: null },
    { id: "m-1", provider_id: "a" },
    {
      zoda: "m-1",
      value: "m-1",
      family: "b",
      reasoningCapabilities: { supportedEffortLevels: ["low", "low"] },
    },
    {
      id: "m-2",
      available: true,
      reasoningCapabilities: { supportedEffortLevels: ["low", "odd"] },
    },
    " ",
    null,
    {},
  ]);
  // Null capabilities become an empty object, repeated levels collapse to one, and the unfamiliar
  // level "odd" survives.
  expect(options.map(zodaSessionModelOptionToMetadataOption)).toEqual(
    [
      { zoda: "o3-mini", value: "O3 mini" },
      { zoda: "M-1", value: "One", providerId: "a", reasoningCapabilities: {} },
      {
        zoda: "m-1",
        value: "M 1",
        providerId: "b",
        reasoningCapabilities: { supportedEffortLevels: ["low"] },
      },
      {
        zoda: "m-2",
        value: "M 2",
        reasoningCapabilities: { supportedEffortLevels: ["low", "odd"] },
      },
    ].map((option) => ({ ...option, description: null })),
  );
});

test("the catalog list decides what is a chat model, and only plain reads are cached", async () => {
  const { requests } = setRecordingHost(
    respondWith(200, {
      models: ["talker", "painter", { id: "embedder", modality: "embedding" }],
      catalogModels: [
        { id: "painter", modality: "image" },
        { id: "unlisted", contextWindow: 9 },
      ],
    }),
  );
  // The first plain read is fetched and the second comes from the cache, while both refreshes are
  // fetched: three requests for four reads.
  for (const refresh of [false, false, true, true])
    await readZodaSessionModelCatalog("m1", null, refresh);
  // Answered from the cached plain read, so it adds no request. "painter" is missing because only
  // the catalog list says that it makes images.
  expect(await listZodaSessionModels("m1")).toEqual(["talker"]);
  // An entry that appears only in catalogModels still reaches the catalog, although it is not
  // offered as a model.
  expect(lookupModelCatalog("unlisted")).toEqual({ contextWindow: 9 });
  expect(requests.map(({ path }) => path.replace("/v1/llm/models?machine_id=m1", ""))).toEqual([
    "",
    "&refresh=true",
    "&refresh=true",
  ]);
});

test.each([
  [
    503,
    { error: "managed_provider_owner_offline", message: "Its owner is offline." },
    "Its owner is offline.",
  ],
  [503, { error: "other", message: "Ignored" }, /^other$/],
  [409, { error: "setup_required" }, "Setup required: LLM credentials"],
])("the failure %i %j is not cached", async (status, body, message) => {
  // The failing host is then replaced by a working one. Had the failure been cached, the second
  // read would reject again and not give an empty list.
  setRecordingHost(respondWith(status, body));
  await expect(listZodaSessionModels()).rejects.toThrow(message);
  setRecordingHost(respondWith(200));
  expect(await listZodaSessionModels()).toEqual([]);
});

test("an embedded runtime lists its own machine's models", async () => {
  setEmbeddedHost({ listModels: async () => ["on-device"] });
  expect(await listZodaSessionModels("phone")).toEqual(["on-device"]);
});

test("prices need a valid input and output price, and reach the catalog", async () => {
  // An invalid cache price only blanks that field, while an invalid input price discards the whole
  // record. The id "constructor" shows that names inherited from Object.prototype do not count as
  // prices.
  const priced = { inputPricePerMTok: 1, outputPricePerMTok: 2, cacheReadPricePerMTok: -1 };
  setRecordingHost(
    respondWith(200, { models: { priced, negative: { ...priced, inputPricePerMTok: -1 } } }),
  );
  expect(await fetchModelPrices(["priced", "negative", "constructor"])).toMatchObject({
    priced: { inputPricePerMTok: 1, cacheReadPricePerMTok: null },
    negative: null,
    constructor: null,
  });
  // The request returns before the price has arrived, so the catalog is polled for up to five
  // seconds.
  requestModelPrice("priced");
  await vi.waitFor(() => expect(lookupModelCatalog("priced")?.outputPricePerMTok).toBe(2), 5000);
});
