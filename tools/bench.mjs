/**
 * Runs the benchmarks in tools/bench: all, or those whose file name contains one of the arguments.
 * Each measures its own baseline in the same run, so its ratios are comparable across machines.
 * Less is better; some figures have an aim.
 */
import { readdirSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { loadTypeScript } from "./typeScriptModules.mjs";

const words = process.argv.slice(2);
const files = readdirSync(fileURLToPath(new URL("./bench", import.meta.url)))
  .filter((file) => file.endsWith(".ts") && !file.endsWith(".test.ts"))
  .filter((file) => words.length === 0 || words.some((word) => file.includes(word)));

for (const file of files) {
  const { run } = await loadTypeScript(`tools/bench/${file}`);
  for (const { name, ratio, detail, aim } of await run()) {
    const goal = aim === undefined ? "" : `; aim ${aim}`;
    console.log(`${ratio.toFixed(2).padStart(8)}  ${name} (${detail}${goal})`);
  }
}
process.exit();
