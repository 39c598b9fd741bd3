/** Lists the models of one integration account, which also tests that its credentials work. */
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { asRecord, isOneOf, nullableString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { requestOk } from "@zanvo/zoda/server/requests";
import {
  normalizeZodaSessionModelOptions,
  type ZodaSessionModelOption,
} from "@zanvo/zoda/zodaSessions/models/modelOptions";
import { MODEL_PROBE_FAILURE_KINDS, type ModelProbeOutcome, recordModelProbe } from "./modelProbes";

interface ModelListingFailure extends ModelProbeOutcome {
  readonly ok: false;
  readonly models: readonly [];
  readonly error: string;
  readonly detail: string;
}

interface ModelListing {
  readonly ok: true;
  /** The ids of `modelOptions`, in the same order. */
  readonly models: readonly string[];
  readonly modelOptions: readonly ZodaSessionModelOption[];
  readonly cached?: boolean;
  readonly degraded?: boolean;
  readonly providerStatus: unknown;
  readonly detail?: string;
}

export type LlmAccountModelsResult = ModelListing | ModelListingFailure;

export interface ModelProbeOptions {
  /** Without it the result may be five minutes old. Set it for a test that the user asked for. */
  readonly refresh?: boolean;
}

/** A failed request is a result, not an error. Either way it is recorded as the account's probe. */
export async function probeLlmAccountModels(
  integrationAccountId: string,
  options: ModelProbeOptions = {},
): Promise<LlmAccountModelsResult> {
  const result = await requestLlmAccountModels(integrationAccountId, options);
  recordModelProbe(integrationAccountId, result);
  return result;
}

async function requestLlmAccountModels(
  integrationAccountId: string,
  { refresh }: ModelProbeOptions,
): Promise<LlmAccountModelsResult> {
  const query = new URLSearchParams({ integration_account_id: integrationAccountId });
  if (refresh) query.set("refresh", "true");
  let response: Response;
  try {
    response = await requestOk(`/v1/llm/models?${query}`);
  } catch (error) {
    return { ok: false, models: [], error: "request_failed", detail: messageOf(error) };
  }
  const body = asRecord(await response.json().catch(() => null));
  return response.ok ? readListing(body) : readFailure(body, response);
}

function readListing({
  catalogModels,
  models,
  cached,
  degraded,
  providerStatus,
  detail,
}: UnknownRecord): ModelListing {
  // Normalising also enters each model's metadata in the model catalog, which is all this list is for.
  normalizeZodaSessionModelOptions(catalogModels);
  const modelOptions = normalizeZodaSessionModelOptions(models);
  return {
    ok: true,
    models: modelOptions.map(({ id }) => id),
    modelOptions,
    providerStatus,
    ...(typeof cached === "boolean" && { cached }),
    ...(typeof degraded === "boolean" && { degraded }),
    ...(typeof detail === "string" && { detail }),
  };
}

function readFailure(
  { error, detail, kind, upstreamStatus }: UnknownRecord,
  { status, statusText }: Response,
): ModelListingFailure {
  return {
    ok: false,
    models: [],
    error: nullableString(error) ?? `http_${status}`,
    detail: nullableString(detail) ?? statusText,
    ...(isOneOf(MODEL_PROBE_FAILURE_KINDS, kind) && { kind }),
    ...(typeof upstreamStatus === "number" && { upstreamStatus }),
  };
}
