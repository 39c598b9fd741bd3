/*
 * Logs a failed pairing stage as one JSON line, with the error's name, message and stack passed
 * through `redactedText`; a thrown value that is not an Error is logged by its string form.
 */
import { redactedText } from "@zanvo/zoda/lib/redaction";

const MAX_NAME = 80;
const MAX_STACK = 2000;

export function logPairingDiagnostic(stage: string, error: unknown): void {
  const failure = error instanceof Error ? error : { name: "Error", message: String(error) };
  const diagnostic = {
    stage,
    name: redactedText(failure.name, MAX_NAME),
    message: redactedText(failure.message),
    stack: "stack" in failure && failure.stack ? redactedText(failure.stack, MAX_STACK) : undefined,
  };
  console.error("[zanvo-code pairing]", JSON.stringify(diagnostic));
}
