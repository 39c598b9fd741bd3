/** Reads the JSON responses of a sign-in under a size limit. */
import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { readJsonWithin } from "@zanvo/zoda/lib/responseBody";
import { invalidResponseError, ProviderAuthorizationError } from "./authorizationError";

/** For responses of the code server. Returns undefined when there is no body. */
export async function readBoundedJson(
  response: Response,
  maximumBytes: number,
  signal?: AbortSignal,
): Promise<unknown> {
  const body = await readJsonWithin(response, maximumBytes, signal);
  if (body.outcome === "oversized") {
    throw invalidResponseError("The authorization host returned an oversized response.");
  }
  if (body.outcome === "malformed") throw invalidResponseError();
  return body.outcome === "parsed" ? body.value : undefined;
}

/** For responses of a provider. Returns undefined for anything but a JSON object. */
export async function readBoundedJsonObject(
  response: Response,
  maximumBytes: number,
): Promise<UnknownRecord | undefined> {
  const body = await readJsonWithin(response, maximumBytes);
  if (body.outcome === "oversized") {
    const message = "The provider returned an oversized sign-in response.";
    throw new ProviderAuthorizationError("exchange-failed", message);
  }
  return body.outcome === "parsed" && isRecord(body.value) ? body.value : undefined;
}
