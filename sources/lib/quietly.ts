/** Runs an operation and ignores its errors, whether thrown or rejected. */
export function quietly(operation: () => unknown): void {
  const run = async (): Promise<unknown> => operation();
  run().catch(() => undefined);
}
