/** The request routine that all extension endpoints share. */
import { zanvoZodaFetch } from "@zanvo/zoda/host/http";
import { asArray, asRecord, isRecord, parseJson } from "@zanvo/zoda/lib/records";
import { nonEmpty } from "../contracts/providesEntries";
import {
  extensionResponseError,
  extensionTransportError,
  isExtensionLifecycleRequest,
} from "./extensionRequestError";

/** Returns the parsed body: null if it is empty, and its text if it is not JSON. */
export async function extensionApiJson(path: string, init?: RequestInit): Promise<unknown> {
  if (isExtensionLifecycleRequest(path)) return lifecycleRequest(path, init);
  const response = await zanvoZodaFetch(path, init);
  const body = await readBody(response);
  if (!response.ok) throw new Error(failureMessage(body, response.status));
  return body;
}

export function sendJson(
  method: "POST" | "PUT" | "PATCH" | "DELETE",
  path: string,
  body?: object,
  signal?: AbortSignal,
): Promise<unknown> {
  const content = body && {
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  };
  return extensionApiJson(path, { method, ...content, signal });
}

/**
 * Unlike `requestQuery` this keeps empty values: leaving an empty id out of a DELETE could widen
 * what the server deletes.
 */
export function withQuery(path: string, parameters: Readonly<Record<string, string>>): string {
  return `${path}?${new URLSearchParams(parameters)}`;
}

async function lifecycleRequest(path: string, init?: RequestInit): Promise<unknown> {
  const response = await zanvoZodaFetch(path, init).catch(() => {
    throw extensionTransportError();
  });
  const body = await readBody(response).catch(() => null);
  if (!response.ok) throw extensionResponseError(body, response.status);
  // A success without a result, such as a proxy's page, does not show that the step was applied.
  if (!isRecord(body)) throw extensionTransportError(response.status);
  return body;
}

async function readBody(response: Response): Promise<unknown> {
  const text = await response.text();
  if (text === "") return null;
  const parsed = parseJson(text);
  return parsed === undefined ? text : parsed;
}

function failureMessage(body: unknown, status: number): string {
  const { message, error, errors } = asRecord(body);
  const listed = asArray(errors).map((item) =>
    typeof item === "string" ? item : JSON.stringify(item),
  );
  return (
    nonEmpty(message) ??
    nonEmpty(error) ??
    nonEmpty(listed.join("\n")) ??
    `Extension request failed: ${status}`
  );
}
