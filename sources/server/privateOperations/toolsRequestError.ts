import { abortError, linkAbort } from "@zanvo/zoda/lib/abort";
import { isRecord, lookUp, parseJson } from "@zanvo/zoda/lib/records";
import { readBoundedBytes } from "@zanvo/zoda/lib/responseBody";

const MAX_BODY_BYTES = 8192;
const BODY_MS = 1000;

interface ToolsFailure {
  /** Omitted when the general message is enough. */
  readonly message?: string;
  /** Why the commands of a machine cannot be listed. */
  readonly catalogueDetail?: string;
}

const GENERAL_MESSAGE = "The Tools request could not be completed.";
const hostSilent = {
  catalogueDetail: "The Tools host on the receiving machine did not respond.",
};

const TOOLS_FAILURES = {
  "permission-denied": {
    message:
      "This command needs a permission that is not allowed. Review the command’s permissions in Tools, then reopen it.",
  },
  bundle_failed: {
    message:
      "This command could not be prepared. Check the Tools installation on the receiving machine, then reopen it.",
  },
  confirmation_denied: {},
  policy_denied: {},
  unknown_tool: {},
  unknown_extension: {},
  invalid_arguments: {},
  invalid_params: {},
  tool_timeout: {},
  client_timeout: {},
  command_not_no_view: {},
  command_not_view: {},
  invalid_grant: {},
  tool_failed: {},
  host_exited: hostSilent,
  host_unavailable: hostSilent,
  tools_host_not_enabled: {
    catalogueDetail: "The Tools host is disabled on the receiving machine.",
  },
  tools_method_not_allowed: {},
  host_environment_required: {
    catalogueDetail: "The receiving machine has no host execution environment for Tools.",
  },
  unknown_method: {},
  unknown_request: {},
  unknown_view: {},
  account_required: {},
  provider_not_supported: {},
  daemon_unreachable: { catalogueDetail: "The receiving machine is unreachable." },
  machine_not_found: {
    catalogueDetail: "The receiving machine is no longer available to this account.",
  },
} satisfies Record<string, ToolsFailure>;

export type ToolsErrorCode = keyof typeof TOOLS_FAILURES;

export class ToolsRequestError extends Error {
  override readonly name = "ToolsRequestError";
  /** 0 when the response's status is not a valid HTTP status. */
  readonly status: number;
  /** Null for a code that this client does not know. */
  readonly zoda: ToolsErrorCode | null;

  constructor(status: number, code: unknown) {
    const failure = toolsFailure(code);
    super(failure?.message ?? GENERAL_MESSAGE);
    this.status = Number.isInteger(status) && status >= 100 && status <= 599 ? status : 0;
    this.zoda = failure ? (code as ToolsErrorCode) : null;
  }
}

/**
 * Builds the error for a non-2xx Tools response. If the body is too long or too slow, the error has
 * no code. Rejects instead when the request is cancelled or the owner is stale.
 */
export async function readToolsRequestError(
  response: Response,
  signal: AbortSignal,
  assertCurrent: () => void,
): Promise<ToolsRequestError> {
  const assertWanted = (): void => {
    assertCurrent();
    if (signal.aborted) throw toolsRequestCanceled();
  };
  assertWanted();
  const text = await readBoundedBody(response, signal).catch(() => null);
  assertWanted();
  const body = parseJson(text ?? "");
  return new ToolsRequestError(response.status, isRecord(body) ? body.error : undefined);
}

/** Resolves to null when the body is too long; rejects when it does not arrive in time. */
async function readBoundedBody(response: Response, signal: AbortSignal): Promise<string | null> {
  const wait = linkAbort([signal], {
    milliseconds: BODY_MS,
    reason: () => new Error("The error body did not arrive in time."),
  });
  try {
    const bytes = await readBoundedBytes(response, MAX_BODY_BYTES, { signal: wait.signal });
    return bytes && new TextDecoder().decode(bytes);
  } finally {
    wait.release();
  }
}

export function toolsRequestCanceled(): Error {
  return abortError("Tools request canceled.");
}

export function toolsCatalogueFailureDetail(failure: unknown): string | null {
  if (!(failure instanceof ToolsRequestError)) return null;
  return toolsFailure(failure.zoda)?.catalogueDetail ?? null;
}

function toolsFailure(code: unknown): ToolsFailure | undefined {
  return typeof code === "string" ? lookUp<ToolsFailure>(TOOLS_FAILURES, code) : undefined;
}
