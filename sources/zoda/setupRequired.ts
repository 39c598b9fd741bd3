import { asArray, asRecord, nullableString } from "@zanvo/zoda/lib/records";

/** The account must finish its set-up before a session can start. */
export class SetupRequiredError extends Error {
  override readonly name = "SetupRequiredError";

  constructor(
    readonly missing: readonly string[],
    /** The in-app path at which the user completes the set-up. */
    readonly redirect: string,
  ) {
    super(`Setup required: ${missing.length > 0 ? missing.join(", ") : "LLM credentials"}`);
  }
}

/** Goes by the name, since an embedded runtime may bring its own copy of the class. */
export function isSetupRequiredError(value: unknown): value is SetupRequiredError {
  return asRecord(value).name === "SetupRequiredError";
}

/** Reads a copy of the response, so the caller can still read the original. */
export async function throwIfSetupRequired(response: Response): Promise<void> {
  if (response.status !== 409) return;
  const copy = response.clone();
  const body = asRecord(await copy.json().catch(() => null));
  if (body.error !== "setup_required") return;
  const missing = asArray(body.missing).filter((item) => typeof item === "string");
  throw new SetupRequiredError(missing, inAppPath(body.redirect) ?? "/settings/llm");
}

/** Browsers read "//host" and "/\host" as another site, and ignore tabs and line breaks in them. */
function inAppPath(value: unknown): string | null {
  const path = nullableString(value);
  return path && /^\/(?![/\\\s])/.test(path) ? path : null;
}
