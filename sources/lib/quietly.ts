/** Runs something whose failure, now or later, matters to nobody. */
export function quietly(operation: () => unknown): void {
  const run = async (): Promise<unknown> => operation();
  run().catch(() => undefined);
}
