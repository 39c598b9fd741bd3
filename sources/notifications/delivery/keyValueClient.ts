/**
 * The account's key-value store on the code server: versioned texts, written with optimistic
 * concurrency. The first argument of every operation is reserved; callers pass null.
 */
import { activeAccountId } from "@zanvo/zoda/host/defaultHost";
import { delay } from "@zanvo/zoda/lib/abort";
import { pathSegment } from "@zanvo/zoda/lib/urlPath";
import { discardResponseBody, requestJson, requestOk } from "@zanvo/zoda/server/requests";
import * as v from "valibot";

const ATTEMPTS = 3;
const RETRY_STEP_MS = 120;

const itemSchema = v.object({ key: v.string(), value: v.string(), version: v.number() });
const listSchema = v.object({ items: v.array(itemSchema) });
const writeResultSchema = v.variant("success", [
  v.object({
    success: v.literal(true),
    results: v.array(v.object({ key: v.string(), version: v.number() })),
  }),
  v.object({
    success: v.literal(false),
    errors: v.array(
      v.object({
        key: v.string(),
        value: v.nullish(v.string()),
        version: v.number(),
        error: v.string(),
      }),
    ),
  }),
]);

export type KvItem = v.InferOutput<typeof itemSchema>;
/** `version` is that of the item being replaced, or -1 when there is none. */
export type KvMutation = KvItem;
type KvWriteResult = v.InferOutput<typeof writeResultSchema>;

export function kvGet(_reserved: null, key: string): Promise<KvItem | null> {
  return backoff(async () => {
    const response = await requestOk(`/v1/kv/${pathSegment(key)}`);
    if (response.ok) return v.parse(itemSchema, await response.json());
    await discardResponseBody(response);
    if (response.status === 404) return null;
    throw new Error(`Failed to get KV value: ${response.status}`);
  });
}

/** Like `kvGet`, but a missing key causes no 404 response. */
export async function kvGetOptional(reserved: null, key: string): Promise<KvItem | null> {
  const items = await backoff(() => kvGetByPrefix(reserved, key, 1000));
  return items.find((item) => item.key === key) ?? null;
}

export async function kvGetByPrefix(
  _reserved: null,
  prefix: string,
  limit = 100,
): Promise<KvItem[]> {
  const query = new URLSearchParams({ prefix, limit: String(limit) });
  return v.parse(listSchema, await requestJson(`/v1/kv?${query}`)).items;
}

/** Resolves to the new version. Throws when the stored version is not the expected one. */
export async function kvSet(
  _reserved: null,
  key: string,
  value: string,
  version = -1,
): Promise<number> {
  const result = await kvMutate([{ key, value, version }]);
  const written = result.success ? result.results[0] : undefined;
  if (written) return written.version;
  const conflict = result.success ? undefined : result.errors[0];
  const reason = conflict ? `: ${conflict.error} (current version: ${conflict.version})` : "";
  throw new Error(`Failed to set key "${key}"${reason}`);
}

function kvMutate(mutations: readonly KvMutation[]): Promise<KvWriteResult> {
  return backoff(async (attempt) => {
    const response = await requestOk("/v1/kv", {
      method: "POST",
      body: JSON.stringify({ mutations }),
    });
    if (!response.ok && response.status !== 409) {
      await discardResponseBody(response);
      throw new Error(`Failed to mutate KV values: ${response.status}`);
    }
    const result = v.parse(writeResultSchema, await response.json());
    if (result.success || attempt === 1) return result;
    // An earlier attempt may have been stored although its response was lost.
    const alreadyStored = result.errors.every((conflict) =>
      mutations.some(({ key, value }) => key === conflict.key && value === conflict.value),
    );
    return alreadyStored ? { success: true, results: result.errors } : result;
  });
}

async function backoff<Result>(operation: (attempt: number) => Promise<Result>): Promise<Result> {
  const accountId = activeAccountId();
  for (let attempt = 1; attempt < ATTEMPTS; attempt += 1) {
    try {
      return await operation(attempt);
    } catch (error) {
      await delay(RETRY_STEP_MS * attempt);
      // The account changed while we waited: a retry would read or write the new account's store.
      if (activeAccountId() !== accountId) throw error;
    }
  }
  return operation(ATTEMPTS);
}
