export async function milliseconds(work: () => Promise<void>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

export function median(values: readonly number[]): number {
  return values.toSorted((left, right) => left - right)[values.length >> 1] ?? Number.NaN;
}

/** Times both in turn, so that a busy machine slows neither alone, and compares their best rounds. */
export async function compareBest(
  rounds: number,
  timeLarge: () => Promise<number>,
  timeSmall: () => Promise<number>,
): Promise<{ ratio: number; detail: string }> {
  let large = Infinity;
  let small = Infinity;
  for (let round = 0; round < rounds; round += 1) {
    small = Math.min(small, await timeSmall());
    large = Math.min(large, await timeLarge());
  }
  return {
    ratio: large / small,
    detail: `${large.toFixed(2)} ms against ${small.toFixed(2)} ms`,
  };
}
