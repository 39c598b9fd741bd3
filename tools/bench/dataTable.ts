/*
 * Renders the same rows as a data table and as plain text elements, in turn, and keeps the fastest
 * time of each side, so that a pause in single rounds does not distort the result.
 */
import { renderPlainRows, renderTable, rowCount } from "./dataTableRows";

const ROUNDS = 60;

/** Compares rendering the data table with rendering plain text rows of the same content. */
export async function run(): Promise<{ name: string; ratio: number; detail: string }[]> {
  const best = { table: Infinity, plain: Infinity };
  const measure = (side: keyof typeof best, render: () => string): void => {
    const start = performance.now();
    const html = render();
    best[side] = Math.min(best[side], performance.now() - start);
    // The last row must be in the output, or the benchmark fails. The clock has been read by then,
    // so this search is not timed.
    if (!html.includes(`Nightly build ${rowCount - 1}`)) throw new Error("Rows are missing.");
  };
  for (let round = 0; round < ROUNDS; round += 1) {
    measure("table", renderTable);
    measure("plain", renderPlainRows);
  }
  // 1000 rows in 40 ms are 25,000 rows a second.
  const rate = (milliseconds: number) => Math.round((rowCount / milliseconds) * 1000);
  return [
    {
      name: "data table, rows fitted and rendered",
      ratio: best.plain / best.table,
      detail: `${rate(best.table)} rows a second at ${rowCount} rows, plain text rows ${rate(best.plain)}`,
    },
  ];
}
