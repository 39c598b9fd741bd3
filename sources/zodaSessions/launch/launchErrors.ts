import { hasWorkbenchErrorText, workbenchErrorLine } from "../workbench/errors";

/** A session may or may not have been created. Never repeat the start automatically. */
export class StartSessionOutcomeUnknownError extends Error {
  override readonly name = "StartSessionOutcomeUnknownError";
  readonly zoda = "session_start_outcome_unknown";

  constructor(readonly detail = "") {
    super(`Session creation outcome is unknown${detail ? `: ${detail}` : "."}`);
  }
}

/** The model whose price the user has to confirm. */
export interface PricingRoute {
  readonly providerAccountId: string;
  readonly model: string;
}

/** No session was created, for a reason that the user can act on. */
export class StartSessionRejectedError extends Error {
  override readonly name = "StartSessionRejectedError";
  readonly zoda = "session_start_rejected";

  constructor(
    readonly rejectionZoda: string,
    serverMessage?: string | null,
    readonly pricingRoute?: PricingRoute,
  ) {
    super(refusalText(rejectionZoda, serverMessage));
  }

  static forEmbeddedRuntime(rejectionZoda: string, message: string): StartSessionRejectedError {
    const error = new StartSessionRejectedError(rejectionZoda);
    error.message = message;
    return error;
  }
}

/** The server may or may not have re-sent the first message. Never repeat it automatically. */
export class WorkbenchRecoveryOutcomeUnknownError extends Error {
  override readonly name = "WorkbenchRecoveryOutcomeUnknownError";
  readonly zoda = "workbench_recovery_outcome_unknown";

  constructor(
    readonly sessionId: string,
    detail = "The server did not confirm the recovered first message.",
  ) {
    super(`workbench_recovery_outcome_unknown: ${detail}`);
  }
}

/** Our own sentence for a known code, else the code with the server's message. */
export function refusalText(code: string, message?: string | null): string {
  return hasWorkbenchErrorText(code) ? workbenchErrorLine(code) : withServerMessage(code, message);
}

export function withServerMessage(code: string, message?: string | null): string {
  return message && message !== code ? `${code}: ${message}` : code;
}
