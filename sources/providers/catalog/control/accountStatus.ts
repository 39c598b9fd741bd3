/** The plan, quotas and balances of one connected provider account. */
import { asRecord, definedFields, isFilledText } from "@zanvo/zoda/lib/records";
import { filledText, finiteNumber, jsonObject } from "@zanvo/zoda/lib/schemas";
import { collapseWhitespace } from "@zanvo/zoda/lib/text";
import * as v from "valibot";

const MAXIMUM_TEXT_LENGTH = 240;

/** Error pages, request dumps and API keys, which a provider's error text sometimes echoes. */
const LEAK =
  /<!doctype|<(?:html|body)\b|(?:authorization|cookie)\s*:|bearer\s|\bsk-[\w-]{8}|\bAIza[\w-]{20}/i;

/** An optional member that breaks its rule is dropped rather than failing the response. */
function lenient<Schema extends v.GenericSchema>(schema: Schema) {
  return v.optional(v.fallback(v.optional(schema), undefined));
}

const optionalText = lenient(filledText);
const optionalNumber = lenient(finiteNumber);
const optionalPercent = lenient(v.pipe(finiteNumber, v.minValue(0), v.maxValue(100)));

const limitSchema = v.object({
  id: v.string(),
  label: v.string(),
  unit: optionalText,
  used: optionalNumber,
  limit: optionalNumber,
  remaining: optionalNumber,
  usedPercent: optionalPercent,
  remainingPercent: optionalPercent,
  resetsAt: optionalText,
  windowSeconds: optionalNumber,
  modelIds: lenient(
    v.pipe(
      v.array(v.unknown()),
      v.transform((ids) => ids.filter((id) => typeof id === "string")),
    ),
  ),
  poolId: optionalText,
  isUnlimited: lenient(v.boolean()),
});

const moneySchema = v.object({
  id: v.string(),
  label: v.string(),
  kind: v.string(),
  amount: optionalNumber,
  currency: optionalText,
  limit: optionalNumber,
  used: optionalNumber,
  resetsAt: optionalText,
});

const statusSchema = v.object({
  status: v.picklist([
    "ok",
    "unsupported",
    "not-authorized",
    "additional-auth-required",
    "unavailable",
    "reauthentication-required",
    "error",
  ]),
  identity: v.object({
    providerId: v.string(),
    integrationAccountId: v.string(),
    upstreamAccountId: optionalText,
    workspaceId: optionalText,
    projectId: optionalText,
    machineId: optionalText,
  }),
  fetchedAt: v.string(),
  source: v.object({ kind: v.string(), provider: v.string(), interfaceVersion: optionalText }),
  plan: lenient(v.pipe(jsonObject, v.object({ id: optionalText, label: optionalText }))),
  limits: v.nullish(v.array(limitSchema), []),
  money: v.nullish(v.array(moneySchema), []),
  providerAsOf: optionalText,
  detail: v.optional(v.pipe(v.unknown(), v.transform(cleanText))),
  error: v.optional(v.pipe(v.unknown(), v.transform(readError))),
  isStale: v.boolean(),
});

export type ProviderAccountLimit = v.InferOutput<typeof limitSchema>;
export type ProviderAccountMoney = v.InferOutput<typeof moneySchema>;
export type ProviderAccountStatus = v.InferOutput<typeof statusSchema>;

export function parseProviderAccountStatus(
  response: unknown,
  integrationAccountId: string,
): ProviderAccountStatus {
  const status = v.safeParse(statusSchema, response);
  if (status.success && status.output.identity.integrationAccountId === integrationAccountId)
    return status.output;
  throw new Error("Provider account status response was invalid.");
}

function cleanText(value: unknown): string | undefined {
  if (!isFilledText(value)) return undefined;
  const text = value.trim();
  return text.length > MAXIMUM_TEXT_LENGTH || LEAK.test(text)
    ? undefined
    : collapseWhitespace(text);
}

function readError(value: unknown): { code?: string; message?: string } | undefined {
  const error = asRecord(value);
  const named = error.code ?? error.zoda;
  const code = typeof named === "string" && /^[\w.-]{1,80}$/.test(named) ? named : undefined;
  const message = cleanText(error.message);
  return code || message ? definedFields({ code, message }) : undefined;
}
