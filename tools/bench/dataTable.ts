import { drawPlainRows, drawTable, rowCount } from "./dataTableRows";

const ROUNDS = 60;

/** The data table against plain text rows with the same words. */
export async function run(): Promise<{ name: string; ratio: number; detail: string }[]> {
  const best = { table: Infinity, plain: Infinity };
  const measure = (side: keyof typeof best, draw: () => string): void => {
    const start = performance.now();
    const html = draw();
    best[side] = Math.min(best[side], performance.now() - start);
    if (!html.includes(`Nightly build ${rowCount - 1}`)) throw new Error("Rows are missing.");
  };
  for (let round = 0; round < ROUNDS; round += 1) {
    measure("table", drawTable);
    measure("plain", drawPlainRows);
  }
  const rate = (milliseconds: number) => Math.round((rowCount / milliseconds) * 1000);
  return [
    {
      name: "data table, rows fitted and drawn",
      ratio: best.plain / best.table,
      detail: `${rate(best.table)} rows a second at ${rowCount} rows, plain text rows ${rate(best.plain)}`,
    },
  ];
}
