/**
 * The account server's capability document, the phone's request for it, and helpers for reading
 * account responses.
 */
import {
  definedFields,
  isRecord,
  parseJson,
  textOf,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { normalizeServerUrl } from "./serverUrlPolicy";

/** What an account server supports. Read before an account is created, recovered or paired. */
export interface AuthV3Capabilities {
  readonly serverIdentity: string;
  readonly protocolVersions: readonly number[];
  /** Defaults to the requested server URL. */
  readonly directEndpoint: string;
  readonly signalingEndpoint: string | null;
  readonly transports: readonly ("direct" | "webrtc")[];
  readonly accountBackends: readonly ("remote" | "browser-local")[];
  readonly executionBackends: readonly ("registered-machine" | "browser-sandbox")[];
  readonly canServeMobileUi?: boolean;
  readonly productVersion?: string;
  readonly mobileUiRuntimeVersions?: readonly string[];
  readonly mobileUiApiVersion?: number;
  /** Only the desktop and browser clients read the next three fields. */
  readonly serverKeyReplaced?: { readonly identityKept: boolean };
  readonly qaBuild?: true;
  readonly qaRevision?: string;
}

export const AUTH_V3_PROTOCOL_VERSION = 3;

const RUNTIME_VERSION = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;

export async function discoverServerCapabilities(
  serverUrl: string,
  fetchImpl: typeof fetch = fetch,
): Promise<AuthV3Capabilities> {
  const server = normalizeServerUrl(serverUrl);
  const response = await fetchImpl(`${server}/v3/capabilities`, {
    method: "GET",
    headers: { Accept: "application/json" },
  });
  const document = await readAnswerBody(response);
  if (!response.ok) throw authError("Server discovery failed", response.status, document);
  if (!isRecord(document) || typeof document.serverIdentity !== "string") {
    throw new Error("Server returned an invalid Auth V3 capability document.");
  }
  const protocolVersions = readProtocolVersions(document);
  if (!protocolVersions.includes(AUTH_V3_PROTOCOL_VERSION)) {
    throw new Error("This server does not support Auth V3.");
  }
  return {
    serverIdentity: document.serverIdentity,
    protocolVersions,
    directEndpoint: textOf(document, "directEndpoint") ?? server,
    signalingEndpoint: textOf(document, "signalingEndpoint"),
    ...readCommonCapabilities(document),
  };
}

/** Converts the list's numbers and strings to numbers; a non-numeric string yields NaN. */
export function readProtocolVersions({ protocolVersions }: UnknownRecord): number[] {
  if (!Array.isArray(protocolVersions)) return [];
  return protocolVersions
    .filter((version) => typeof version === "number" || typeof version === "string")
    .map(Number);
}

/** Reads the fields that the phone, desktop and browser clients all parse the same way. */
export function readCommonCapabilities(
  document: UnknownRecord,
): Omit<
  AuthV3Capabilities,
  "serverIdentity" | "protocolVersions" | "directEndpoint" | "signalingEndpoint"
> {
  const { canServeMobileUi, productVersion, mobileUiRuntimeVersions, mobileUiApiVersion } =
    document;
  return definedFields({
    transports: knownValues(document.transports, ["direct", "webrtc"]),
    accountBackends: knownValues(document.accountBackends, ["remote", "browser-local"]),
    executionBackends: knownValues(document.executionBackends, [
      "registered-machine",
      "browser-sandbox",
    ]),
    canServeMobileUi: typeof canServeMobileUi === "boolean" ? canServeMobileUi : undefined,
    productVersion:
      typeof productVersion === "string" && productVersion.length <= 128
        ? productVersion
        : undefined,
    mobileUiRuntimeVersions: Array.isArray(mobileUiRuntimeVersions)
      ? mobileUiRuntimeVersions.filter(
          (version): version is string =>
            typeof version === "string" && RUNTIME_VERSION.test(version),
        )
      : undefined,
    mobileUiApiVersion:
      typeof mobileUiApiVersion === "number" &&
      Number.isSafeInteger(mobileUiApiVersion) &&
      mobileUiApiVersion > 0
        ? mobileUiApiVersion
        : undefined,
  });
}

/**
 * Resolves to undefined for an empty body, and for a web page, which is no message to show. Any other
 * text that is not JSON becomes `{ message }`.
 */
export async function readAnswerBody(response: Response): Promise<unknown> {
  return parseAnswerBody(await response.text());
}

export function parseAnswerBody(text: string): unknown {
  if (text === "" || /^\s*</.test(text)) return undefined;
  const body = parseJson(text);
  return body === undefined ? { message: text } : body;
}

/** Builds the error for a non-2xx response to one of the phone's account requests. */
export function authError(context: string, status: number, body: unknown): Error {
  const record = isRecord(body) ? body : {};
  const code = textOf(record, "error");
  const detail = textOf(record, "message");
  const head = `${context} (HTTP ${status}${code ? `, ${code}` : ""})`;
  return new Error(detail ? `${head}: ${detail}` : `${head}.`);
}

function knownValues<Word extends string>(value: unknown, words: readonly Word[]): Word[] {
  return Array.isArray(value) ? value.filter((entry) => words.includes(entry)) : [];
}
