/** Checks what an adapter returned against the method and request it ran for. */
import type {
  ProviderAuthorizationRequest,
  ProviderAuthorizationResult,
  ProviderCredentialValue,
} from "@zanvo/zoda/host/providerAuthorization";
import { isRecord } from "@zanvo/zoda/lib/records";
import { filledText, finiteNumber, textUpTo } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import type { ProviderAuthMethod } from "../catalog/catalogTypes";
import { invalidResponseError } from "./authorizationError";

/**
 * Credential values are flat: null, nested records, infinite numbers and strings above the limit
 * are refused.
 */
const credentialValue = v.union([textUpTo(65_536), finiteNumber, v.boolean()]);

/**
 * `authMethodId` may be missing or null. Members that are not listed here do not make the account
 * invalid.
 */
const storedAccount = v.object({
  id: filledText,
  provider: v.string(),
  authMethodId: v.nullish(v.string()),
});

const continuationSchema = v.object({
  id: filledText,
  kind: filledText,
  label: v.string(),
  choices: v.array(
    v.object({ id: filledText, label: v.string(), description: v.nullish(v.string()) }),
  ),
});

/**
 * Picks a reader by `kind`. Each reader builds a new object from the members it has checked, so
 * extra members from the host do not reach the caller, and each failure is thrown as an invalid
 * response.
 */
export function validateAuthorizationResult(
  result: unknown,
  method: Pick<ProviderAuthMethod, "credentialBindings">,
  request: ProviderAuthorizationRequest,
): ProviderAuthorizationResult {
  if (!isRecord(result)) throw invalidResponseError();
  switch (result.kind) {
    case "credentials":
      return readCredentials(result.values, method.credentialBindings);
    case "server-stored":
      return readStoredAccount(result.account, request);
    case "continuation":
      return readContinuation(result.continuation);
    default:
      throw invalidResponseError("The authorization host returned an unsupported response type.");
  }
}

function readCredentials(
  values: unknown,
  bindings: readonly string[],
): ProviderAuthorizationResult {
  // `bindings` is checked at run time as well, because `includes` on a plain string would match
  // parts of names.
  if (!isRecord(values) || !Array.isArray(bindings)) {
    throw invalidResponseError("The authorization host returned invalid credentials.");
  }
  // One bad entry rejects the whole result. With the bindings ["apiKey"], `{ apiKey: "k", region:
  // "eu" }` throws and does not just lose `region`. A declared name that is absent raises no
  // error.
  const entries = Object.entries(values).map(([name, value]): [string, ProviderCredentialValue] => {
    if (bindings.includes(name) && v.is(credentialValue, value)) return [name, value];
    throw invalidResponseError(
      "The authorization host returned credentials outside the declared credential bindings.",
    );
  });
  return { kind: "credentials", values: Object.fromEntries(entries) };
}

function readStoredAccount(
  account: unknown,
  { providerId, methodId }: ProviderAuthorizationRequest,
): ProviderAuthorizationResult {
  // The schema comes first, as the later conditions read members of the account. An account
  // without a method counts as the requested one: `undefined ?? methodId` equals `methodId`.
  if (
    !v.is(storedAccount, account) ||
    account.provider !== providerId ||
    (account.authMethodId ?? methodId) !== methodId
  ) {
    throw invalidResponseError(
      "The authorization host returned an account for a different provider or sign-in method.",
    );
  }
  const { id, authMethodId } = account;
  // The method is included only if the host named one, so null becomes a missing member. Spreading
  // `false` adds nothing.
  return {
    kind: "server-stored",
    account: {
      id,
      provider: providerId,
      ...(typeof authMethodId === "string" && { authMethodId }),
    },
  };
}

function readContinuation(value: unknown): ProviderAuthorizationResult {
  const parsed = v.safeParse(continuationSchema, value);
  if (!parsed.success) {
    throw invalidResponseError("The authorization host returned an invalid sign-in continuation.");
  }
  // Turns a null description into a missing one: `{ id: "a", label: "A", description: null }`
  // becomes `{ id: "a", label: "A" }`.
  const choices = parsed.output.choices.map(({ description, ...choice }) =>
    typeof description === "string" ? { ...choice, description } : choice,
  );
  return { kind: "continuation", continuation: { ...parsed.output, choices } };
}
