/** Returns an error's message, or any other thrown value as a string. */
export function messageOf(failure: unknown): string {
  return failure instanceof Error ? failure.message : String(failure);
}
