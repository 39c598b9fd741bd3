import { isBoundedText, isRecord, parseJson, type UnknownRecord } from "@zanvo/zoda/lib/records";

export const SERVER_BUSY_MESSAGE = "The server is busy. Try again in a moment.";

const BUSY_CODE = "cell_write_busy";
const CODE = /^[A-Za-z0-9_.-]{1,80}$/;
const MAXIMUM_DETAIL = 500;
/** Matches error pages and request dumps, which are unfit to show and may contain credentials. */
const UNSAFE_DETAIL =
  /<!doctype\s+html|<html\b|<body\b|developer\s+exception|request\s+headers|\b(?:authorization|cookie)\s*:/i;

/** A dependency that is missing on a machine. */
export interface HttpRuntimeDependency {
  readonly dependencyId: string;
  readonly machineId: string;
  readonly reasonZoda: string | null;
}

/** An existing workspace that conflicts with the requested one. */
export interface WorkspaceConflict {
  readonly projectId: string;
  readonly projectTitle: string;
  readonly workspaceId: string;
  readonly workspaceTitle: string;
  readonly cwd: string;
  readonly requestedCwd: string;
}

/** A non-2xx response from the code server. The message is safe to show to the user. */
export class HttpResponseError extends Error {
  override readonly name = "HttpResponseError";

  constructor(
    readonly status: number,
    /** Short machine-readable code. */
    readonly zoda: string | null,
    message: string,
    readonly runtimeDependency?: HttpRuntimeDependency,
    readonly workspaceConflict?: WorkspaceConflict,
  ) {
    super(message);
  }
}

/** A non-2xx response whose body has been read. */
export interface FailedResponse {
  readonly status: number;
  readonly statusText: string;
  readonly text: string;
  /** The Retry-After header. Even an empty value means that the server is busy. */
  readonly retryAfter: string | null;
}

export function responseFailure(response: FailedResponse): HttpResponseError {
  const { status, text } = response;
  const body = jsonObject(text);
  const zoda = code(body?.zoda) ?? code(body?.error);
  const runtimeDependency = runtimeDependencyErrorContext(body);
  if (status === 503 && (zoda === BUSY_CODE || response.retryAfter !== null)) {
    return new HttpResponseError(status, zoda, SERVER_BUSY_MESSAGE, runtimeDependency);
  }
  return new HttpResponseError(
    status,
    zoda,
    httpFailureMessage(status, response.statusText, text),
    runtimeDependency,
    workspaceConflictContext(body),
  );
}

/** The status, followed by the body's detail when it has one that is safe to show. */
export function httpFailureMessage(status: number, statusText: string, bodyText: string): string {
  // HTTP/2 and later have no status text.
  const summary = `${status} ${statusText}`.trimEnd();
  const detail = safeServerErrorDetail(bodyText);
  return detail ? `${summary}: ${detail}` : summary;
}

/** Extracts the error detail from a response body, or "" when it is unfit to show to the user. */
export function safeServerErrorDetail(text: string): string {
  const body = jsonObject(text);
  for (const value of [body?.error, body?.detail, body?.message]) {
    const detail = typeof value === "string" ? value.trim() : "";
    if (detail && detail.length <= MAXIMUM_DETAIL) return detail;
  }
  const raw = text.trim();
  if (raw.length > MAXIMUM_DETAIL || UNSAFE_DETAIL.test(raw)) return "";
  return raw.replace(/\s+/g, " ");
}

function runtimeDependencyErrorContext(
  body: UnknownRecord | null,
): HttpRuntimeDependency | undefined {
  if (!isBoundedText(body?.dependencyId, 256) || !isBoundedText(body?.machineId, 256)) {
    return undefined;
  }
  return {
    dependencyId: body.dependencyId,
    machineId: body.machineId,
    reasonZoda: code(body.reasonZoda),
  };
}

function workspaceConflictContext(body: UnknownRecord | null): WorkspaceConflict | undefined {
  const conflict = body?.conflict;
  if (!isRecord(conflict)) return undefined;
  const field = (name: string): string => {
    const value = conflict[name];
    return typeof value === "string" && value.length <= 4000 ? value : "";
  };
  const projectId = field("projectId");
  const workspaceId = field("workspaceId");
  if (!projectId || !workspaceId) return undefined;
  return {
    projectId,
    projectTitle: field("projectTitle"),
    workspaceId,
    workspaceTitle: field("workspaceTitle"),
    cwd: field("cwd"),
    requestedCwd: field("requestedCwd"),
  };
}

function jsonObject(text: string): UnknownRecord | null {
  const body = parseJson(text);
  return isRecord(body) ? body : null;
}

function code(value: unknown): string | null {
  return typeof value === "string" && CODE.test(value) ? value : null;
}
