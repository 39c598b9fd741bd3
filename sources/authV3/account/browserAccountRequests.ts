/** Request and response helpers shared by the browser's account flows. */
import { isRecord } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import * as v from "valibot";
import { readAnswerBody } from "./capabilities";
import { isAccountServerTransportAllowed } from "./serverUrlPolicy";

const MAX_LABEL_LENGTH = 120;

/** Yields NaN when the server sends no time. */
const timeSchema = v.pipe(v.optional(v.unknown(), Number.NaN), v.transform(Number));

const createdAccountSchema = v.object({
  serverIdentity: v.string(),
  accountId: v.string(),
  principalId: v.string(),
  deviceId: v.string(),
  idleExpiresAtMs: timeSchema,
  absoluteExpiresAtMs: timeSchema,
});

/** The account server's response when a device has joined an account. */
export type CreatedAccountSession = v.InferOutput<typeof createdAccountSchema>;

/** Validates the URL and returns its canonical form, without trailing slashes. */
export function normalizeAccountServerUrl(serverUrl: string | null | undefined): string {
  const typed = serverUrl?.trim();
  if (!typed) throw new Error("Server URL is required.");
  const url = new URL(typed);
  if (!isAccountServerTransportAllowed(url)) {
    throw new Error(
      "Server URL must use HTTPS (HTTP is allowed only for explicit local development).",
    );
  }
  return withoutTrailingSlashes(url.href);
}

/** The name of this browser or desktop app in the account's device list. */
export function installationLabel(): string {
  const platform = (globalThis.navigator as Navigator | undefined)?.platform || "Browser";
  return `Zanvo Zoda Web (${platform})`.slice(0, MAX_LABEL_LENGTH);
}

/** With `credentials: "include"`, the response may set the new session's cookie. */
export function postAccountJson(
  fetchImpl: typeof fetch,
  url: string,
  credentials: "include" | "omit",
  body: object,
): Promise<Response> {
  return fetchImpl(url, {
    method: "POST",
    headers: { "Content-Type": "application/json", Accept: "application/json" },
    credentials,
    cache: "no-store",
    body: JSON.stringify(body),
  });
}

export async function readCreatedAccount(
  response: Response,
  context = "Account creation failed",
): Promise<CreatedAccountSession> {
  const responseBody = await readAnswerBody(response);
  if (!response.ok) throw accountRefusal(context, response.status, responseBody);
  const account = v.safeParse(createdAccountSchema, responseBody);
  if (!account.success) throw new Error("Server returned an invalid Auth V3 account response.");
  return account.output;
}

/** Builds the error for a non-2xx response, using the server's message if there is one. */
export function accountRefusal(context: string, status: number, body: unknown): Error {
  const serverMessage = isRecord(body) && typeof body.message === "string" ? body.message : null;
  return new Error(`${context}: ${serverMessage ?? `HTTP ${status}`}`);
}
