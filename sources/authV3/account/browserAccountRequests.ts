import { isRecord } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import * as v from "valibot";
import { readAnswerBody } from "./capabilities";
import { isAccountServerTransportAllowed } from "./serverUrlPolicy";

const MAX_LABEL_LENGTH = 120;

/** Not a number where the server names no time. */
const timeSchema = v.pipe(v.optional(v.unknown(), Number.NaN), v.transform(Number));

const createdAccountSchema = v.object({
  serverIdentity: v.string(),
  accountId: v.string(),
  principalId: v.string(),
  deviceId: v.string(),
  idleExpiresAtMs: timeSchema,
  absoluteExpiresAtMs: timeSchema,
});

/** What the account server answers when a device has joined an account. */
export type CreatedAccountSession = v.InferOutput<typeof createdAccountSchema>;

/** The URL as the parser writes it, without trailing slashes. */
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

/** How this browser or desktop app is named in the account's list of devices. */
export function installationLabel(): string {
  const platform = (globalThis.navigator as Navigator | undefined)?.platform || "Browser";
  return `Zanvo Zoda Web (${platform})`.slice(0, MAX_LABEL_LENGTH);
}

/** With "include" the answer may set the cookie of the new session. */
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
  const answer = await readAnswerBody(response);
  if (!response.ok) throw accountRefusal(context, response.status, answer);
  const account = v.safeParse(createdAccountSchema, answer);
  if (!account.success) throw new Error("Server returned an invalid Auth V3 account response.");
  return account.output;
}

/** How every refused answer of these requests is worded. */
export function accountRefusal(context: string, status: number, body: unknown): Error {
  const said = isRecord(body) && typeof body.message === "string" ? body.message : null;
  return new Error(`${context}: ${said ?? `HTTP ${status}`}`);
}
