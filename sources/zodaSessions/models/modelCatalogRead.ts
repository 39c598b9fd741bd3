/** Fetches the models that a machine can use, and their prices. */
import { zanvoZodaFetch } from "@zanvo/zoda/host/http";
import {
  resolveTargetRuntimeForMachine,
  TARGET_OPERATION_LLM_MODELS,
} from "@zanvo/zoda/host/targetOperations";
import { asRecord, isFilledText, isFiniteNumber, ownValue } from "@zanvo/zoda/lib/records";
import { MODEL_NUMBER_FIELDS } from "@zanvo/zoda/modelCatalog/modelCatalog";
import { type ModelPriceRecord, setModelPriceResolver } from "@zanvo/zoda/modelCatalog/modelPrices";
import { requestQuery } from "@zanvo/zoda/server/requestPath";
import { readSettled } from "@zanvo/zoda/sync/settledReads";
import { throwIfSetupRequired } from "@zanvo/zoda/zoda/setupRequired";
import { failureCode, readBodyRecord } from "../responses";
import { normalizeZodaSessionModelOptions, type ZodaSessionModelOption } from "./modelOptions";

type MaybeId = string | null | undefined;

export interface ZodaSessionModelCatalog {
  readonly models: ZodaSessionModelOption[];
  /** The server could only serve an older list. */
  readonly stale: boolean;
}

/**
 * Asks the machine's own runtime when a machine is named and that runtime can list models;
 * otherwise it asks the server. Both answers pass through the same normalization, so callers see
 * one shape. A runtime's list is reported as not stale.
 */
export async function readZodaSessionModelCatalog(
  machineId?: MaybeId,
  integrationAccountId?: MaybeId,
  refresh = false,
): Promise<ZodaSessionModelCatalog> {
  const runtime = await resolveTargetRuntimeForMachine(machineId, TARGET_OPERATION_LLM_MODELS);
  if (machineId && runtime?.listModels) {
    const entries = await runtime.listModels(machineId, integrationAccountId ?? null);
    return { models: normalizeZodaSessionModelOptions(entries), stale: false };
  }

  // The query is also part of the cache key, so each combination of machine and account has its
  // own entry. A refresh has a different key and leaves the plain entry as it was.
  const query = requestQuery({
    machine_id: machineId,
    integration_account_id: integrationAccountId,
    refresh: refresh ? "true" : null,
  });
  const { ok, status, body } = await readSettled(
    "llm",
    `listModels:${query}`,
    () => fetchModelList(query),
    { shouldCache: (response) => response.ok && !refresh },
  );
  if (!ok) {
    const { error, message } = body;
    // Only this error code shows the server's own sentence. For others the message is ignored in
    // favour of failureCode.
    const explained = error === "managed_provider_owner_offline" && isFilledText(message);
    throw new Error(explained ? message : failureCode(status, body));
  }
  // This list is only registered, and first: the catalog decides which models are chat models.
  normalizeZodaSessionModelOptions(body.catalogModels);
  return { models: normalizeZodaSessionModelOptions(body.models), stale: body.stale === true };
}

/**
 * Returns plain data and not the Response, whose body can be read only once, so a cached answer
 * can serve several callers. Required setup throws here and never becomes a result.
 */
async function fetchModelList(query: string) {
  const response = await zanvoZodaFetch(`/v1/llm/models${query}`);
  await throwIfSetupRequired(response);
  return { ok: response.ok, status: response.status, body: await readBodyRecord(response) };
}

export async function listZodaSessionModelOptions(
  machineId?: MaybeId,
  integrationAccountId?: MaybeId,
): Promise<ZodaSessionModelOption[]> {
  return (await readZodaSessionModelCatalog(machineId, integrationAccountId)).models;
}

export async function listZodaSessionModels(
  machineId?: MaybeId,
  integrationAccountId?: MaybeId,
): Promise<string[]> {
  return (await listZodaSessionModelOptions(machineId, integrationAccountId)).map(({ id }) => id);
}

/**
 * The result has an entry for each requested id, with null where no usable price came back. The
 * ids are sent as a repeated parameter: two ids a and b give `ids=a&ids=b`.
 */
export async function fetchModelPrices(
  ids: readonly string[],
): Promise<Record<string, ModelPriceRecord | null>> {
  const query = new URLSearchParams(ids.map((id) => ["ids", id]));
  const response = await zanvoZodaFetch(`/v1/llm/model-prices?${query}`);
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  const models = asRecord((await readBodyRecord(response)).models);
  // Reads own properties only, so an id such as "constructor" cannot pick up an inherited member.
  return Object.fromEntries(ids.map((id) => [id, readPrices(ownValue(models, id))]));
}

/** Null unless both the input and the output price are known. */
function readPrices(value: unknown): ModelPriceRecord | null {
  const prices: ModelPriceRecord = Object.fromEntries(
    MODEL_NUMBER_FIELDS.map((field) => {
      const number = asRecord(value)[field];
      // Zero is a valid price, as for a free model. A negative or non-numeric value becomes null
      // for that field alone.
      return [field, isFiniteNumber(number) && number >= 0 ? number : null];
    }),
  );
  return prices.inputPricePerMTok === null || prices.outputPricePerMTok === null ? null : prices;
}

// Runs when the module loads: price requests made through requestModelPrice are answered by
// fetchModelPrices only after something has imported this module.
setModelPriceResolver(fetchModelPrices);
